// Ends a call for the call layer: by CANCEL, rejection or BYE, perhaps after an announcement.
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/session/sip_qsig.h"

namespace tarv_os {

// ---- With an announcement

// Asks the peer to listen to tones or an announcement. Returns false if that isn't possible.
static bool announce_disconnect(sip_client& client, sip_call& call, const sig_event_disc& disc) {
    if (call.was_connected()) {
        if (!client.peer.allows_info() || !client.peer.accepts_qsig() ||
            call.sig_app.has(sip_option::no_inband_disc))
            return false;
        SIP_Body body(sip_content_type::qsig, {.version = "iso"});
        body.append_data(sip_qsig_write_disconnect(disc));
        call.requests.add(sip_purpose::announcement, client.new_request())
            .xmit_info_request(call.dialog, {.body = body});
        return true;
    }
    const sip_tas_invite* invite = call.invites.opening();
    if (call.outgoing || !invite || call.sig_app.has(sip_option::no_inband_error))
        return false;
    if (!invite->sdp_sent_in_provisional)
        call.invites.send_provisional(183, call.sdp.describe(sip_call_sdp::source::codecs));
    return true;
}

void sip_send_disconnect(sip_call& call, const sig_event_disc& e) {
    sip_client& client = *call.client();
    client.note_function("disc", "in_band_info=%u uui=%u ...", e.in_band_info, e.user_user.size());
    call.transfer.unlink();
    if (!e.in_band_info || !announce_disconnect(client, call, e))
        sip_send_release(call, {e.cause, e.user_user});
}

// ---- Release

static void end_modifications(const sip_client& client, sip_call& call) {
    sip_call_invites& open = call.invites;
    if (sip_tas_invite* reinvite = open.take_modifying()) {
        client.note_function("released", "Kill modifying TAS_INVITE ...");
        reinvite->xmit_reject(488);
    }
    if (sip_tas* update = open.take_update())
        update->xmit_reject(487); // RFC 3261, section 15.1.2

    sip_tac_invite* invite = open.sent();
    if (invite && sip_awaits_ack(*invite)) { // too late for a CANCEL
        open.send_ack(*invite);
        open.forget_sent();
    } else if (invite && invite->reason != sip_reinvite_reason::call_setup) {
        client.note_function("released", "Stop modifying TAC_INVITE ...");
        invite->cancel();
        open.forget_sent();
    }
}

// Ends an outgoing call by CANCEL, or without a request. Returns false if the call needs a BYE
// instead.
static bool withdraw_invite(sip_client& client, sip_call& call, uint8_t cause) {
    sip_call_invites& open = call.invites;
    if (call.requests.has(sip_purpose::cancel))
        return true;
    open.cancel_earlier();
    // The INVITE was refused, and waits to be sent again.
    if (open.sent() && open.sent()->is_final()) {
        open.forget_sent();
        client.calls.unbind(call);
    } else if (open.sent()) {
        open.cancel(cause == cause_answered_elsewhere ? 200
                    : cause == cause_timer_expiry     ? 408
                                                      : 0);
    } else if (call.dialling.awaits_digits() || call.route.awaits_redirect()) {
        client.calls.unbind(call);
    } else {
        return false;
    }
    return true;
}

static unsigned refusal_code(const sip_call& call, uint8_t cause) {
    if (cause == cause_incompatible_destination && call.media.peer_insists_on_srtp())
        return 488; // tells the caller that a new attempt without SRTP may succeed
    return call.provider.map_q931_to_sip(cause);
}

// Ends an incoming call by rejecting its INVITE. Returns false if the call needs a BYE instead.
static bool refuse_invite(sip_client& client, sip_call& call, uint8_t cause,
                          const sip_release& why) {
    constexpr size_t max_phrase = 63;
    sip_tas_invite* invite = call.invites.detach_opening();
    if (!invite)
        return false;
    if (invite->is_final()) {
        invite->destroy();
        return false;
    }
    invite->xmit_reject(
        refusal_code(call, cause),
        {.cause = cause,
         .user_user = why.user_user,
         .phrase = str::copy_utf8(byte_view(why.display).characters(), max_phrase)});
    client.calls.unbind(call);
    return true;
}

void sip_send_release(sip_call& call, const sip_release& why) {
    sip_client& client = *call.client();
    const bool plain = why.cause.length == 2 && why.cause.octets[1] & 0x80;
    const uint8_t given = plain ? why.cause.octets[1] & 0x7f : cause_normal;
    const uint8_t cause = call.disconnect_cause() ? call.disconnect_cause() : given;
    client.note_function("released", "cause=%u disc_cause=%u dsp=%x ...", cause,
                         call.disconnect_cause(), why.display.size());
    end_modifications(client, call);
    call.transfer.unlink();

    if (call.outgoing ? withdraw_invite(client, call, cause)
                      : refuse_invite(client, call, cause, why))
        return;
    if (call.is_rerouted())
        return client.calls.unbind(call);
    if (call.requests.has(sip_purpose::bye))
        return;
    sip_tac& bye = call.requests.add(sip_purpose::bye, client.new_request());
    bye.set_auth_data(call.auth, sip_method::bye);
    bye.xmit_bye_request(call.dialog, {.cause = cause, .user_user = why.user_user});
}

} // namespace tarv_os
