// NOTIFY and PUBLISH requests for which we have no subscription.
#include "common/protocol/sip/body/sip_presence.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/service/sip_waiting_messages.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

static uint16_t transfer_failure_cause(const SIPMessage& notify, std::string_view fragment) {
    constexpr std::string_view parameter = "cause=";
    uint32_t cause = SIP_Reason(notify).get_q850_cause();
    if (const size_t at = fragment.find(parameter); !cause && at != fragment.npos)
        cause = sip_parse_number(fragment.substr(at + parameter.size())).value_or(0);
    return cause && cause <= UINT16_MAX ? static_cast<uint16_t>(cause) : cause_unallocated_number;
}

// The fragment is the status line received by the transferred party (RFC 3515, section 2.4.5).
static void on_transfer_progress(sip_call& call, const SIPMessage& notify,
                                 std::string_view fragment) {
    constexpr std::string_view version = "SIP/2.0";
    if (!fragment.starts_with(version))
        return;
    const uint32_t code = sip_parse_number(sip_trim(fragment.substr(version.size()))).value_or(0);
    if (code < 200)
        return call.transfer.await_result();

    call.transfer.end_refer();
    if (sip_call* const consultation = call.transfer.partner()) {
        if (code >= 300)
            debug::printf("SIP: Attended call transfer failed with %u!", code);
        call.transfer.unlink();
        consultation->process_net_event(sig_event_disc{});
        call.process_net_event(sig_event_disc{});
    } else if (code < 300) {
        call.process_net_event(sig_event_disc{});
    } else {
        debug::printf("SIP: Blind call transfer failed with %u!", code);
        call.report_facility(
            fty_event_ct_initiate_result{.error = transfer_failure_cause(notify, fragment)});
    }
}

// Returns false if the notification isn't supported.
static bool handle_notification(sip_client& client, const SIPMessage& notify,
                                const ip_addr& sender) {
    using enum sip_event_package;
    const sip_event_package package = SIP_Event(notify).package;
    if (package == keep_alive)
        return true;
    if (package == message_summary && !sip_bypasses_server(*client.sig_app, sender)) {
        if (const char* body = notify.get_body_part(sip_content_type::simple_message_summary))
            sip_recv_message_summary(*client.sig_app, &client, body, notify);
        return true;
    }

    sip_call* const call = client.calls.find(notify);
    if (!call)
        return false;
    if (package == talk || package == conference) {
        if (sip_bypasses_server(*client.sig_app, client.remote().addr))
            return false; // a caller could switch on the phone's microphone
        call->report_facility(fty_event_tarvelonics_remote_control{
            .control = package == talk ? remote_control::connect : remote_control::three_party_on});
        return true;
    }
    const char* const fragment = notify.get_body_part(sip_content_type::message_sipfrag);
    if (package != refer || !fragment)
        return false;
    on_transfer_progress(*call, notify, fragment);
    return true;
}

void sip_client::recv_notify(sip_tas& tas, SIPMessage& request) {
    note_function("recv_notify");
    if (admission.require_interface(tas, request, "recv_notify")) {
        // The server reports its mode by the name of the event. Only the call layer understands it.
        const std::string_view event_text = request.header(sip_header::event);
        if (str::after_prefix(event_text, "server-mode-") && sig_app->registrations.up() &&
            !sip_bypasses_server(*sig_app, tas.source_addr())) {
            sig_app->send_bound(ras_event_registration_update{.info = event_text});
            tas.xmit_response(200);
            return expire_soon();
        }
        if (SIP_Event(request).package != sip_event_package::keep_alive &&
            !admission.require_address_or_credentials(tas, request))
            return unregister_if_unused();
        if (handle_notification(*this, request, tas.source_addr()))
            tas.xmit_response(200);
        else
            tas.xmit_reject(481);
    }
    unregister_if_unused();
}

static void offer_publication(sip_client& client, const SIPMessage& publish) {
    sip_presence document(client.note);
    document.decode(publish.get_body().str());

    sip_signaling& sig_app = *client.sig_app;
    const auto party_in = [&](sip_header row) {
        return SIP_URI(publish.header(row)).get_number({.size = sip_control_number_size});
    };
    sip_control_offer offer{
        .calling = party_in(sip_header::from),
        .called = party_in(sig_app.registrations.up() ? sip_header::to : sip_header::request_uri)};
    offer.facilities.emplace_back(
        fty_event_presence_publish{.status = document.first_tuple().status,
                                   .activity = document.first_person().activity,
                                   .note = document.first_person().note,
                                   .contact = document.first_tuple().contact});
    offer_control_call(client, sig_app, std::move(offer));
}

void sip_client::recv_publish(sip_tas& tas, SIPMessage& request) {
    const sip_content_type type = SIP_Content_Type(request).type;
    note_function("recv_publish", "content_type=%u ...", static_cast<unsigned>(type));
    if (admission.require_interface(tas, request, "recv_publish") &&
        admission.require_credentials(tas, request)) {
        // Without a body, a PUBLISH refreshes or removes the last published state (RFC 3903,
        // section 4.1).
        const bool has_state =
            request.has_header(sip_header::content_type) || !request.get_body().empty();
        if (has_state && type != sip_content_type::pidf && type != sip_content_type::cpim_pidf) {
            tas.xmit_response(488, {.contact = registration.contact()});
            return expire_soon();
        }
        // RFC 3903, section 6, leaves the default interval to the receiver.
        constexpr uint32_t usual = 3600;
        const uint32_t expires = SIP_Expires(request).value_or(usual);
        if (expires && has_state)
            offer_publication(*this, request);
        // All publications get the same entity tag, because they aren't stored here.
        tas.xmit_response(200, {.expires = expires, .etag = "wy330xro"});
    }
    unregister_if_unused();
}

} // namespace tarv_os
