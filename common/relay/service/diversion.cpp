// Call diversion. ISDN exchanges use partial rerouting, and ISDN phones use call deflection. If one
// is refused, the relay tries the other.
#include "common/relay/call/call_setup.h"
#include "common/relay/service/facilities.h"

namespace tarv_os {

namespace {

class diversion_service : facility_service {
public:
    using facility_service::facility_service;

    std::optional<facility_action> on_facility(event& facility) {
        using s = diversion_service;
        action = known;
        return handle<&s::on_reroute, &s::on_reroute_result, &s::on_deflection,
                      &s::on_deflection_result, &s::on_leg1, &s::on_leg3>(*this, facility);
    }

private:
    static constexpr int32_t q932_encoding = 0, h450_encoding = 1;

    // A SIP destination has sent a 302, which the caller may follow. If the caller doesn't follow
    // it in time, the next route is tried.
    void await_caller() {
        constexpr uint32_t for_caller = 10 * ticks_per_second;
        facility_entity* const reader = to.facilities();
        if (!reader || (!call.interprets() && !reader->accepts(encoding))) {
            from.send(sig_event_rel{});
            action = dropped;
        } else {
            call.attempt.redirect_deadline = call.start_deadline(for_caller);
        }
    }
    void caller_answers(uint8_t error) {
        if (std::exchange(call.attempt.redirect_deadline, nullptr) && error)
            call.outgoing.send(sig_event_rel{});
    }
    event deflection() const {
        return fty_event_diversion_calldeflection{.deflect_to = call.diversion.rerouted_to,
                                                  .presentation_allowed = true};
    }
    void report_result(relay_connector& leg, uint8_t error) {
        relay.records.call_event(lib_string("PARTIAL-REROUTING-%s ", error ? "FAILED" : "OK"), leg);
    }

    void on_reroute(fty_event_diversion_callreroute& e) {
        for (fty_party* party : {&e.last_rerouting, &e.calling, &e.original_called})
            party->number = map_across(from, number_role::calling, party->number);
        e.called.number = map_across(from, number_role::called, e.called.number);
        if (from.uses(voip_protocol::sip) && !from.is_incoming())
            await_caller();
        if (!call.interprets() || action.is == dropped)
            return;
        if (encoding == h450_encoding) {
            call.diversion.rerouted_to = e.called.number;
            if (call.routing.has(map_flag::deflect))
                replace_by(deflection(), known);
            call.diversion.deflection_sent |= action.is == replaced;
        }
        relay.records.call_event("PARTIAL-REROUTING ", from);
    }

    void on_reroute_result(fty_event_diversion_callreroute_result& e) {
        if (!call.interprets())
            return caller_answers(e.error);
        if (e.error && from.has_call() && encoding == q932_encoding && call.diversion.rerouted_to) {
            call.diversion.deflection_sent = true;
            from.send_facility(deflection());
            action = dropped;
        } else {
            caller_answers(e.error);
        }
        report_result(to, e.error);
    }

    void on_deflection(fty_event_diversion_calldeflection& e) {
        if (!call.interprets())
            return;
        replace_by(fty_event_diversion_calldeflection(e), known);
        if (action.is != replaced)
            replace_by(fty_event_diversion_callreroute{.called = e.deflect_to,
                                                       .reason = diversion_reason::unconditional,
                                                       .counter = 1,
                                                       .subscription_option =
                                                           diversion_notice::with_number},
                       known);
    }

    void on_deflection_result(fty_event_diversion_calldeflection_result& e) {
        if (!call.interprets())
            return;
        caller_answers(e.error);
        report_result(from, e.error);
        if (from.has_call() && encoding == q932_encoding && call.diversion.deflection_sent)
            replace_by(fty_event_diversion_callreroute_result{e.error}, known);
    }

    // The party at the leg has diverted the call to that number.
    void set_diverted_to(const party_number& number) {
        from.diverting = from.remote;
        from.remote = map_at(from, map_direction::in, number_role::calling, number);
    }

    void on_leg1(fty_event_diverting_leg1& e) {
        set_diverted_to(e.nominated.number);
        e.nominated.number = from.remote;
        if (e.nominated.number.is_restricted() && to.at.protocol == voip_protocol::h323)
            e.nominated = {}; // H.450.3 can't send a party as withheld
        if (call.interprets() && to.at.scn && to.has_call() && to.facilities() &&
            carrier.is<sig_event_alert>()) { // ISDN expects the facility in a separate message
            to.send_facility(fty_event_diverting_leg1(e));
            action = dropped;
        }
    }

    void on_leg3(fty_event_diverting_leg3& e) { set_diverted_to(e.redirection.number); }
};

} // namespace

void extract_diversion(relay_entity& call, sig_event_setup& setup) {
    std::optional<fty_event_diverting_leg2>& diversion = call.diversion.last;
    std::vector<packet> kept(setup.facilities.begin(), setup.facilities.end());
    facility_entity* const decoder = call.incoming.facilities();
    for (size_t at = kept.size(); decoder && !diversion && at-- > 0;) {
        if (const event facility = decoder->decode(kept[at]);
            facility.is<fty_event_diverting_leg2>()) {
            diversion = *facility.as<fty_event_diverting_leg2>();
            kept.erase(kept.begin() + static_cast<ptrdiff_t>(at));
        }
    }
    setup.facilities = std::move(kept);
    if (const party_number number = std::exchange(setup.redirecting, {}); number && !diversion)
        diversion = {.diverting = number};
}

std::optional<facility_action> on_diversion_facility(const received_facility& received,
                                                     event& facility) {
    return diversion_service(received).on_facility(facility);
}

} // namespace tarv_os
