#include "common/protocol/sip/provider/sip_cancelled_invites.h"

#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/voip/cause.h"

namespace tarv_os {

void sip_cancelled_invites::remember(const sip_tac_invite& invite, const sip_auth_data& auth) {
    remember(invite.user(), invite.call_id(), invite.cseq(), auth);
}

void sip_cancelled_invites::remember(sip_transaction_user& caller, std::string_view call_id,
                                     uint32_t cseq, const sip_auth_data& auth) {
    if (entries_.size() == max_entries)
        take(by_age_.begin()->second);
    transport = caller.transport;
    const key name{call_id, cseq};
    const entry added{++count_, caller.get_local_addr_text(), caller.get_local_port(), auth};
    if (entries_.emplace(name, added).second)
        by_age_.emplace(added.age, name);
}

std::optional<sip_cancelled_invites::entry> sip_cancelled_invites::take(const key& invite) {
    auto found = entries_.extract(invite);
    if (!found)
        return {};
    by_age_.erase(found.mapped().age);
    return std::move(found.mapped());
}

void sip_cancelled_invites::recv_final(const SIPMessage& response, const sip_destination& source) {
    const uint32_t cseq = SIP_CSeq(response).number;
    std::optional<entry> invite = take({std::string(response.call_id()), cseq});
    if (!invite || response.response_code() >= 300)
        return;
    const sip_dialog dialog{.request_uri = sip_remote_target_of(response),
                            .from = response.header(sip_header::from),
                            .to = response.header(sip_header::to),
                            .call_id = response.call_id(),
                            .route_set = sip_build_route_set(response)};
    local_addr_ = invite->local_addr;
    local_port_ = invite->local_port;
    sip_tac& bye =
        sip_tac::create(*this, sip_next_sequence(cseq), sip_first_hop_of(dialog.route_set, source));
    bye.set_auth_data(invite->auth, sip_method::bye);
    bye.xmit_bye_request(dialog, {.cause = cause_normal});
}

} // namespace tarv_os
