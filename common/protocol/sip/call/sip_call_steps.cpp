#include "common/protocol/sip/call/sip_call_steps.h"

#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_request_filter.h"

namespace tarv_os {

sip_option_tag_set sip_supported_by(const sip_signaling& sig_app) {
    using enum sip_option_tag;
    sip_option_tag_set tags{rel100, replaces, privacy, timer, from_change, histinfo, answermode};
    if (sig_app.has(sip_option::no_100rel))
        tags.remove(rel100);
    if (sig_app.has(sip_option::remote_cc))
        tags |= {norefersub,        extended_refer,     x_cisco_callinfo,
                 x_cisco_sis_3_0_0, x_cisco_serviceuri, x_cisco_srtp_fallback};
    return tags;
}

// True if the host name is in the domain.
static bool is_host_in(std::string_view name, std::string_view domain) {
    return !domain.empty() && name.size() >= domain.size() &&
           str::equal_nocase(name.substr(name.size() - domain.size()), domain) &&
           (name.size() == domain.size() || name[name.size() - domain.size() - 1] == '.');
}

// Never answer a challenge from a peer that bypasses our server, or that the server has redirected
// our call to: it could guess the password from the response, or log in at the server with it.
static bool has_unauthenticated_peer(const sip_call& call) {
    const sip_signaling& sig_app = call.sig_app;
    const ip_addr& peer = call.client()->remote().addr;
    const bool redirected =
        sig_app.config.registers() && call.route.is_redirected() && !sip_is_server(sig_app, peer);
    const bool past_server = call.outgoing ? redirected : sip_bypasses_server(sig_app, peer);
    return past_server &&
           !is_host_in(call.client()->destination().name, sig_app.registrations.domain());
}

bool sip_answer_challenge(sip_call& call, sip_client_transaction& tac, const SIPMessage& response) {
    if (has_unauthenticated_peer(call))
        return false;
    calc_auth_data(call.provider, response, call.dialog.target(), call.sig_app.config.account,
                   call.auth);
    return tac.restart(call.auth, tac.user().next_cseq());
}

void sip_report_refused_password(const sip_call& call) {
    debug::printf("SIP: %s password for authorization of <%s>",
                  call.sig_app.config.account.password.empty() ? "No" : "Wrong",
                  call.client()->aor);
}

bool sip_is_unanswered(const sip_server_transaction* request) {
    return request && !request->is_final();
}

void sip_terminate_invite(sip_tas_invite* invite) {
    if (sip_is_unanswered(invite))
        invite->xmit_reject(487);
}

bool sip_awaits_ack(const sip_tac_invite& invite) {
    return invite.final_code() / 100 == 2;
}

void sip_refuse_change(sip_call& call, unsigned code) {
    sip_tas_invite* invite =
        sip_is_unanswered(call.invites.modifying()) ? call.invites.take_modifying() : nullptr;
    sip_tas* update = call.invites.take_update();
    if (invite)
        invite->xmit_reject(code);
    if (update)
        update->xmit_reject(code);
    if (invite || update)
        call.media.undo_change_of_peer();
    else if (!call.exchange.is_idle())
        call.media.end_failed_exchange();
    // SIG_CONN has waited for the answer to the UPDATE. The INVITE now gets the earlier answer.
    if (update && call.was_connected() && sip_is_unanswered(call.invites.opening()))
        call.exchange.accept(sip_exchange_event::app_answers);
}

void sip_assume_answer(sip_call& call) {
    if (!call.exchange.is(sip_exchange::peer_must_answer))
        return;
    call.media.assume_current_coder();
    call.app_media.report_channels();
}

// If the UPDATE was sent during an offerless INVITE, nothing needs to be done: the 200 to the
// INVITE repeats the offer, and the ACK has the answer.
void sip_handle_refused_update(sip_call& call) {
    const sip_tas_invite* opening = call.invites.opening();
    if (!opening || sip_sdp_of(*opening->request()))
        sip_assume_answer(call);
}

} // namespace tarv_os
