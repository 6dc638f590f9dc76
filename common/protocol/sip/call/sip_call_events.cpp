// Passes events between the call layer and a call, and queues them.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"

namespace tarv_os {

// A call sends this event to itself after SIG_REL. It leaves its endpoint only then, because the
// running handler may still need the endpoint.
struct private_event_unbind {
    static constexpr event_type type{0x2102, "PRIVATE_UNBIND"};
};

// ---- From the call layer

bool sip_call::awaits_ports() const {
    return queue_.awaited() == &private_event_media::type;
}

void sip_call::await_channels_instead() {
    if (awaits_ports())
        queue_.await(sig_event_channels::type);
}

void sip_call::process_app_event(event e) {
    note_function("process_app_event", "event_queue.wait_event=0x%X ...",
                  queue_.awaited() ? queue_.awaited()->number : 0);
    if (released_ || (call_user_ && call_user_->release_postponed()))
        return; // the call has ended, and the call layer is notified in any case
    if (queue_.awaited())
        return handle_while_waiting(std::move(e));
    if (pending_setup_ && !e.is<sig_event_disc, sig_event_rel>())
        return pending_setup_->later.push_back(std::move(e));

    const bool waited_in_vain = queue_.take_given_up();
    if (const event_type* first = app_media.handle(e); first && !waited_in_vain)
        queue_.await(*first);
    if (!queue_.awaited())
        return process_event(sip_side::app, e);
    note_function("process_app_event", "Waiting for event 0x%x ...", queue_.awaited()->number);
    queue_.start_guard_timer();
    postpone(std::move(e));
}

void sip_call::postpone(event e) {
    note_function("process_app_event", "Postpone event 0x%X ...", e.number());
    queue_.add(std::move(e));
}

void sip_call::handle_while_waiting(event e) {
    note_function("process_app_event", "In postpone mode ...");
    if (e.type() != queue_.awaited() && !e.is<sig_event_rel>())
        return postpone(std::move(e));

    std::vector<event> waiting = queue_.take();
    queue_.stop_guard_timer();
    if (e.is<sig_event_rel>()) {
        for (const event& discarded : waiting)
            note_function("process_app_event", "Discard postponed event 0x%X ...",
                          discarded.number());
        return process_event(sip_side::app, e);
    }
    sip_replace_media(waiting.front(), sip_read_media(e));
    for (event& next : waiting) {
        note_function("process_app_event", "Process postponed event 0x%X ...", next.number());
        process_app_event(std::move(next));
    }
}

// The awaited event hasn't come, so the call continues without media: it sends itself an empty
// event in place of the awaited one.
void sip_call::on_guard_timer() {
    if (!queue_.awaited())
        return;
    queue_.await(private_event_media::type);
    queue_.give_up();
    send_to_call_user(private_event_media{.command = channels_command::proposal});
}

void sip_call::send_to_call_user(event e) {
    if (call_user_)
        send(*call_user_, std::move(e));
}

static sig_event_facility carrier_of(event facility) {
    sig_event_facility carrier;
    carrier.facilities.add(event_to_packet(std::move(facility)));
    return carrier;
}

void sip_call::send_facility_to_call_user(event facility) {
    send_to_call_user(carrier_of(std::move(facility)));
}

// ---- Towards the call layer

void sip_call::process_net_event(event e) {
    if (distribution_.is_open()) {
        note("SIP: Postpone event %x until we get SIG_ACCPET from app", e.number());
        distribution_.postpone(std::move(e));
    } else if (e.is<sig_event_rel>()) {
        report_release(std::move(e));
    } else {
        process_event(sip_side::peer, e);
    }
}

void sip_call::report_facility(event facility) {
    process_net_event(carrier_of(std::move(facility)));
}

// Passes only the first SIG_REL, and only once the channel has closed.
void sip_call::report_release(event release) {
    if (released_ || (call_user_ && call_user_->postpone_release(release)))
        return;
    invites.answer_cancel();
    released_ = true;
    queue_.take();
    change_state(sip_call_state::idle);
    if (client_)
        send(*this, private_event_unbind{});
    notify_sig_app(std::move(release));
}

void sip_call::serial_event(serial* sender, event& e) {
    if (!e.is<private_event_unbind>()) {
        const serial* source = alive_as<serial>(sender);
        note_function("serial_event", "Unexpected event source %s.%u!",
                      source ? source->name() : "", source ? source->level() : 0);
    } else if (client_) {
        client_->calls.unbind(*this);
    }
}

void sip_call::notify_sig_app(event e) {
    if (call_user_)
        call_user_->send_bound(std::move(e));
    else if (e.is<sig_event_setup>())
        offer_to_listeners(std::move(e));
    else if (e.is<sig_event_rel>())
        try_delete();
    else
        trace("SIP: Can't notify sig_app: event=0x%X call-state=%u", e.number(), state_);
}

// ---- Offering an incoming call

void sip_call::offer_to_listeners(event setup) {
    note_function("notify_sig_app", "Giving SIG_SETUP to %s.%u with reg_ref 0x%X ...",
                  sig_app.name(), sig_app.level(), setup.as<sig_event_setup>()->reference);
    for (sip_call_user& listener : sig_app.calls.listeners()) {
        distribution_.add(listener);
        listener.add_offer(*this, setup.clone());
    }
    if (distribution_.has_listeners())
        return;

    note_function("notify_sig_app", "No listener - reject the incoming call right away ...");
    sip_call_user& stand_in = sig_app.calls.internal_listener();
    distribution_.add(stand_in);
    stand_in.add_offer(*this, {});
    // An interface is often stopped only to be replaced. Then the caller may try again.
    sig_app.send(stand_in, sig_event_accept{.cause = sig_app.lifecycle.stopped()
                                                         ? cause_ie::of(cause_no_circuit)
                                                         : cause_ie()});
}

// Handles the answer of a listener. `taker` is null if the listener refuses the call. Returns false
// if another listener has already decided on the call.
bool sip_call::take_answer(const sip_call_user& listener, sip_call_user* taker,
                           const sig_event_accept& answer) {
    if (!distribution_.remove(listener)) {
        try_delete();
        return false;
    }
    if (taker)
        accepted_by(*taker);
    else if (!distribution_.has_listeners())
        refused(answer);
    return true;
}

void sip_call::accepted_by(sip_call_user& taker) {
    std::vector<event> waiting = distribution_.decide();
    call_user_ = &taker;
    taker.call_ = this;
    taker.conf_id = conf_guid;
    taker.call_id = call_guid;
    process_net_event(sig_event_accept_complete{.cancelled = invites.is_cancelled()});
    for (event& early : waiting)
        process_net_event(std::move(early));
}

void sip_call::refused(const sig_event_accept& refusal) {
    std::vector<event> waiting = distribution_.decide();
    change_state(sip_call_state::initiated);
    for (event& early : waiting)
        if (early.is<sig_event_rel>()) // the caller has given up meanwhile
            return report_release(std::move(early));

    if (refusal.connect) {
        process_app_event(sig_event_conn{.facilities = refusal.facilities});
        const bool peer_will_end_it = subscription_ || invites.opening();
        if (peer_will_end_it || !client_)
            return;
    }
    process_app_event(sig_event_rel{
        .cause = refusal.cause, .user_user = refusal.user_user, .facilities = refusal.facilities});
}

} // namespace tarv_os
