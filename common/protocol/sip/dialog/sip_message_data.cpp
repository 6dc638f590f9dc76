#include "common/protocol/sip/dialog/sip_message_data.h"

#include "common/protocol/sip/message/sip_headers.h"

namespace tarv_os {

const char* sip_sdp_of(const SIPMessage& message) {
    const char* sdp = message.get_body_part(sip_content_type::sdp);
    return str::view(sdp).empty() ? nullptr : sdp;
}

octets sip_user_user_of(const SIPMessage& message) {
    constexpr size_t max_user_user = 512;
    return SIP_User_To_User(message).get_data(max_user_user);
}

cause_ie sip_cause_of(const SIPMessage& message) {
    const auto value = static_cast<uint8_t>(SIP_Reason(message).get_q850_cause());
    return value ? cause_ie::of(value) : cause_ie();
}

void sip_allowed_events::read(const SIPMessage& message) {
    const SIP_Allow_Events events(message);
    talk |= events.contains("talk");
    conference |= events.contains("conf");
    completion |= events.contains("ccnr") || events.contains("call-completion");
}

octets sip_display_text(const SIPMessage& response) {
    std::string last;
    for (const size_t line : {0u, 1u})
        for (const std::string& parameter : SIP_Call_Info(response, line).parts)
            for (const char* name : {"diversion-message=", "absence-reason="})
                if (const auto value = str::after_prefix(parameter, name); value && !value->empty())
                    last = value->substr(0, sip_max_display_text);
    return last.empty() ? octets() : octets(std::string_view(last));
}

} // namespace tarv_os
