// Notifications from the server of an interface.
#include "common/protocol/sip/body/sip_dialog_info.h"
#include "common/protocol/sip/body/sip_presence.h"
#include "common/protocol/sip/body/sip_remotecc.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/service/sip_waiting_messages.h"

namespace tarv_os {

// ---- Presence

static std::vector<event> presence_facilities(const sip_presence& document) {
    std::vector<event> facilities;
    for (const sip_presence::tuple& tuple : document.tuples) {
        fty_event_presence_notify state{.status = tuple.status,
                                        .contact = tuple.contact ? tuple.contact : "im:"};
        if (facilities.size() < document.persons.size()) {
            const sip_presence::person& person = document.persons[facilities.size()];
            state.activity = person.activity;
            state.note = person.note;
            state.dnd = person.dnd;
        } else if (document.persons.empty()) {
            state.activity = tuple.activity;
            state.dnd = tuple.activity == presence::dnd;
        }
        facilities.emplace_back(std::move(state));
    }
    return facilities;
}

static void recv_presence(sip_signaling& sig_app, const sip_outbound_subscription* subscription,
                          const SIPMessage& notify) {
    const SIP_Content_Type content(notify);
    const packet& body = notify.get_body();
    sig_app.note("sip_signaling::recv_presence() sub=%x type=%u length=%u ...",
                 subscription ? mem_stamp(subscription) : 0, static_cast<unsigned>(content.type),
                 body.length());
    if (!subscription || !subscription->call())
        return;

    sip_call& call = *subscription->call();
    sip_presence document(sig_app.note);
    if (content.type == sip_content_type::pidf) {
        document.decode(body.str());
        if (!document.tuples.empty())
            call.process_net_event(
                sig_event_facility{.facilities = event_to_packet(presence_facilities(document))});
    } else if (content.type == sip_content_type::multipart_related && subscription->eventlist &&
               content.has_param("boundary")) {
        for (auto& state : document.decode_list(body, content.get_param("boundary")))
            call.report_facility(std::move(state));
    }
}

// ---- Dialogs

static sig_party party_of_identity(const text& identity) {
    return SIP_URI(identity).get_party();
}

static fty_event_cp_group_indication_on indication_of(const dialog_info& dialog, sig_party member) {
    using indication = fty_event_cp_group_indication_on;
    constexpr int32_t state_trying = 2, flag_inbound = 128; // the values of the other states follow
    const int32_t type = dialog.state == dialog_info_state::early ? indication::alerting_call
                                                                  : indication::other_call;
    const int32_t state =
        state_trying + static_cast<int32_t>(dialog.state) + (dialog.recipient ? flag_inbound : 0);
    const auto given_or = [](int32_t given, int32_t derived) {
        return static_cast<uint32_t>(given >= 0 ? given : derived);
    };
    return {.call_id = dialog.dialog_id,
            .call_type = given_or(dialog.h450.call_type, type),
            .member = std::move(member),
            .parked_calling = party_of_identity(dialog.remote_identity),
            .parked_to_alerting = party_of_identity(dialog.local_identity),
            .park_position = static_cast<uint32_t>(dialog.h450.park_position),
            .inbound_call = dialog.recipient,
            .sig_call_state = given_or(dialog.h450.call_state, state),
            .to_retrieve_name = dialog.remote_display,
            .retrieve_name = dialog.local_display};
}

static void recv_dialog_info(sip_signaling& sig_app, const sip_outbound_subscription& subscription,
                             std::string_view body) {
    // Unlike the Call-ID, the timer's context stays when a lost subscription is renewed.
    dialog_info dialog(subscription.timer());
    dialog.decode(body);
    const SIP_URI watched(subscription.dialog().to);
    sig_app.note("sip_signaling::recv_dialog_info() src_user=%s local_user=%s remote_user=%s "
                 "state=%u h450_call_state=%i",
                 watched.user, SIP_URI(dialog.local_identity).user,
                 SIP_URI(dialog.remote_identity).user, static_cast<unsigned>(dialog.state),
                 dialog.h450.call_state);

    event facility = dialog.state < dialog_info_state::terminated
                         ? event(indication_of(dialog, watched.get_party()))
                         : fty_event_cp_group_indication_off{.call_id = dialog.dialog_id,
                                                             .member = watched.get_party(),
                                                             .full = dialog.full && dialog.is_only};
    if (subscription.call())
        return subscription.call()->report_facility(std::move(facility));
    sip_control_offer offer{.sending_complete = false,
                            .fty_type = fty_event_cp_group_indication_on::type.number};
    offer.facilities.push_back(std::move(facility));
    offer_control_call(sig_app, std::move(offer));
}

// ---- The NOTIFY

// The Call-ID of a soft-key REFER is the number of the call, so the response leads to the call.
static void recv_remotecc_response(sip_signaling& sig_app, const SIPMessage& notify) {
    constexpr int longest = 8191;
    const packet& body = notify.get_body();
    if (SIP_Content_Type(notify).type != sip_content_type::cisco_remotecc_response ||
        body.empty() || body.length() > longest)
        return;
    sip_call* const call = sig_app.provider.find_call(str::to_unsigned(notify.call_id(), 16));
    if (call && &call->sig_app == &sig_app && call->client() && !call->is_control())
        call->report_facility(
            fty_event_cisco_remotecc_response{.value = cisco_remotecc_response_code(body)});
}

// Passes the body to the call layer. The subscription may be null. If a response code is returned,
// the subscription state in the NOTIFY must be ignored.
static std::optional<unsigned> deliver_notification(sip_signaling& sig_app,
                                                    sip_outbound_subscription* subscription,
                                                    const SIPMessage& notify) {
    const sip_event_package package = SIP_Event(notify).package;
    if (package == sip_event_package::presence) {
        if (!notify.get_body().empty())
            recv_presence(sig_app, subscription, notify);
    } else if (package == sip_event_package::refer) {
        recv_remotecc_response(sig_app, notify);
        return 200;
    } else if (package == sip_event_package::kpml) {
        return 200;
    } else if (package == sip_event_package::dialog) {
        if (!subscription)
            return 481;
        if (const char* body = notify.get_body_part(sip_content_type::dialog_info))
            recv_dialog_info(sig_app, *subscription, body);
    } else if (package == sip_event_package::message_summary) {
        const char* const body = notify.get_body_part(sip_content_type::simple_message_summary);
        if (body && subscription)
            sip_recv_message_summary(sig_app, *subscription, body);
        else if (body)
            sip_recv_message_summary(sig_app, nullptr, body, notify);
    } else {
        if (!subscription || !subscription->call())
            return SIP_Subscription_State(notify).is_terminated() ? 200 : 489;
        subscription->call()->report_facility(fty_event_notify{
            .package = notify.header(sip_header::content_type), .body = notify.get_body()});
    }
    return std::nullopt;
}

static void follow_subscription_state(sip_signaling& sig_app,
                                      sip_outbound_subscription& subscription,
                                      const SIPMessage& notify) {
    const SIP_Subscription_State state(notify);
    if (!state.is_terminated()) {
        const uint32_t interval = state.get_expires().value_or(SIP_Expires(notify).value);
        if (!interval)
            return;
        sig_app.note("sip_signaling::recv_notify(%s) Subscription to be refreshed in %u seconds",
                     subscription.package_name(), interval);
        subscription.schedule_refresh(interval);
    } else if (sip_call* const call = subscription.call()) {
        subscription.unlink();
        call->process_net_event(sig_event_rel{.cause = cause_ie::of(cause_channel_unavailable)});
        sig_app.subscriptions.remove(subscription);
    } else if (str::equal_nocase(state.reason, "noresource") ||
               str::equal_nocase(state.reason, "rejected")) {
        // Don't subscribe again: a new subscription would end, too (RFC 6665, section 4.1.3).
        sig_app.subscriptions.remove(subscription);
    } else {
        sig_app.note("sip_signaling::recv_notify(%s) Must re-subscribe now",
                     subscription.package_name());
        sig_app.subscriptions.resubscribe(subscription);
    }
}

void sip_interface_requests::recv_notify(sip_tas& tas, SIPMessage& notify) {
    sig_app_.note("sip_signaling::recv_notify() ...");
    sip_outbound_subscription* const subscription =
        sig_app_.subscriptions.find(notify.call_id(), sip_get_tag(notify.header(sip_header::to)));

    unsigned code = 200;
    if (!subscription) {
        sig_app_.note("sip_signaling::recv_notify() No subscription found.");
        const bool from_server = sip_accepts_sender(sig_app_, tas.source_addr()) &&
                                 !sip_bypasses_server(sig_app_, tas.source_addr());
        code = from_server ? deliver_notification(sig_app_, nullptr, notify).value_or(200) : 481;
    } else if (SIP_Event(notify).package != subscription->package) {
        code = 400;
    } else if (!subscription->ending()) {
        if (const auto answer = deliver_notification(sig_app_, subscription, notify))
            code = *answer;
        else
            follow_subscription_state(sig_app_, *subscription, notify);
    }

    if (code == 200)
        tas.xmit_response(code);
    else
        tas.xmit_reject(code);
}

} // namespace tarv_os
