// Refreshes a session (RFC 4028), and replaces its dialog.
#include "common/protocol/sip/call/sip_call_address.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_text.h"

namespace tarv_os {

sip_tac& sip_call::send_update(const text& sdp) {
    sip_tac& update = client_->new_request();
    update.xmit_update_request(dialog, {.anonymous = parties.own().restricted,
                                        .session_expires = session_timer.interval(),
                                        .supported = sip_supported_by(sig_app),
                                        .call_type = protection.type(),
                                        .sdp = sdp});
    return update;
}

// If an exchange is under way, its messages refresh the session, so nothing is sent.
void sip_call::refresh_session() {
    if (!client_ || !was_connected_ || state_ == sip_call_state::disconnected)
        return;
    if (client_->peer.allows_update()) {
        if (!requests.has(sip_purpose::refresh))
            requests.add(sip_purpose::refresh, send_update());
    } else if (!invites.any_open()) {
        // The call layer may never make the offer that it owes, if it has connected the call
        // without media. So the refresh doesn't wait for it.
        if (exchange.is(sip_exchange::app_must_offer) && !answer_deadline.is_due())
            exchange.accept(sip_exchange_event::exchange_ends);
        if (exchange.is_idle())
            return invites.send_again(sip_reinvite_reason::refresh);
    }
    session_timer.restart();
}

void sip_call::report_security_info() {
    process_net_event(sig_event_security_info{.st_secure = protection.is_secure()});
}

void sip_call::on_security_info(const sig_event_security_info& info) {
    if (protection.update_app_state(info.st_secure))
        refresh_session();
}

void sip_call::verify_session() {
    if (was_connected_ && state_ != sip_call_state::disconnected)
        session_timer.expire_soon();
}

void sip_call::on_session_timer() {
    const bool verifies = session_timer.take_early_expiry();
    if (verifies || session_timer.refreshes_here())
        return refresh_session();
    debug::printf("SIP-Call(%s.%u) Session expired without being refreshed!", name(), level());
    lose_session();
}

void sip_call::lose_session() {
    disconnect_cause_ = cause_timer_expiry;
    process_net_event(sig_event_disc{.cause = cause_ie::of(cause_timer_expiry)});
}

// Opens a new dialog that replaces the old one. The peer ends the old dialog when it accepts the
// new one (RFC 3891, section 3).
void sip_call::replace() {
    if (!client_ || state_ != sip_call_state::connected || invites.any_open() ||
        !exchange.is_idle())
        return;
    setup = {.replaces =
                 lib_string("%s;to-tag=%s;from-tag=%s", dialog.call_id(),
                            sip_get_tag(dialog.remote_uri()), sip_get_tag(dialog.local_uri()))};
    sip_init_call_id(*this);
    sip_init_from(*this);
    exchange.set_offerer(sip_side::app);
    invites.send_new();
}

} // namespace tarv_os
