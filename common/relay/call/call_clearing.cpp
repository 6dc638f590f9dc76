// Clearing of legs, and retries with the next route.
#include "common/os/log_events.h"
#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/relay/call/relayfty.h"
#include "common/relay/media/moh_relay.h"
#include "common/relay/service/facilities.h"
#include "common/relay/service/relay_transfer.h"

namespace tarv_os {

// If an H.323 party is busy, an ISDN caller may request a callback.
static bool may_be_completed(const relay_connector& from, const cause_ie& cause) {
    return cause.value() == cause_user_busy && !from.is_incoming() && from.entity.has_media() &&
           from.other().at.scn && from.entity.interprets();
}

void on_disc(relay_connector& from, event& e) {
    relay_entity& call = from.entity;
    relay_connector& to = from.other();
    sig_event_disc& disc = *e.as<sig_event_disc>();
    const bool from_h323 = from.uses(voip_protocol::h323);
    const bool completable = from_h323 && may_be_completed(from, disc.cause);
    const bool in_band_info = disc.in_band_info;
    call.progress.clear();
    pass_facilities(from, e);
    if (completable && !call.completion.is_recall)
        offer_completion(to, disc.facilities);
    call.routing.leg_ended(disc.cause);
    call.relay.records.call_event("Disc", from);
    from.in_band_info = in_band_info;

    if (!to.has_call()) {
        from.send(sig_event_rel{});
        // The call may continue with another party.
    } else if (from.ref || !call.routing.retries_stopped()) {
        from.send(sig_event_disc{});
        if (in_band_info)
            to.send(sig_event_progress{.media = {.command = channels_command::select},
                                       .in_band_info = true});
    } else {
        const element<1> signal = disc.signal;
        disc.in_band_info |= to.generates_tones();
        to.disconnect_sent = true;
        to.deliver(std::move(e));
        if (!in_band_info)
            signal.empty() ? to.play(tone::busy) : play_signal(to, signal.octets[0]);
        else if (to.playing == tone::ringback)
            to.play({}); // the network's own tone or announcement follows
    }
    call.timer.stop();
}

// ---- SIG_REL

static void pass_release(relay_connector& to, sig_event_rel& rel) {
    if (to.disconnect_sent && to.generates_tones() && to.other().hook)
        return; // a phone with feature codes stays connected: its user may still request a callback
    if (to.disconnect_sent || !to.generates_tones())
        return to.deliver(sig_event_rel{.cause = to.entity.routing.cause(),
                                        .user_user = std::move(rel.user_user),
                                        .facilities = std::move(rel.facilities),
                                        .display = std::move(rel.display)});
    to.play(tone::busy);
    to.deliver(sig_event_disc{.cause = to.entity.routing.cause(),
                              .in_band_info = true,
                              .user_user = std::move(rel.user_user),
                              .facilities = std::move(rel.facilities),
                              .display = std::move(rel.display)});
}

static bool preempt_another_call(relay_entity& emergency) {
    const cause_ie& cause = emergency.routing.cause();
    if (!cause.empty() && !cause_in_failure_set(cause, failure_causes::not_the_number))
        return false; // the line doesn't take the number
    const id8& line = emergency.outgoing.at.id;
    const relay_connector* const last = emergency.preempted;
    if (cause.is(cause_channel_unavailable) && last && last->has_call() && last->at.id == line)
        return false; // the line is dead: it hasn't confirmed the last release either
    for (relay_entity* other : emergency.relay.calls.all()) {
        if (other->routing.has(map_flag::preempts))
            continue;
        for (relay_connector* leg : {&other->outgoing, &other->incoming}) {
            if (leg->at.id == line && leg->has_call() && leg->channel()) {
                emergency.preempted = other->link_to(*leg);
                leg->send(sig_event_rel{});
                return true;
            }
        }
    }
    return false;
}

static void retry(relay_entity& call) {
    call.incoming.send_to_channel(channel_event_pause{});
    call.incoming.paused = true;
    if (call.routing.has(map_flag::preempts) && preempt_another_call(call)) {
        call.attempt.preempts = true;
        return call.timer.start(ticks_per_second);
    }
    reset_for_retry(call);
    route_again(call);
}

// True if the user has dialled a code, or still dials it. The network only refuses the call without
// a number that gives the dial tone, and the result of the code is still to come.
static bool continues_with_code(const relay_connector& from, const cause_ie& cause) {
    if (!from.hook)
        return false;
    const bool may_dial_on =
        !from.entity.routing.number_is_complete() && !from.other().disconnect_sent;
    return from.hook->awaits_result() ||
           (from.hook->is_dialling_code() && may_dial_on && cause.is(cause_invalid_number));
}

static void after_release(relay_connector& from, sig_event_rel& rel, bool completable) {
    relay_entity& call = from.entity;
    relay_connector& to = from.other();
    if (continues_with_code(from, rel.cause))
        return call.progress.dial();
    if (call.transfer.at == call_transfer::step::rerouting)
        return on_transfer_call_released(from);
    if (awaits_join(call)) {
        // The transferring user has left, and the other party waits.
        if (call.transfer.source == &from)
            return;
        abandon_join(call);
    }
    if (!to.has_call()) {
        if (!call.has_media())
            call.relay.completions.deactivate(to);
    } else if (from.is_incoming() || call.routing.retries_stopped() ||
               (from.hook && from.hook->is_barred())) { // another line may not have this lock
        if (completable)
            offer_completion(to, rel.facilities);
        pass_release(to, rel);
    } else {
        retry(call);
    }
}

// Releases a leg. Handle the facilities of the release first.
static void release_leg(relay_connector& from, sig_event_rel& rel) {
    relay_entity& call = from.entity;
    const bool completable = may_be_completed(from, rel.cause) && from.uses(voip_protocol::h323);
    from.close();
    release_replaced_leg(from);
    call.routing.leg_ended(rel.cause);
    call.timer.stop();
    call.relay.records.call_event("Rel", from);
    if (call.moh_relay) {
        call.moh_relay->leg_released(from);
    } else {
        if (rel.transfer && from.other().has_call() && !from.disconnect_sent)
            transfer_by_release(from);
        // If the transfer has joined two calls, this releases the user's leg of the other call.
        after_release(from, rel, completable);
        if (from.held)
            release_waiting_transfer(from);
    }
    release_if_idle(call);
}

void on_rel(relay_connector& from, event& e) {
    constexpr uint8_t cause_protocol_error = 111;
    constexpr uint32_t protocol_error = 0x10003;
    relay_entity& call = from.entity;
    sig_event_rel& rel = *e.as<sig_event_rel>();
    // If the cause has no value, the stack wants to keep this leg until the other one is released.
    if (rel.cause.length == 1 && from.other().has_call() && !from.other().release_pending) {
        from.release_pending = true;
        return;
    }
    if (std::exchange(from.other().release_pending, false)) {
        event deferred = sig_event_rel{};
        call.routing.stop_retries();
        on_rel(from.other(), deferred);
    }
    if (rel.cause.value() == cause_protocol_error)
        call.relay.records.report_fault(from, {protocol_error, "Protocol Error", "RELAY", 1});
    call.progress.clear();
    const context_t connection = from.connection_context();
    if (!call.moh_relay) // calls to music have no supplementary services
        pass_facilities(from, e);
    // A facility may have moved the leg to another call.
    relay_connector* const moved = call.relay.calls.find_leg(connection);
    release_leg(moved ? *moved : from, rel);
}

void release_if_idle(relay_entity& call) {
    if (call.retired() || call.incoming.has_call() || call.outgoing.has_call() ||
        call.attempt.lookup)
        return;
    call.relay.records.log(call, "Free");
    call.relay.calls.remove(call);
}

// Transfers at both ends of a chain of calls can connect it to a ring without any user. Then
// notifications of new parties, or SIG_CHANNELS, circulate for ever. Another call would need two
// weeks for so many, even with one a minute.
bool release_if_circular(relay_connector& from) {
    constexpr uint32_t most = 20000;
    if (++from.updates < most)
        return false;
    for (relay_connector* leg : {&from.entity.outgoing, &from.entity.incoming})
        leg->send(sig_event_rel{});
    return true;
}

} // namespace tarv_os
