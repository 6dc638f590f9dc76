// Takes the call layer's SIG_SETUP and finds the endpoint for the call.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_address.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/voip/port_identification.h"

namespace tarv_os {

// ---- Contents of SIG_SETUP

static sip_call_party party_of_diversion(const fty_party& party, const text& display_name) {
    return {.number = party.number,
            .name = ucs2_text::from_utf8(display_name),
            .id = party.name ? party.name : ucs2_text::from_utf8(party.id),
            .restricted = party.number.is_restricted()};
}

static void read_setup_facility(sip_call_setup& setup, const event& facility) {
    if (const auto* diverted = facility.as<fty_event_diverting_leg2>()) {
        setup.diverting = party_of_diversion(diverted->diverting, diverted->redirecting_info);
        setup.first_called =
            party_of_diversion(diverted->original_called, diverted->original_called_info);
        setup.diversion_reason = diverted->reason;
        setup.first_diversion_reason = diverted->original_reason;
    } else if (const auto* control = facility.as<fty_event_tarvelonics_remote_control>()) {
        setup.remote_control = control->control;
    } else if (const auto* transferred = facility.as<fty_event_ct_setup>()) {
        if (const auto asked = sip_call_transfer::take(transferred->id)) {
            setup.referred_by = asked->referrer;
            setup.refer_to = asked->refer_to;
            setup.raw_headers = asked->raw_headers;
        }
    }
}

static const event* first_beside_names(const std::vector<event>& facilities) {
    for (const event& facility : facilities)
        if (!facility.is<fty_event_name_identification>())
            return &facility;
    return nullptr;
}

bool sip_call_setup::swap_replaces_tags() {
    constexpr std::string_view to_tag = ";to-tag=", from_tag = ";from-tag=";
    std::string swapped(replaces.view());
    const size_t first = swapped.find(to_tag), second = swapped.find(from_tag);
    if (second == swapped.npos || first > second)
        return false;
    swapped.replace(second, from_tag.size(), to_tag).replace(first, to_tag.size(), from_tag);
    replaces = swapped;
    return true;
}

void sip_call::sig_setup(event& e) {
    const sig_event_setup& asked = *e.as<sig_event_setup>();
    note_function("sig_setup", "cgpn=%n event.source_email=%.*S cdpn=%n event.dest_email=%.*S",
                  asked.cgpn, asked.source_email.size(), asked.source_email.view(), asked.cdpn,
                  asked.dest_email.size(), asked.dest_email.view());
    parties.begin(
        {.number = asked.cgpn, .id = asked.source_email, .restricted = asked.cgpn.is_restricted()},
        {.number = asked.cdpn, .id = asked.dest_email});
    setup.user_user = asked.user_user;
    setup.hops = asked.hops;
    dialling.add_complete(asked.sending_complete);

    const std::vector<event> facilities = fty_packets_to_events(asked.facilities);
    for (const event& facility : facilities)
        read_setup_facility(setup, facility);
    if (const event* asks = first_beside_names(facilities);
        asks && sip_control_services::has(*asks))
        service.begin(asks->number());
    recv_facility(facilities);
    if (state_ != sip_call_state::waiting)
        return;
    if (channel() && channel()->media.failed()) {
        disconnect_cause_ = cause_no_circuit;
        return call_user_->media_config_failed();
    }
    if (is_port_identification(asked)) // a provider might answer an INVITE that names nobody
        report_release(sig_event_rel{});
    else if (sip_client* client = route.find_endpoint(asked.reference))
        begin_dialog(*client, e);
    else if (route.awaits_host())
        pending_setup_ = std::make_unique<pending_setup>(pending_setup{.setup = std::move(e)});
    else
        report_release(sig_event_rel{.cause = cause_ie::of(route.failure())});
}

void sip_call::begin_dialog(sip_client& client, const event& e) {
    if (service)
        client.calls.bind_control(*this);
    else
        client.calls.bind(*this);
    sip_init_call_id(*this);
    sip_init_from(*this);
    sip_init_to(*this);
    sip_init_request_uri(*this);
    sip_init_contact(*this);
    sip_init_identity(*this);
    sip_send_event(*this, e, fty_packets_to_events(e.as<sig_event_setup>()->facilities));
}

// ---- After a DNS lookup of the endpoint's host

// `found` is unspecified if the lookup has failed.
void sip_call::resume_setup(const sip_socket_addr& found, const text& host) {
    const std::unique_ptr<pending_setup> pending = std::move(pending_setup_);
    if (state_ != sip_call_state::waiting) {
        note("sip_call::serial_event(DNS_QUERY_RESULT) Giving postponed SIG_REL to sig_app ...");
        return report_release(sig_event_rel{});
    }
    if (ip_addr_is_any(found.addr) || !sig_app.port())
        return report_release(sig_event_rel{.cause = cause_ie::of(cause_temporary_failure)});

    begin_dialog(route.make_awaited_endpoint(found, host), pending->setup);
    for (event& later : pending->later)
        process_app_event(std::move(later));
}

void sip_call::dns_result(const dns_event_query_result& answer,
                          const sip_dns_query_context& query) {
    note("sip_call::dns_result() result=%u request_num=%u ...", answer.result, query.request_num);
    const std::optional<sip_socket_addr> found = route.on_lookup_result(answer, query);
    if (!found)
        return;
    if (pending_setup_)
        return resume_setup(*found, query.name);
    route.switch_to(*found, query.name);
    if (route.take_redirect_to(query.name) && client_ && !invites.sent())
        invites.send_new();
}

} // namespace tarv_os
