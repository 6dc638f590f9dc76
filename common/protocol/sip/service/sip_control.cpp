// Control calls represent a service instead of a conversation. This file handles their events from
// the call layer.
#include "common/protocol/sip/body/sip_presence.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/call/sip_soft_key.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/service/sip_call_forwarding.h"
#include "common/protocol/sip/service/sip_groups.h"
#include "common/protocol/sip/service/sip_instant_message.h"
#include "common/protocol/sip/service/sip_server_subscribe.h"

namespace tarv_os {

namespace {

// Starts the service that is requested by a facility in the call layer's SIG_SETUP.
class service_starter {
public:
    service_starter(sip_client& client, sip_call& call)
        : client_(client), call_(call), sig_app_(call.sig_app) {}

    // Returns false if the next facility must be tried.
    bool start(const event& facility) { return start_one_of(sip_control_services(), facility); }

private:
    template <class... Services>
    bool start_one_of(sip_service_list<Services...>, const event& facility) {
        if (facility.is<Services...>())
            return ((facility.is<Services>() && on(*facility.as<Services>())) || ...);
        if (!facility.is<fty_event_name_identification>())
            client_.trace("sip_client::control_call_setup(%s.%u) Facility 0x%X not implemented.",
                          client_.name(), client_.level(), facility.number());
        return false;
    }

    bool on(const fty_event_diversion_activate& request) {
        const sig_party target{request.diverted_to.number, request.diverted_to.name};
        return divert<fty_event_diversion_activate_result>(request.procedure, &target);
    }
    bool on(const fty_event_diversion_deactivate& request) {
        return divert<fty_event_diversion_deactivate_result>(request.procedure, nullptr);
    }
    bool on(const fty_event_diversion_interrogate& request) {
        connect(fty_event_diversion_interrogate_result{.procedure = request.procedure});
        return true;
    }

    bool on(const fty_event_mwi_activate& request) {
        connect(fty_event_mwi_activate_result{});
        client_.subscriptions.notify_waiting_messages(request.number);
        return true;
    }
    bool on(const fty_event_mwi_deactivate&) {
        connect(fty_event_mwi_deactivate_result{});
        client_.subscriptions.notify_waiting_messages(0);
        return true;
    }
    bool on(const fty_event_mwi_interrogate& request) {
        return sig_app_.registrations.up() && sip_subscribe_for_messages(call_, request);
    }

    bool on(const fty_event_presence_publish& state) {
        call_.dialog.set_remote_uri(presentity());
        const std::string document =
            sip_presence_encode_simple({.entity = call_.dialog.remote_uri(),
                                        .contact = state.contact,
                                        .status = state.status,
                                        .activity = state.activity,
                                        .note = state.note});
        call_.requests.add(sip_purpose::publication, client_.new_request())
            .xmit_publish_request(
                call_.dialog, {.event = sip_event_package::presence,
                               .body = SIP_Body::of(sip_content_type::pidf, document + "\r\n")});
        return true;
    }

    bool on(const fty_event_presence_subscribe& request) {
        return sip_subscribe_at_server(call_, sip_event_package::presence, request.eventlist);
    }
    bool on(const fty_event_dialog_info_subscribe&) {
        return sip_subscribe_at_server(call_, sip_event_package::dialog);
    }
    bool on(const fty_event_subscribe& request) {
        return sip_subscribe_at_server(call_, sip_event_package_id(request.package));
    }

    bool on(const fty_event_im_setup&) {
        call_.sdp.begin_message_session(client_.local());
        call_.process_net_event(sig_event_setup_ack{.media = sip_selected_media()});
        call_.invites.send_new();
        return true;
    }
    bool on(const fty_event_tarvelonics_message& message) {
        sip_send_page_message(call_, message);
        return true;
    }

    bool on(const fty_event_cisco_remotecc_request& request) {
        if (!sip_is_soft_key(request))
            return false;
        sip_send_soft_key(sig_app_, nullptr, request);
        client_.calls.unbind(call_);
        return true;
    }

    // Rejected in a new call: these facilities are notifications for a subscriber, and a new call
    // has none.
    bool on(const fty_event_cp_group_indication_on&) { return false; }
    bool on(const fty_event_cp_group_indication_off&) { return false; }
    bool on(const fty_event_cp_pick_req&) { return false; }
    // These facilities aren't sent: as an INVITE, they would only make the phone ring.
    bool on(const fty_event_cc_request&) { return false; }
    bool on(const fty_event_cc_exec_possible&) { return false; }

    // Forwarding can only be set at servers that accept routing rules.
    template <class Result>
    bool divert(uint16_t procedure, const sig_party* target) {
        if (client_.provider.settings.microsoft_stuff && sig_app_.registrations.up())
            sip_publish_forwarding(call_, target);
        else
            connect(Result{.procedure = procedure, .error = 1});
        return true;
    }

    void connect(event result) { connect_control_call(call_, std::move(result)); }

    text presentity() const {
        if (sig_app_.config.registers())
            return client_.aor;
        const sip_call_party& called = call_.parties.called();
        if (sip_is_sip_uri(called.id))
            return called.id.utf8();
        return lib_string("%s:%s@%s", client_.provider.settings.uri_scheme.c_str(),
                          called.id ? called.id.utf8() : lib_string("%n", called.number),
                          client_.domain.c_str());
    }

    sip_client& client_;
    sip_call& call_;
    sip_signaling& sig_app_;
};

unsigned waiting_messages(const fty_event_mwi_interrogate_result& result) {
    unsigned sum = 0;
    for (const fty_event_mwi_activate& mailbox : result.messages)
        sum += mailbox.number;
    return result.error ? 0 : sum;
}

void end_with_call(sip_subscription& subscription, sip_signaling& sig_app, const cause_ie& why) {
    subscription.unlink();
    if (subscription.package == sip_event_package::message_summary)
        return; // message waiting is reported as long as the interface exists
    sip_inbound_subscription* const inbound = subscription.inbound();
    if (!inbound)
        return sig_app.subscriptions.end(static_cast<sip_outbound_subscription&>(subscription));
    inbound->terminate(why);
    inbound->client.subscriptions.remove(*inbound);
}

// Reports that the watched party has no call. We assume this until the call layer reports a call.
void notify_no_dialog(sip_inbound_subscription& subscription) {
    subscription.notify(SIP_Body::of(
        sip_content_type::dialog_info,
        lib_string("<?xml version='1.0'?>\r\n"
                   "<dialog-info xmlns='urn:ietf:params:xml:ns:dialog-info' state='full'"
                   " version='%u' entity='%s'><dialog id='0000'><state>terminated</state></dialog>"
                   "</dialog-info>",
                   subscription.next_document_version(),
                   str::xml_escape(subscription.resource()))));
}

void notify_resource_list(sip_call& call, sip_inbound_subscription& subscription,
                          const std::vector<event>& facilities) {
    constexpr const char* boundary = "50UBfW7LSCVLtggUPe5z";
    packet list = call.service.add_presences(facilities, boundary, subscription.resource());
    if (!list)
        return;
    SIP_Body body(sip_content_type::multipart_related,
                  {.type = sip_content_type_name(sip_content_type::rlmi), .boundary = boundary});
    body.append(std::move(list));
    subscription.notify(body);
}

void notify_presence(sip_call& call, const std::vector<event>& facilities) {
    sip_inbound_subscription* const subscription = call.inbound_subscription();
    if (!subscription || subscription->package != sip_event_package::presence)
        return;
    if (subscription->eventlist)
        return notify_resource_list(call, *subscription, facilities);

    constexpr size_t name_limit = 128;
    const bool short_form =
        subscription->microsoft_peer() || call.sig_app.has(sip_option::ms_presence_format);
    const auto encode = short_form ? sip_presence_encode_status : sip_presence_encode_full;
    const text name = call.parties.calling().name
                          ? text(str::ucs2_to_utf8(call.parties.calling().name, name_limit))
                          : text();
    subscription->notify(
        SIP_Body::of(sip_content_type::pidf, encode(subscription->resource(), facilities, name)));
}

} // namespace

static void control_call_setup(sip_call& call, const std::vector<event>& facilities) {
    sip_client& client = *call.client();
    client.note_function("control_call_setup");
    for (const event& facility : facilities) {
        client.note_function("control_call_setup", "fty_event=0x%X ...", facility.number());
        if (service_starter(client, call).start(facility))
            return;
    }
    client.calls.unbind(call, {.cause = cause_ie::of(cause_facility_rejected)});
}

static void control_call_alert(sip_call& call) {
    sip_client& client = *call.client();
    client.note_function("control_call_alert");
    if (call.sdp.is_message_session() && call.invites.opening())
        call.invites.send_provisional(180);
}

static void control_call_conn(sip_call& call, const std::vector<event>& facilities) {
    sip_client& client = *call.client();
    client.note_function("control_call_conn");
    for (const event& facility : facilities) {
        client.note_function("control_call_conn", "fty_event=0x%X ...", facility.number());
        const auto* const mailboxes = facility.as<fty_event_mwi_interrogate_result>();
        if (mailboxes)
            client.subscriptions.notify_waiting_messages(waiting_messages(*mailboxes));
        if (mailboxes ||
            facility.is<fty_event_mwi_activate_result, fty_event_mwi_deactivate_result>())
            return client.calls.unbind(call, {.cause = cause_ie::of(cause_normal)});
        if (!facility.is<fty_event_name_identification, fty_event_monitor_allow>())
            client.trace("sip_client::control_call_conn(%s.%u) Facility 0x%X not implemented.",
                         client.name(), client.level(), facility.number());
    }

    if (call.sdp.is_message_session()) {
        call.sdp.begin_message_session(client.local());
        if (sip_tas_invite* const invite = call.invites.opening())
            call.invites.send_ok(*invite, call.media.app().sdp);
    }
    if (sip_inbound_subscription* const subscription = call.inbound_subscription()) {
        subscription->accept();
        if (subscription->package == sip_event_package::dialog)
            notify_no_dialog(*subscription);
    }
}

void sip_end_service(sip_call& call, const cause_ie& why) {
    sip_client& client = *call.client();
    const uint8_t cause = why.value() ? why.value() : cause_normal;
    client.note_function("control_call_disc", "cause=%u ...", cause);
    sip_subscription* const subscription = call.subscription();

    sip_tas* request = call.service.take_request();
    if (sip_inbound_subscription* const made = call.inbound_subscription();
        made && !request && cause == cause_normal)
        request = made->take_unanswered();
    if (request && cause == cause_normal)
        request->xmit_response(200);
    else if (request)
        sip_answer_with_cause(client.provider, *request, cause);

    while (const sip_gpi_ctx* indicated = call.service.first_indicated())
        sip_indicate_group_call(call,
                                fty_event_cp_group_indication_off{.call_id = indicated->dialog_id});

    if (subscription)
        end_with_call(*subscription, call.sig_app, why);

    if (call.sdp.is_message_session())
        sip_send_release(call, {.cause = why});
    else
        client.calls.unbind(call, {.cause = cause_ie::of(cause_normal)});
}

static void control_call_facility(sip_call& call, const std::vector<event>& facilities) {
    sip_client& client = *call.client();
    client.note_function("control_call_facility");
    bool presence_changed = false;
    for (const event& facility : facilities) {
        client.note_function("control_call_facility", "fty_event=0x%X ...", facility.number());
        if (const auto* const on = facility.as<fty_event_cp_group_indication_on>())
            return sip_indicate_group_call(call, *on);
        if (const auto* const off = facility.as<fty_event_cp_group_indication_off>())
            return sip_indicate_group_call(call, *off);
        if (const auto* const message = facility.as<fty_event_im_message>())
            sip_send_session_message(call, *message);
        presence_changed |= facility.is<fty_event_presence_notify>();
    }
    if (presence_changed)
        notify_presence(call, facilities);
}

void sip_send_to_service(sip_call& call, const event& e, const std::vector<event>& facilities) {
    if (e.is<sig_event_setup>())
        control_call_setup(call, facilities);
    else if (e.is<sig_event_alert>())
        control_call_alert(call);
    else if (e.is<sig_event_conn>())
        control_call_conn(call, facilities);
    else if (const auto* disc = e.as<sig_event_disc>())
        sip_end_service(call, disc->cause);
    else if (const auto* rel = e.as<sig_event_rel>())
        sip_end_service(call, rel->cause);
    else if (e.is<sig_event_facility>())
        control_call_facility(call, facilities);
}

} // namespace tarv_os
