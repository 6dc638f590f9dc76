// Call transfer in ISDN and QSIG: a user with two calls leaves both.
#include "common/lib/str.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/relay/service/facilities.h"
#include "common/relay/service/relay_transfer.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// ---- The two calls of a user

namespace {

// `ref` is unique only within a protocol stack, so compare the interfaces, too.
bool have_same_user(const relay_connector& first, const relay_connector& second) {
    return first.at.id == second.at.id && first.ref == second.ref;
}

bool can_be_joined(const relay_connector& first, const relay_connector& second) {
    return have_same_user(first, second) && (first.held || second.held);
}

// A user can transfer the other party of a call while in that call, or after leaving it for a
// transfer. But not if a gateway is already connecting that party with another one.
bool can_transfer(const relay_connector& user) {
    using step = call_transfer::step;
    const step at = user.entity.transfer.at;
    return user.other().has_call() && at != step::identifying &&
           (at == step::awaits_held_call || user.has_call());
}

template <class Fits>
relay_connector* leg_of_other_call(const relay_entity& call, Fits fits) {
    for (relay_entity* other : call.relay.calls.all())
        for (relay_connector* leg : {&other->outgoing, &other->incoming})
            if (other != &call && can_transfer(*leg) && fits(*leg))
                return leg;
    return nullptr;
}

void mark_transferring(relay_connector& first, relay_connector& second) {
    for (relay_connector* leg : {&first, &second}) {
        release_transferring_user(leg->entity);
        leg->entity.transfer.peer = {};
        leg->entity.transfer.source = leg->link();
    }
}

// If both parties are behind the same gateway, asks the gateway to connect them. Its answers arrive
// as FTY_CT_IDENTIFY_RESULT and FTY_CT_INITIATE_RESULT.
bool ask_gateway_to_join(relay_connector& first, relay_connector& second) {
    relay_connector &transferred = first.other(), &target = second.other();
    if (transferred.at.gk || target.at.gk || transferred.at.id != target.at.id ||
        !target.send_facility(fty_event_ct_identify{}))
        return false;
    first.entity.transfer.peer = second.entity.link();
    second.entity.transfer.peer = first.entity.link();
    for (relay_entity* call : {&second.entity, &first.entity}) {
        call->transfer.at = call_transfer::step::identifying;
        call->transfer.join_deadline = call->start_deadline(5 * ticks_per_second);
    }
    return true;
}

// Connects the other parties of a user who leaves two calls. Returns false if a gateway will do so.
bool connect_far_ends(relay_connector& first, relay_connector& second) {
    for (const relay_connector* leg : {&first, &second})
        if (leg->held)
            leg->other().send_facility(fty_event_remote_retrieve{});
    if (first.other().at.scn || second.other().at.scn)
        join_transfer(first, second);
    else if (ask_gateway_to_join(first, second))
        return false;
    else
        pause_and_join(first, second);
    return true;
}

} // namespace

// ---- Transfer by hanging up, with another call on hold

void transfer_by_release(relay_connector& released) {
    relay_entity& call = released.entity;
    if (call.transfer.at == call_transfer::step::identifying)
        return; // the release of the other call has started the transfer
    relay_connector* const second = leg_of_other_call(
        call, [&](const relay_connector& leg) { return can_be_joined(released, leg); });
    if (!second)
        return;
    mark_transferring(released, *second);
    if (!released.held) { // the user will release the held call next
        call.progress.set_state(relay_call_state::transfer);
        call.transfer.at = call_transfer::step::awaits_held_call;
        call.transfer.join_deadline = call.start_deadline(5 * ticks_per_second);
        return;
    }
    connect_far_ends(released, *second);
}

void release_waiting_transfer(const relay_connector& held) {
    for (relay_entity* other : held.entity.relay.calls.all()) {
        if (other == &held.entity || other->transfer.at != call_transfer::step::awaits_held_call)
            continue;
        for (relay_connector* leg : {&other->outgoing, &other->incoming})
            if (have_same_user(*leg, held))
                leg->other().send(sig_event_rel{.cause = cause_ie::of(cause_answered_elsewhere)});
    }
}

// ---- Parties that wait for each other

bool awaits_join(const relay_entity& call) {
    using step = call_transfer::step;
    return call.transfer.at == step::identifying || call.transfer.at == step::awaits_held_call;
}

void finish_join(relay_entity& call) {
    relay_connector* const first = call.transfer.source;
    relay_entity* const other = call.transfer.peer;
    relay_connector* const second = other ? other->transfer.source.get() : nullptr;
    if (!first || !second || !second->other().has_call()) {
        call.transfer.at = call_transfer::step::none;
        if (first)
            first->other().send(sig_event_rel{});
        return;
    }
    pause_and_join(*first, *second);
    // The user's legs may still be connected.
    for (relay_connector* leg : {&call.outgoing, &call.incoming})
        leg->send(sig_event_rel{.cause = cause_ie::of(cause_answered_elsewhere)});
    release_if_idle(call);
}

void abandon_join(relay_entity& call) {
    for (relay_entity* each : {&call, call.transfer.peer.get()}) {
        const relay_connector* const user = each ? each->transfer.source.get() : nullptr;
        if (!user || !user->has_call() || !awaits_join(*each))
            continue;
        each->transfer.at = call_transfer::step::none;
        each->transfer.join_deadline.reset();
    }
}

namespace {

// ---- Path replacement (ISO/IEC 13874)

// Returns an unused id for a path replacement.
uint32_t next_pr_call_id(const relay_entity& call) {
    constexpr uint32_t highest = 9999;
    static uint32_t last = 0;
    for (uint32_t tries = 0; tries < highest; ++tries) {
        last = last % highest + 1;
        if (!call.relay.calls.path_partner(call, last))
            break;
    }
    return last;
}

// The rerouting number by which the relay recognises its own proposals. It is derived from the
// device's short serial number, such as "0a-1b-2c".
party_number own_pinx_number() {
    constexpr size_t serial_length = 8, max_digits = 8;
    std::string serial = kernel::get_serial_short();
    if (serial.size() != serial_length)
        return {party_number::unknown, ""};
    serial.erase(5, 1).erase(2, 1);
    return {party_number::unknown,
            lib_string("##%u", str::to_unsigned(serial, 16)).substr(0, max_digits)};
}

void replace_path(relay_connector& from, relay_entity& other) {
    relay_connector* const shortcut = other.transfer.proposed_to;
    if (!shortcut)
        return;
    const bool was_held = from.held;
    from.exchange_party(*shortcut);
    if (was_held)
        from.other().send_facility(fty_event_remote_retrieve{});
    for (relay_connector* leg : {&from, &from.other()})
        reset_for_new_party(*leg);
    from.entity.unpause_both();
    other.routing.stop_retries();
    other.incoming.send(sig_event_disc{});
    other.outgoing.send(sig_event_disc{});
    release_if_idle(other);
    release_if_idle(from.entity);
}

relay_connector* leg_at(relay_entity& call, const id8& interface) {
    if (call.outgoing.at.id == interface)
        return &call.outgoing;
    return call.incoming.at.id == interface ? &call.incoming : nullptr;
}

} // namespace

// After a transfer in another system, both calls of the transfer may lead through this relay.
// Proposes a shorter path, or asks the far side to connect the parties.
void propose_path_replacement(relay_connector& from, const event& carrier,
                              uint32_t end_designation) {
    relay_entity& call = from.entity;
    relay_connector& to = from.other();
    relay_entity* partner = nullptr;
    if (const auto* facility = carrier.as<sig_event_facility>();
        facility && facility->conf_id && !call.ids.pr_call_id())
        for (relay_entity& other : call.relay.calls.with_conference_id(*facility->conf_id))
            if (!partner && &other != &call)
                partner = &other;
    if (partner) {
        call.ids.set_pr_call_id(next_pr_call_id(call));
        partner->ids.set_pr_call_id(call.ids.pr_call_id());
    }
    if (end_designation == transfer_end::secondary) {
        const uint32_t id = next_pr_call_id(call);
        if (from.send_facility(
                fty_event_qsig_pr_propose{packet(std::to_string(id)), own_pinx_number()})) {
            call.ids.set_pr_call_id(id);
            call.transfer.proposed_to = to.link();
        }
    }
    if (!partner || !call.relay.options.ext_xfer)
        return;
    const bool primary = lib_string("%I", to.at.id).starts_with("PRI");
    call.relay.trace("relay::qsig_pr_receive_fty(FTY_CT_COMPLETE) t==%x primary=%u prot=%s",
                     partner->id, primary, to.media_prot);
    if (primary || !leg_at(*partner, to.at.id)) {
        to.send_facility(fty_event_q950_ect_linkid_request{});
        return;
    }
    to.send(sig_event_hold{});
    to.send_facility(fty_event_q950_ect_execute{});
}

// ---- The facilities

namespace {

class isdn_transfer_service : facility_service {
public:
    using facility_service::facility_service;

    std::optional<facility_action> on_facility(event& facility) {
        using s = isdn_transfer_service;
        // A gateway answers in any call. Our own proposal returns in another call, whose map may
        // not have the flag to translate.
        if (!call.interprets() &&
            !facility.is<fty_event_ct_identify_result, fty_event_ct_initiate_result,
                         fty_event_qsig_pr_propose>())
            return std::nullopt;
        action = dropped;
        return handle<&s::on_identify_result, &s::on_initiate_result, &s::on_link_id_request,
                      &s::on_link_id, &s::on_execute, &s::on_explicit_execute, &s::on_propose>(
            *this, facility);
    }

private:
    // ---- Answers of a gateway that was asked to connect two parties

    void on_identify_result(fty_event_ct_identify_result& e) {
        const party_number number =
            !e.rerouting && e.name ? relay.interfaces.alias_number(e.name) : e.rerouting;
        relay_connector* const user =
            call.transfer.peer ? call.transfer.peer->transfer.source.get() : nullptr;
        if (user)
            user->other().send_facility(fty_event_ct_initiate{
                e.id, number_to_reach(from, to, number, from.reg_name, from.local), e.name});
    }

    void on_initiate_result(fty_event_ct_initiate_result& e) {
        if (call.transfer.at == call_transfer::step::identifying && e.error)
            finish_join(call);
        else
            action = unknown;
    }

    // ---- Explicit call transfer (ETS 300 369)

    void on_link_id_request(fty_event_q950_ect_linkid_request&) {
        static uint32_t last_link_id = 0;
        call.transfer.ect_link_id = ++last_link_id;
        call.transfer.ect_leg = from.link();
        from.send_facility(fty_event_q950_ect_linkid_request_result{.link_id = last_link_id});
    }

    void on_link_id(fty_event_q950_ect_linkid_request_result& e) {
        relay_entity* const partner = relay.calls.path_partner(call, call.ids.pr_call_id());
        if (!partner || !relay.options.ext_xfer)
            return;
        relay_connector& port = partner->outgoing.at.scn ? partner->outgoing : partner->incoming;
        if (!port.at.scn)
            return;
        if (!e.error) {
            port.send_facility(fty_event_q950_ect_explicit_ectexecute{e.link_id});
            return;
        }
        relay.trace("relay::receive_fty(FTY_Q950_ECT_LINKIDREQUEST_RESULT) error=%x", e.error);
        forget_path(*partner);
    }

    void on_execute(fty_event_q950_ect_execute&) {
        relay_connector* const second = leg_of_other_call(
            call, [&](const relay_connector& leg) { return can_be_joined(from, leg); });
        relay.trace("FTY_Q950_ECT_EXECUTE IF=%.4s e=%x t=%x", lib_string("%I", from.at.id), call.id,
                    second ? second->entity.id : 0);
        transfer(second);
    }

    void on_explicit_execute(fty_event_q950_ect_explicit_ectexecute& e) {
        relay_connector* const second = leg_of_other_call(call, [&](const relay_connector& leg) {
            const call_transfer& transfer = leg.entity.transfer;
            return transfer.ect_leg == &leg && transfer.ect_link_id == e.link_id;
        });
        relay.trace("FTY_Q950_ECT_EXPLICITECTEXECUTE linkID=%u e=%x t=%x", e.link_id, call.id,
                    second ? second->entity.id : 0);
        transfer(second);
    }

    void transfer(relay_connector* second) {
        if (!second || !to.has_call())
            return;
        const bool has_left_second = !second->has_call();
        mark_transferring(from, *second);
        if (connect_far_ends(from, *second) && has_left_second)
            from.send(sig_event_rel{.cause = cause_ie::of(cause_answered_elsewhere)});
    }

    // ---- Path replacement

    void on_propose(fty_event_qsig_pr_propose& e) {
        if (e.rerouting.number.digits() == own_pinx_number().digits()) {
            const uint32_t id = str::to_decimal(e.identity.str().substr(0, 4)).value_or(0);
            if (relay_entity* other = relay.calls.path_partner(call, id))
                replace_path(from, *other);
            return;
        }
        relay_entity* const partner = relay.calls.path_partner(call, call.ids.pr_call_id());
        if (!partner) {
            action = known;
        } else if (relay_connector* same_line = leg_at(*partner, from.at.id)) {
            same_line->send_facility(fty_event_qsig_pr_propose(e));
            forget_path(*partner);
        }
    }

    void forget_path(relay_entity& partner) {
        call.ids.set_pr_call_id(0);
        partner.ids.set_pr_call_id(0);
    }
};

} // namespace

std::optional<facility_action> on_isdn_transfer_facility(const received_facility& received,
                                                         event& facility) {
    return isdn_transfer_service(received).on_facility(facility);
}

} // namespace tarv_os
