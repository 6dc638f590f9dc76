#include "common/protocol/sip/provider/sip_options_answer.h"

#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/transaction/sip_tas.h"

namespace tarv_os {

bool sip_options_want_sdp(const SIPMessage& options) {
    return SIP_Accept(options).has_type(sip_content_type::sdp);
}

void sip_answer_options(sip_tas& tas, const SIPMessage& options) {
    sip_response answer;
    if (sip_options_want_sdp(options))
        answer.body = SIP_Body::of(sip_content_type::sdp, "v=0\r\nm=audio 0 RTP/AVP 8 0\r\n");
    tas.xmit_response(200, answer);
}

std::optional<ras_event_tarvelonics_data> sip_read_own_data(const SIPMessage& options) {
    const SIP_Content_Type content(options);
    if (content.type != sip_content_type::own_data || !content.has_param("cmd"))
        return std::nullopt;
    return ras_event_tarvelonics_data{
        .data = options.get_body().bytes_only(),
        .cmd = static_cast<uint8_t>(str::to_unsigned(content.get_param("cmd"), 10))};
}

SIP_Body sip_own_data_body(const ras_event_tarvelonics_data& data) {
    SIP_Body body(sip_content_type::own_data, {.cmd = std::to_string(data.cmd)});
    body.append(data.data);
    return body;
}

} // namespace tarv_os
