#include "common/pbx/client/client_replies.h"

#include "common/pbx/client/client_request.h"
#include "common/pbx/client/client_signature.h"

namespace tarv_os {

bool client_replies::accepts(const pbx_client_request& request, std::string_view words) const {
    return !signature_.password.empty() && request.has("seq") && request.has("digest") &&
           request.number("seq") == number_ &&
           signature_.verify(request["digest"], number_, request["message"] + std::string(words));
}

std::string client_replies::key() const {
    return signature_.secret(signature_.server_nonce, number_);
}

packet client_replies::sign(xml_body_writer& answer, std::string_view words) {
    answer.root()
        .number_attribute("seq", number_)
        .attribute("digest", lib_string("%.20H", signature_.of_reply(number_, words)));
    ++number_;
    return answer.to_packet();
}

packet client_replies::make(const char* element) {
    xml_body_writer answer(xml_declaration::none, element);
    answer.root().number_attribute("session", signature_.session);
    return sign(answer, element);
}

} // namespace tarv_os
