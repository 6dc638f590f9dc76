#include "common/relay/service/relay_transfer.h"

#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/relay/call/relayfty.h"
#include "common/relay/media/moh_relay.h"
#include "common/relay/service/facilities.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

using transfer_step = call_transfer::step;

// ---- Joining

party_number number_to_reach(const relay_connector& at, const relay_connector& from,
                             const party_number& number, const ucs2_text& name,
                             const party_number& calling) {
    const relay_context& relay = at.entity.relay;
    return reverse_map(relay.routes, relay.interfaces,
                       {at.at.id, from.at.slot_bit, number, name, calling});
}

static void renumber(relay_entity& call) {
    for (relay_connector* leg : {&call.incoming, &call.outgoing}) {
        const relay_connector& other = leg->other();
        leg->dst_name = {};
        leg->local = number_to_reach(other, *leg, other.remote, other.reg_name, leg->remote);
    }
}

// Ends the feature codes on the leg if the phone that they serve has left the call. Otherwise they
// would still treat the phone as busy.
static void end_features(relay_connector& leg) {
    const gk_interface* port = leg.other().interface();
    const gk_interface* registration = port ? port->registration() : nullptr;
    if (leg.hook && (!registration || registration->id() != leg.at.id))
        leg.hook.take()->end();
}

// Clears the state and the tone of a hold by the former party.
static void clear_hold(relay_connector& leg) {
    leg.hold_notified = false;
    if (leg.playing == tone::hold && leg.entity.progress.is(relay_call_state::connected))
        leg.play({});
}

void reset_for_new_party(relay_connector& leg) {
    end_features(leg);
    if (std::exchange(leg.remote_hold, false))
        leg.send_facility(fty_event_remote_retrieve{});
    clear_hold(leg);
}

// Names the party at the other leg. H.450.2 can't send a number as withheld.
static void notify_of_new_party(relay_connector& leg, fty_party party) {
    if (leg.other().remote.is_restricted())
        party = {};
    // If no map matches, map_at() only clears the type, which this notification keeps.
    const party_number mapped = map_at(leg, map_direction::out, number_role::calling, party.number);
    if (party.number.digit_count() && mapped != party.number.of_unknown_type())
        party.number = mapped;
    leg.send_facility(fty_event_ct_complete{.redirection = std::move(party)});
}

// Ends the record of the first call, and returns it to be sent after the join. If the party there
// still rings, the conversation in the second call has ended, too.
static call_records::report end_records(relay_connector& first, relay_connector& second) {
    relay_entity &ending = first.entity, &continuing = second.entity;
    call_records& records = ending.relay.records;
    ending.progress.end_record();
    call_records::report end = records.describe("X", first, &second);
    const bool rings = first.other().is_called && !ending.progress.dates().connected;
    if (rings && continuing.progress.dates().connected) {
        continuing.progress.end_record();
        records.call_event("X", second, &first);
        continuing.progress.await_answer();
    }
    return end;
}

static void record_join(relay_entity& ending, relay_entity& continuing,
                        const call_records::report& end) {
    call_records& records = ending.relay.records;
    records.send(ending, end);
    const relay_call_state reached = continuing.progress.state();
    if (reached != ending.progress.state() && reached == relay_call_state::alerting)
        records.call_event("Alert", continuing.outgoing);
    if (reached != ending.progress.state() && reached == relay_call_state::connected)
        records.call_event("Connect", continuing.outgoing);
    ending.incoming.no_cdr = ending.outgoing.no_cdr = true;
}

static void name_new_parties(relay_entity& call) {
    for (relay_connector* leg : {&call.incoming, &call.outgoing}) {
        const relay_connector& party = leg->other();
        if (leg->local || party.src_name || party.remote.is_restricted())
            notify_of_new_party(*leg, {leg->local, party.src_name});
    }
}

static void forget_transfer(relay_entity& call) {
    call.transfer.join_deadline.reset();
    release_transferring_user(call);
    call.ids.set_transfer_id(0); // ids are used again, and would find this call
    call.routing.stop_retries();
    call.transfer.at = transfer_step::none;
}

void join_transfer(relay_connector& first, relay_connector& second) {
    relay_entity &ending = first.entity, &continuing = second.entity;
    for (relay_entity* call : {&ending, &continuing})
        call->progress.go_on_without_user();
    const call_records::report end = end_records(first, second);
    first.other().exchange_party(second);
    for (relay_entity* call : {&ending, &continuing})
        if (call->incoming.channel() && call->outgoing.channel())
            call->unpause_both();
    for (relay_connector* leg :
         {&continuing.incoming, &continuing.outgoing, &ending.incoming, &ending.outgoing})
        reset_for_new_party(*leg);
    continuing.progress.go_on_after(ending.progress);
    renumber(ending);
    renumber(continuing);
    record_join(ending, continuing, end);
    name_new_parties(continuing);

    // A leg that was sent a DISC shows that a party has hung up. Then nobody is left to talk with.
    const auto legs = {&continuing.outgoing, &continuing.incoming, &ending.outgoing,
                       &ending.incoming};
    if (std::ranges::any_of(legs, &relay_connector::disconnect_sent))
        for (relay_connector* leg : legs)
            leg->send(sig_event_rel{});
    forget_transfer(ending);
    forget_transfer(continuing);
    release_if_idle(continuing); // both parties may have left meanwhile
}

void pause_and_join(relay_connector& first, relay_connector& second) {
    first.other().send_to_channel(channel_event_pause{});
    second.other().send_to_channel(channel_event_pause{});
    join_transfer(first, second);
    second.entity.progress.set_state(relay_call_state::connected);
}

// ---- A new call to the target

// Returns the leg of the user who has requested the identity. The new call of a transfer has the
// same identity, but is skipped: the user's leg isn't in that call.
static relay_connector* leg_with_identity(uint32_t id, const relay_entity& other_than) {
    for (const relay_entity& call : other_than.relay.calls.with_transfer_id(id))
        if (relay_connector* user = call.transfer.source;
            &call != &other_than && user && &user->entity == &call)
            return user;
    return nullptr;
}

// Called if the port has no free channel for the new call to the target. The port already has a
// call to the target, which has the same identity. Connects the party there.
static bool join_at_port(relay_entity& call) {
    relay_connector* const source = call.transfer.source;
    relay_connector* const second = leg_with_identity(call.ids.transfer_id(), call);
    if (!source || !second || !second->other().has_call() || &second->entity == &source->entity)
        return false;
    source->send(sig_event_rel{.facilities = source->encode_alone(fty_event_ct_initiate_result{})});
    second->send(sig_event_rel{});
    call.transfer.at = transfer_step::none;
    pause_and_join(call.outgoing, *second);
    release_if_idle(call); // the user may already have left the other call
    return true;
}

static bool place_transfer_call(relay_entity& call) {
    const bool placed = route_call(call) || (call.outgoing.at.scn && join_at_port(call));
    if (placed && call.moh_relay) // the music source doesn't report an answer, so complete it now
        complete_transfer_initiate(call);
    return placed;
}

static party_number transfer_target(const relay_connector& from,
                                    const fty_event_ct_initiate& asked) {
    const gk_interface* at = from.interface();
    const uint32_t type = at ? at->settings().type : voip_type::gateway;
    if (type != voip_type::reg_endpoint && type != voip_type::reg_gateway)
        return asked.rerouting;
    return number_to_reach(from, from.other(), asked.rerouting, asked.name, from.other().remote);
}

bool release_transferring_user(relay_entity& call, const fty_event_ct_initiate_result& result) {
    if (call.transfer.at != transfer_step::rerouting)
        return false;
    call.transfer.at = transfer_step::none;
    if (relay_connector* source = call.transfer.source)
        source->send(sig_event_rel{.cause = call.routing.cause(),
                                   .facilities = source->encode_alone(result)});
    return true;
}

static void begin_step(relay_entity& call, transfer_step next) {
    release_transferring_user(call);
    call.transfer.at = next;
}

static fty_event_ct_initiate_result failure_of(const relay_entity& call) {
    return {fty_event_ct_initiate_result::establishment_failure, call.routing.cause().value()};
}

// Moves the party to the leg `to` of a new call. The former leg still describes the party, for the
// records of the old call.
static void move_party(relay_connector& from, relay_connector& to) {
    to.at = {.id = from.at.id,
             .slot_bit = from.at.slot_bit,
             .tones = from.at.tones,
             .protocol = from.at.protocol,
             .scn = from.at.scn,
             .private_net = from.at.private_net};
    to.media = from.media;
    to.remote = from.remote; // needed if the party is transferred again
    to.src_name = from.src_name;
    to.ref = from.ref; // identifies an ISDN phone that transfers the call later
    to.hold_notified = std::exchange(from.hold_notified, false);
    to.replaces = std::exchange(from.replaces, {});
    to.adopt_connection_of(from);
    to.paused = true;
    to.sending_complete = true;
}

static void reroute(relay_connector& from, const fty_event_ct_initiate& asked) {
    relay_entity& old = from.entity;
    relay_context& relay = old.relay;
    relay_connector& party = from.other();
    using use = relay_entity::use;
    relay_entity& call =
        relay.calls.create(relay, old.appl_busy ? use::application : use::signalling);
    call.ids.set_conference_id(old.ids.conference_id());
    relay.records.log(call, "Alloc");
    call.progress.dial();
    call.request = {.channel = any_channel,
                    .called_name = asked.name,
                    .setup = {.bc = old.request.setup.bc, .extra_ie = old.request.setup.extra_ie}};
    call.ids.set_transfer_id(asked.id);
    call.transfer = {transfer_step::rerouting, old.link(), from.link(), is_sip(from.at.protocol)};
    old.transfer.peer = call.link();

    move_party(party, call.incoming);
    call.routing.begin({.source = party.at.slot_bit,
                        .called = transfer_target(from, asked),
                        .calling = party.remote,
                        .sending_complete = true});
    from.release_counter();
    if (place_transfer_call(call))
        return;
    release_transferring_user(call, failure_of(call));
    call.incoming.send(sig_event_rel{});
    release_if_idle(call);
}

packet_list transfer_setup_facility(const relay_entity& call) {
    const relay_connector* source = call.ids.transfer_id() ? nullptr : call.transfer.source.get();
    // H.450.2 can't send a number as withheld.
    const bool names_user = source && !source->remote.is_restricted();
    return call.outgoing.encode_alone(
        fty_event_ct_setup{call.ids.transfer_id(), names_user ? source->remote : party_number()});
}

// If the transfer has an identity, the side that joins the calls notifies the party of the target.
// But a party that was notified of a hold needs a notification here, too: nothing else would end
// the hold. A blind transfer over SIP has an identity only to find its REFER again, and no side
// joins calls.
void complete_transfer_initiate(relay_entity& call, const fty_event_ct_initiate_result& result) {
    const bool is_joined_elsewhere = call.ids.transfer_id() && !call.transfer.is_from_sip;
    if (!release_transferring_user(call, result))
        return;
    const bool waits_for_end_of_hold = std::exchange(call.incoming.hold_notified, false);
    if (!is_joined_elsewhere || waits_for_end_of_hold)
        notify_of_new_party(call.incoming, {call.outgoing.remote, call.outgoing.reg_name});
}

void on_transfer_call_released(relay_connector& leg) {
    relay_entity& call = leg.entity;
    if (!leg.is_incoming() && !call.routing.retries_stopped() && call.incoming.has_call()) {
        reset_for_retry(call);
        call.incoming.paused = true;
        if (place_transfer_call(call))
            return;
    }
    complete_transfer_initiate(call, failure_of(call));
    leg.other().send(sig_event_disc{.cause = call.routing.cause()});
}

// ---- Incoming calls that replace another

static bool setup_transfer(relay_connector& from, const fty_event_ct_setup& asked) {
    relay_entity& call = from.entity;
    if (awaits_join(call))
        return false;
    if (!asked.id) {
        begin_step(call, transfer_step::anonymous_setup);
        return false;
    }
    relay_connector* const source = leg_with_identity(asked.id, call);
    if (!source || from.other().has_call())
        return false;
    const relay_entity& old = source->entity;
    relay_connector& target = source->other();
    const bool rings = old.progress.is(relay_call_state::alerting);
    if (!source->has_call() || !target.has_call() ||
        (!rings && !old.progress.is(relay_call_state::connected))) {
        call.relay.trace("relay::setup_transfer() failed (%x,%x,%u)", source->connection_context(),
                         target.connection_context(), old.progress.state());
        return false;
    }
    packet_list result = from.encode_alone(fty_event_ct_setup_result{});
    // This call wasn't routed, so it has no flags of its own.
    call.routing.copy_map_flags(old.routing);
    if (rings) {
        call.progress.set_state(relay_call_state::alerting);
        from.send(sig_event_alert{.facilities = std::move(result)});
        source->send(sig_event_rel{});
    } else {
        call.progress.connect();
        from.send(sig_event_conn{.facilities = std::move(result), .media = media_selected()});
        from.replaces = source->link();
    }
    from.send_to_channel(channel_event_pause{});
    target.send_to_channel(channel_event_pause{});
    join_transfer(*source, from.other());
    return true;
}

void release_replaced_leg(relay_connector& by) {
    if (relay_connector* replaced = std::exchange(by.replaces, {}))
        replaced->send(sig_event_rel{});
}

bool replace_another_call(relay_entity& call) {
    facility_entity* const decoder = call.incoming.facilities();
    if (!decoder)
        return false;
    for (const event& facility : decoder->decode_list(call.request.setup.facilities)) {
        if (const auto* asked = facility.as<fty_event_ct_setup>();
            asked && setup_transfer(call.incoming, *asked)) {
            call.request.setup.facilities = {};
            return true;
        }
    }
    return false;
}

// ---- The facilities

namespace {

class transfer_service : facility_service {
public:
    using facility_service::facility_service;

    std::optional<facility_action> on_facility(event& facility) {
        using s = transfer_service;
        action = dropped;
        return handle<&s::on_identify, &s::on_initiate, &s::on_setup, &s::on_complete>(*this,
                                                                                       facility);
    }

private:
    // Returns an unused identity: four digits, with the first in the lowest byte. After 9999 comes
    // 0000, which a long call may still have.
    uint32_t free_identity() const {
        constexpr int identities = 10000;
        uint32_t id = 0;
        for (int tries = 0; tries < identities; ++tries) {
            little_endian_reader(lib_string("%04i", relay.next_transfer_id)).u32(id);
            relay.next_transfer_id = (relay.next_transfer_id + 1) % identities;
            if (relay.calls.with_transfer_id(id).empty())
                break;
        }
        return id;
    }

    void on_identify(fty_event_ct_identify&) {
        if (awaits_join(call))
            return;
        const uint32_t id = free_identity();
        begin_step(call, transfer_step::identified);
        call.transfer.source = from.link();
        call.ids.set_transfer_id(id);
        from.send_facility(fty_event_ct_identify_result{id, from.local, from.dst_name});
    }

    relay_connector* identified_leg(uint32_t id) const {
        relay_connector* const leg = leg_with_identity(id, call);
        const bool fits = leg && leg->entity.transfer.at == transfer_step::identified &&
                          leg->at.id == from.at.id && leg->other().has_call();
        return fits ? leg : nullptr;
    }

    // The user gets the result when the target rings, or can't be called.
    bool is_under_way() const {
        const relay_entity* const to_target = call.transfer.peer;
        return to_target && to_target->transfer.at == transfer_step::rerouting &&
               to_target->transfer.source == &from;
    }

    void on_initiate(fty_event_ct_initiate& e) {
        constexpr uint16_t not_available = 3;
        if (is_under_way()) // the phone repeats its request
            return;
        if (from.at.scn || !to.has_call()) {
            from.send_facility(fty_event_ct_initiate_result{not_available});
            return;
        }
        if (relay_connector* second = identified_leg(e.id)) {
            if (second->entity.progress.is(relay_call_state::connected) && to.at.scn)
                to.play({});
            pause_and_join(from, *second);
            for (relay_connector* leg : {&call.outgoing, &call.incoming})
                leg->send(sig_event_rel{.cause = cause_ie::of(cause_answered_elsewhere)});
        } else if (relay.options.no_blind_xfer && !to.at.scn) {
            action = known;
        } else {
            if (std::exchange(to.remote_hold, false)) // nothing else would end this party's hold
                to.send_facility(fty_event_remote_retrieve{});
            reroute(from, e);
        }
    }

    // An FTY_CT_SETUP that arrives in a SETUP was already handled by replace_another_call().
    void on_setup(fty_event_ct_setup& e) {
        if (carrier.is<sig_event_setup>() || !setup_transfer(from, e))
            action = known;
    }

    void on_complete(fty_event_ct_complete& e) {
        if (release_if_circular(from))
            return;
        party_number& number = e.redirection.number;
        party_number now = map_at(from, map_direction::in, number_role::calling, number);
        if (!now && !e.redirection.name) // the new party withholds its number
            now.set_restricted(true);
        change_party(from, std::move(now), e.redirection.name);
        clear_hold(to);
        number = map_at(to, map_direction::out, number_role::calling, from.remote);
        if (number.is_restricted() && to.at.protocol == voip_protocol::h323) {
            e.redirection = {}; // H.450.2 can't send a party as withheld
            e.redirection_info = {};
        }
        if (call.interprets())
            propose_path_replacement(from, carrier, e.end_designation);
        action = known;
    }
};

} // namespace

std::optional<facility_action> on_transfer_facility(const received_facility& received,
                                                    event& facility) {
    return transfer_service(received).on_facility(facility);
}

} // namespace tarv_os
