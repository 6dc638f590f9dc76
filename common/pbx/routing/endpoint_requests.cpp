#include "common/pbx/routing/endpoint_requests.h"

#include "common/os/kernel.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

namespace {

void serve_reroute(pbx_connector_api& leg, const fty_event_diversion_callreroute& request) {
    party_number target = request.called.number;
    if (const pbx_pseudo_user* trunk = leg.user() ? leg.user()->pseudo() : nullptr;
        trunk && target.digit_count())
        trunk->adapt_connected_number(target); // the line names a party in its own network
    call_attempt* attempt =
        leg.links().calling_leg() ? call_attempt::of(*leg.links().calling_leg()) : nullptr;
    const route_result result = attempt ? attempt->deflect(leg, {target, request.called.name},
                                                           diversion_kind_of(request.reason))
                                        : route_result::refused(cause_facility_rejected);
    leg.xmit_fty(
        fty_event_diversion_callreroute_result{.error = result ? uint8_t{} : error_not_available});
    if (!leg.links().peer())
        leg.release(result.cause);
}

bool handle_reroute_result(pbx_connector_api& leg,
                           const fty_event_diversion_callreroute_result& result) {
    call_attempt* attempt = call_attempt::of(leg);
    using enum call_attempt::network_reply;
    return attempt && attempt->network_answers(result.error ? refuses : diverts);
}

void serve_park(pbx_connector_api& leg, const fty_event_cp_park& request) {
    pbx_user* at = leg.user();
    if (at && (request.parked_to.number.digit_count() || request.parked_to.name))
        at = dialled_by(*at, request.parked_to.number, request.parked_to.name).object;
    const auto position = static_cast<int32_t>(request.park_position);
    const std::optional<int32_t> free = at ? find_park_position(leg, *at, position) : std::nullopt;
    if (!free)
        return leg.xmit_fty(fty_event_cp_park_result{.error = error_not_available});
    leg.xmit_fty(fty_event_cp_park_result{.parked_to = user_seen_by(*at, leg.user()),
                                          .park_position = static_cast<uint32_t>(*free)});
    park(leg, *at, *free);
}

bool leads_to_pbx(const pbx_connector_api& leg) {
    return leg.user() && leg.pbx().peers().is_pbx(*leg.user());
}

// Only other PBXs get this notice. A phone would display it.
bool handle_park_notice(pbx_connector_api& leg) {
    leg.marks().is_parked_elsewhere = true;
    const pbx_connector_api* peer = leg.links().peer();
    // Nobody would hang up: an announcement is at this end, or both ends were parked at once.
    if (peer && (peer->marks().plays_tone || peer->state().is_parked()))
        leg.release();
    return !peer || !leads_to_pbx(*peer);
}

// Handles a facility that requests a service of the PBX. False: the facility is for the peer.
bool serve_request(pbx_connector_api& leg, const event& facility) {
    if (facility.is<fty_event_ct_identify>())
        transfer_identify(leg);
    else if (const auto* initiate = facility.as<fty_event_ct_initiate>())
        transfer_initiate(leg, *initiate);
    else if (const auto* reroute = facility.as<fty_event_diversion_callreroute>())
        serve_reroute(leg, *reroute);
    else if (const auto* result = facility.as<fty_event_diversion_callreroute_result>())
        return handle_reroute_result(leg, *result);
    else if (const auto* request = facility.as<fty_event_cp_park>())
        serve_park(leg, *request);
    else if (facility.is<fty_event_cp_park_notify>() && leads_to_pbx(leg))
        return handle_park_notice(leg);
    else
        return false;
    return true;
}

// Transfers at both ends can leave a call that only circles through other systems. No phone is left
// to hang up, and the notifications of the transfers would go round for ever.
bool goes_in_circles(pbx_connector_api& leg, const party_number& new_party) {
    // In each round, outside lines put their access codes in front of the number, until it is as
    // long as protocol stacks read it.
    constexpr int longest_number = 30;
    if (!leads_to_pbx(leg))
        return new_party.digit_count() >= longest_number;
    // People and applications take more than a second for each transfer.
    constexpr uint32_t between_checks = 50;
    leg_marks& marks = leg.marks();
    if (++marks.transfers % between_checks)
        return false;
    const uint32_t now = kernel::get_uptime(),
                   before = std::exchange(marks.transfers_checked_at, now);
    return marks.transfers > between_checks && now - before < between_checks;
}

// Stores the new party at the far end of a trunk call, for phones that get the call later. The
// phone in the call gets the message itself, and knows that the new party isn't holding.
void store_new_party(pbx_connector_api& leg, const fty_event_ct_complete& complete,
                     const fty_event_name_identification* named) {
    if (!leg.user() || leg.user()->kind() != user_kind::gateway)
        return;
    leg.marks().is_parked_elsewhere = false;
    for (pbx_connector_api* ringing : leg.links().called_legs())
        keep_withheld(*ringing, leg); // only this leg knows what the former party withheld
    const fty_party& party = complete.redirection;
    endpoint_addr& own = leg.parties().own;
    const party_number before = own.number;
    own = {.number = party.number || party.name ? party.number : party_number::from_text("R"),
           .h323 = party.name,
           .dn = text::unless_empty(complete.redirection_info.utf8())};
    if (own.dn.empty() && named && !named->restricted)
        own.dn = named->name;
    if (leads_to_pbx(leg))
        name_by_number(leg.pbx(), own);
    if (const pbx_pseudo_user* trunk = leg.user()->pseudo(); trunk && party.number)
        trunk->adapt_connected_number(own.number);
    pbx_connector_api* const peer = leg.links().peer();
    leg.parties().withheld.clear(); // applied to the former party
    if (peer)
        keep_withheld(leg, *peer);
    if (own.number != before)
        leg.intercepts().notify(&pbx_intercept::outside_party_changed);
    if (call_attempt* attempt = call_attempt::of(leg))
        attempt->caller_changed();
    forget_hold(leg);
    const auto update = [&](pbx_connector_api& other) {
        set_remote_party(other, leg);
        other.state().report_new_party();
    };
    if (peer)
        update(*peer);
    for (pbx_connector_api* ringing : leg.links().called_legs()) {
        update(*ringing);
        // The message itself passes to a peer, or to the phones that ring for a new call. Phones
        // that ring for a transferred party don't get it.
        if (peer || leg.state().was_connected())
            send_ct_complete(*ringing, transfer_end::secondary);
    }
}

// The line numbers other parties in its own way. The peer gets the numbers that its user dials, and
// doesn't get a party that withholds its number.
void show_parties(const pbx_connector_api& leg, std::vector<event>& facilities) {
    const pbx_connector_api* const peer = leg.links().far_leg();
    if (!peer || !leg.user() || leg.user()->kind() != user_kind::gateway)
        return;
    const auto show = [&](fty_party& party) { // false if the party is withheld
        if (const pbx_pseudo_user* trunk = leg.user()->pseudo(); trunk && party.number)
            trunk->adapt_connected_number(party.number);
        party.number = number_seen_by(leg, party.number, peer->user());
        const bool shown = !is_withheld(leg.pbx(), party.number, peer->user());
        if (!shown)
            party = {};
        return shown;
    };
    bool hides_name = false;
    for (event& facility : facilities) {
        if (auto* diverted = facility.as<fty_event_diverting_leg1>()) {
            show(diverted->nominated);
            show(diverted->redirecting);
        } else if (auto* reached = facility.as<fty_event_diverting_leg3>()) {
            show(reached->redirection);
        } else if (auto* complete = facility.as<fty_event_ct_complete>()) {
            if (complete->redirection.number && leg.parties().own.number.is_restricted())
                complete->redirection.number.set_restricted(true); // see keep_withheld()
            if (!show(complete->redirection)) {
                complete->redirection_info = {};
                hides_name = true;
            } else if (leads_to_pbx(leg) && !complete->redirection.name) {
                const endpoint_addr& party = leg.parties().own; // see store_new_party()
                complete->redirection.name = party.h323;
                complete->redirection_info = ucs2_text::from_utf8(display_name(party), 128);
            }
        }
    }
    if (hides_name)
        erase_facilities<fty_event_name_identification>(facilities);
}

} // namespace

bool handle_requests(pbx_connector_api& leg, sig_event_facility& carrier) {
    if (carrier.facilities.empty())
        return true;
    std::vector<event> facilities = fty_packets_to_events(carrier.facilities), for_peer;
    if (const auto* complete = find_facility<fty_event_ct_complete>(facilities)) {
        if (goes_in_circles(leg, complete->redirection.number)) {
            leg.release();
            return false;
        }
        store_new_party(leg, *complete, find_facility<fty_event_name_identification>(facilities));
    }
    show_parties(leg, facilities);
    for (event& facility : facilities)
        if (!handle_hold(leg, facility) && !leg.released() && !serve_request(leg, facility))
            for_peer.push_back(std::move(facility));
    carrier.facilities = event_to_packet(std::move(for_peer));
    return !carrier.facilities.empty();
}

void store_name(pbx_connector_api& leg, event& e) {
    const packet_list* const carried = sig_facilities_of(e);
    if (!carried || !leg.user() || leg.user()->kind() != user_kind::gateway)
        return;
    const std::vector<event> facilities = fty_packets_to_events(*carried);
    const auto* named = find_facility<fty_event_name_identification>(facilities);
    if (named && !named->restricted && !named->name.empty())
        leg.parties().own.dn = named->name;
}

void show_diverted_party(const pbx_connector_api& leg, event& e) {
    packet_list* const carried = sig_facilities_of(e);
    std::vector<event> facilities =
        carried ? fty_packets_to_events(*carried) : std::vector<event>();
    if (!find_facility<fty_event_diverting_leg1>(facilities) &&
        !find_facility<fty_event_diverting_leg3>(facilities))
        return;
    show_parties(leg, facilities);
    *carried = event_to_packet(std::move(facilities));
}

} // namespace tarv_os
