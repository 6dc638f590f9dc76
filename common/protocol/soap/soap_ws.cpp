#include "common/protocol/soap/soap_ws.h"

namespace tarv_os {

constexpr int max_soap_ws_message = 16383;

packet soap_ws_call::encode() {
    xml_io document;
    soap_writer parameters(document, name_space_, method_, {.message_id = id().c_str()});
    write(parameters);
    return document.encode();
}

soap_ws_session::soap_ws_session(soap_ws_appl& appl, serial& peer)
    : ws_session(appl.module_, peer), appl_(appl) {
    appl.sessions_.put_tail(*this);
}

soap_writer soap_ws_session::answer(const soap_message& request, xml_io& response) const {
    const char* name = response.keep(lib_string("%sResult", request.method()));
    return {response,
            appl_.name_space(),
            name,
            {.relates_to = request.message_id().c_str(), .style = request.style()}};
}

void soap_ws_session::receive(packet message) {
    soap_ws_request request(*this, message, max_soap_ws_message, soap_references::ignored);
    if (request.method() && request.message_id()) {
        if (const soap_ws_method* method = appl_.methods_.find(request.method()))
            method->run(request);
        if (packet answer = request.response.encode())
            send_message(std::move(answer));
    } else if (!request.relates_to()) {
        unhandled(std::move(message));
    } else if (const auto call = take_call(request.relates_to())) {
        call->response(request);
    }
}

} // namespace tarv_os
