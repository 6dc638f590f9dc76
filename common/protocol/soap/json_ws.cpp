#include "common/protocol/soap/json_ws.h"

namespace tarv_os {

const json_ws_method* json_ws_methods::find(std::string_view type) const {
    const json_ws_method* method = newest_;
    while (method && type != method->type)
        method = method->next;
    return method;
}

packet json_ws_call::encode() {
    json_io document;
    const json_io::index top = document.add_object(json_io::none, nullptr);
    document.add_string(top, "id", id());
    document.add_string(top, "type", type_);
    write(document, document.add_object(top, "message"));
    return document.encode();
}

json_ws_session::json_ws_session(json_ws_appl& appl, serial& peer)
    : ws_session(appl.module_, peer), appl_(appl) {
    appl.sessions_.put_tail(*this);
}

void json_ws_session::receive(packet message) {
    json_io document(message.str()); // the websocket limits its length
    const bool is_object = document.decode() && document.item_count() &&
                           document.type(0) == json_io::item_type::object;
    const char* type = is_object ? document.get_string(0, "type") : nullptr;
    if (!type)
        return unhandled(std::move(message));
    if (const char* id = document.get_string(0, "id"))
        return answer(document, id, type);
    const char* relates_to = document.get_string(0, "relatesTo");
    if (!relates_to)
        return unhandled(std::move(message));
    if (const auto call = take_call(relates_to))
        call->response(document, document.get_object(0, "message"), type);
}

void json_ws_session::answer(const json_io& request, const char* id, const char* type) {
    json_io document;
    const json_io::index top = document.add_object(json_io::none, nullptr);
    document.add_string(top, "relatesTo", id);
    if (const json_ws_method* method = appl_.methods_.find(type)) {
        document.add_string(top, "type", method->answer_type);
        json_ws_request call{*this, request, request.get_object(0, "message"), document,
                             document.add_object(top, "message")};
        method->run(call);
    }
    send_message(document.encode());
}

} // namespace tarv_os
