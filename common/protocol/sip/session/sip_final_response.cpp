// The final responses to all requests of a call except INVITE.
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/dialog/sip_message_data.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"

namespace tarv_os {

constexpr unsigned max_request_challenges = 4;

static void on_prack_response(sip_call& call, unsigned code) {
    if (code == 405)
        call.client()->peer.set_allows_prack(false);
    else
        call.reliability.forget_received();
}

static void fail_transfer(sip_call& call, unsigned code, uint16_t error) {
    call.transfer.end_refer();
    if (sip_call* partner = call.transfer.partner()) {
        debug::printf("SIP: Attended call transfer failed with %u!", code);
        call.transfer.unlink();
        call.process_net_event(sig_event_disc{});
        partner->process_net_event(sig_event_disc{});
        return;
    }
    debug::printf("SIP: Blind call transfer failed with %u!", code);
    call.report_facility(fty_event_ct_initiate_result{.error = std::max<uint16_t>(error, 1)});
}

void sip_transfer_unanswered(sip_call& call) {
    // A request without a response counts as 408 (RFC 3261, section 8.1.3.1).
    constexpr unsigned request_timeout = 408;
    if (call.transfer.end_refer())
        fail_transfer(call, request_timeout, 0);
}

static void on_refer_rejected(sip_call& call, const SIPMessage& response) {
    fail_transfer(call, response.response_code(),
                  static_cast<uint16_t>(SIP_Reason(response).get_sip_cause()));
}

// A park server names the place where the call can be picked up. Any other peer sends a NOTIFY at
// once (RFC 3515, section 2.4.4).
static void on_refer_accepted(sip_call& call, const SIPMessage& response) {
    const SIP_URI contact(SIP_Contact(response).address);
    if (contact.orbit.empty())
        return call.transfer.await_result();
    const std::string place =
        contact.user.empty() ? contact.orbit : contact.orbit + '@' + contact.user;
    call.report_facility(fty_event_cp_park_notify{.party = sig_party::from_text(place)});
}

static void on_info_response(sip_call& call, const sip_tac& tac, unsigned code) {
    sip_client& client = *call.client();
    if (call.requests.take(sip_purpose::dtmf, tac)) {
        if (const char digit = call.dialling.dtmf.take())
            sip_send_digit(call, digit);
    } else if (call.requests.take(sip_purpose::announcement, tac)) {
        if (code != 405 && code != 415 && code != 488 && code != 501)
            return;
        client.peer.set_accepts_qsig(false);
        if (call.state() == sip_call_state::disconnected)
            sip_send_release(call);
    }
}

static void on_update_response(sip_call& call, const sip_tac& tac, const SIPMessage& response) {
    const unsigned code = response.response_code();
    if (code == 405)
        call.client()->peer.set_allows_update(false);
    if (code == 200 && call.was_connected())
        call.session_timer.take_over();
    if (code == 200 && call.protection.read(response))
        call.report_security_info();

    if (call.requests.take(sip_purpose::refresh, tac) && code != 200 &&
        sip_refusal_ends_session(call, code))
        call.lose_session();
    if (!call.requests.take(sip_purpose::media, tac) ||
        call.exchange.media_state() != sip_media_state::await_answer)
        return;
    call.sdp.read(sip_sdp_of(response), sip_call_sdp::carrier::success,
                  sip_reinvite_reason::modification);
    if (call.exchange.is(sip_exchange::peer_answered))
        call.app_media.report_channels();
    else
        sip_handle_refused_update(call);
}

static uint8_t cause_of_message_response(const SIPMessage& response) {
    constexpr std::pair<unsigned, uint8_t> causes[] = {
        {404, cause_unallocated_number},
        {405, cause_service_unavailable},
        {415, cause_incompatible_destination},
        {480, cause_no_user_responding},
        {486, cause_user_busy},
        {501, cause_incompatible_destination},
        {503, cause_facility_rejected},
    };
    if (response.response_code() < 300)
        return cause_normal;
    if (const uint8_t named = sip_cause_of(response).value())
        return named;
    for (const auto& [code, cause] : causes)
        if (code == response.response_code())
            return cause;
    return cause_call_rejected;
}

static void on_message_response(sip_call& call, const sip_tac& tac, const SIPMessage& response) {
    sip_client& client = *call.client();
    if (call.sdp.is_message_session() && response.response_code() == 415 &&
        SIP_Content_Type(*tac.request()).type == sip_content_type::im_iscomposing)
        client.peer.set_accepts_typing(false);
    if (call.service.is<fty_event_tarvelonics_message>())
        client.calls.unbind(call, {.cause = cause_ie::of(cause_of_message_response(response))});
}

// Returns the subscription to key presses (KPML) that a NOTIFY belongs to, or null for other
// requests.
static sip_inbound_subscription* kpml_subscription_of(const sip_client& client,
                                                      const sip_tac& tac) {
    if (tac.method() != sip_method::notify ||
        SIP_Event(*tac.request()).package != sip_event_package::kpml)
        return nullptr;
    return client.subscriptions.find(sip_event_package::kpml, tac.call_id());
}

static bool repeat_with_credentials(sip_call& call, sip_tac& tac, const SIPMessage& response) {
    if (response.response_code() != 401 && response.response_code() != 407)
        return false;
    if (tac.restart_count() < max_request_challenges)
        return sip_answer_challenge(call, tac, response);
    sip_report_refused_password(call);
    return false;
}

void sip_client::recv_response(sip_tac& tac, SIPMessage& response) {
    const sip_method method = tac.method();
    note_function("recv_response", "[%s] ...", sip_method_name(method));
    sip_inbound_subscription* kpml = kpml_subscription_of(*this, tac);
    sip_call* call = kpml ? kpml->call() : calls.find(response);
    if (!call || !call->client() || repeat_with_credentials(*call, tac, response))
        return;

    sip_open_requests& open = call->requests;
    const unsigned code = response.response_code();
    if (method == sip_method::bye) {
        open.take(sip_purpose::bye);
        calls.unbind(*call, {.display = sip_display_text(response)});
    } else if (open.take(sip_purpose::cancel, tac)) {
        if (call->state() == sip_call_state::disconnected)
            calls.unbind(*call);
    } else if (method == sip_method::prack) {
        on_prack_response(*call, code);
    } else if (open.take(sip_purpose::publication, tac)) {
        calls.unbind(*call, {.cause = cause_ie::of(cause_normal)});
    } else if (kpml) {
        if (const char digit = call->dialling.overlap.take())
            kpml->notify_digit(digit);
    } else if (method == sip_method::refer) {
        (code < 300 ? on_refer_accepted : on_refer_rejected)(*call, response);
    } else if (method == sip_method::info) {
        on_info_response(*call, tac, code);
    } else if (method == sip_method::update) {
        on_update_response(*call, tac, response);
    } else if (open.take(sip_purpose::message, tac)) {
        on_message_response(*call, tac, response);
    }
}

} // namespace tarv_os
