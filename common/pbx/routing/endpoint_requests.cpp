#include "common/pbx/routing/endpoint_requests.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/number_plan.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

namespace {

void serve_reroute(pbx_connector_api& leg, const fty_event_diversion_callreroute& request) {
    call_attempt* attempt =
        leg.links().served() ? call_attempt::of(*leg.links().served()) : nullptr;
    const route_result result =
        attempt ? attempt->deflect(leg, {request.called.number, request.called.name},
                                   diversion_kind_of(request.reason))
                : route_result::refused(cause_facility_rejected);
    leg.xmit_fty(
        fty_event_diversion_callreroute_result{.error = result ? uint8_t{} : error_not_available});
    if (!leg.links().peer())
        leg.release(result.cause);
}

void serve_park(pbx_connector_api& leg, const fty_event_cp_park& request) {
    pbx_user* at = leg.user();
    if (at && (request.parked_to.number.digit_count() || request.parked_to.name))
        at = leg.pbx()
                 .numbers()
                 .find(at->node(), request.parked_to.number, request.parked_to.name)
                 .object;
    const auto position = static_cast<int32_t>(request.park_position);
    const std::optional<int32_t> free = at ? find_park_position(leg, *at, position) : std::nullopt;
    if (!free)
        return leg.xmit_fty(fty_event_cp_park_result{.error = error_not_available});
    leg.xmit_fty(fty_event_cp_park_result{.parked_to = party_of(at->address()),
                                          .park_position = static_cast<uint32_t>(*free)});
    park(leg, *at, *free);
}

bool leads_to_pbx(const pbx_connector_api& leg) {
    return leg.user() && leg.pbx().peers().is_pbx(*leg.user());
}

// False for what the peer is to get.
bool serve_request(pbx_connector_api& leg, const event& facility) {
    if (facility.is<fty_event_ct_identify>())
        transfer_identify(leg);
    else if (const auto* initiate = facility.as<fty_event_ct_initiate>())
        transfer_initiate(leg, *initiate);
    else if (const auto* reroute = facility.as<fty_event_diversion_callreroute>())
        serve_reroute(leg, *reroute);
    else if (const auto* request = facility.as<fty_event_cp_park>())
        serve_park(leg, *request);
    else if (facility.is<fty_event_cp_park_notify>() && leads_to_pbx(leg))
        leg.marks().is_parked_elsewhere = true;
    else
        return false;
    return true;
}

// Another PBX has somebody else there now. The phone here hears of that by the same message, and
// whoever gets the call later by the leg.
void note_new_party(pbx_connector_api& leg, const fty_event_ct_complete& told) {
    if (!leads_to_pbx(leg))
        return;
    leg.marks().is_parked_elsewhere = false;
    // Transfers at both ends may close a ring of PBXs, in which no phone is left to have media, or
    // to hang up.
    constexpr uint32_t most_mute_parties = 100;
    if (++leg.marks().mute_parties > most_mute_parties)
        return leg.release();
    const bool withheld = !told.redirection.number && !told.redirection.name;
    leg.parties().own = {.number =
                             withheld ? party_number::from_text("R") : told.redirection.number,
                         .h323 = told.redirection.name,
                         .dn = text::unless_empty(told.redirection_info.utf8())};
    if (call_attempt* attempt = call_attempt::of(leg))
        attempt->caller_changed();
    std::vector<pbx_connector_api*> others = leg.links().dependents();
    if (pbx_connector_api* peer = leg.links().peer())
        others = {peer};
    for (pbx_connector_api* other : others) {
        other->parties().remote = address_seen_by(leg, other->user());
        other->state().report_new_party();
    }
}

} // namespace

bool take_requests(pbx_connector_api& leg, sig_event_facility& carrier) {
    if (carrier.facilities.empty())
        return true;
    std::vector<event> for_peer;
    for (event& facility : fty_packets_to_events(carrier.facilities)) {
        if (const auto* told = facility.as<fty_event_ct_complete>())
            note_new_party(leg, *told);
        if (!take_hold(leg, facility) && !leg.released() && !serve_request(leg, facility))
            for_peer.push_back(std::move(facility));
    }
    carrier.facilities = event_to_packet(std::move(for_peer));
    return !carrier.facilities.empty();
}

} // namespace tarv_os
