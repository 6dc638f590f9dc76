#include "common/protocol/sip/dialog/sip_reliability.h"

#include "common/protocol/sip/message/sip_headers.h"

namespace tarv_os {

void sip_reliability::read_invite(const SIPMessage& invite, bool wanted) {
    constexpr uint32_t first_required = 5566, first_supported = 7788;
    all_ = SIP_Require(invite).has_tag(sip_option_tag::rel100);
    if (all_)
        next_ = first_required;
    else if (wanted && SIP_Supported(invite).has_tag(sip_option_tag::rel100))
        next_ = first_supported;
}

uint32_t sip_reliability::number_for(unsigned code, bool has_description) {
    const bool reliable = next_ && code != 181 && (has_description || all_);
    return reliable ? next_++ : 0;
}

void sip_reliability::read_response(const SIPMessage& response) {
    received_ = SIP_RSeq(response).value;
}

} // namespace tarv_os
