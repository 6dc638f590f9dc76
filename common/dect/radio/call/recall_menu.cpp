#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

constexpr uint32_t digit_time = 75, number_time = 250; // ticks
constexpr uint32_t refusal_time = 100; // duration of the busy tone after a refused key press

recall_menu::recall_menu(radio_call_parts& parts)
    : parts_(parts), digit_timer_(parts.self, [this] { digit_time_over(); }) {}

// Stops only a timer that runs, since scripts see each stop.
void recall_menu::close() {
    if (takes_number())
        parts_.number_timer.stop();
    else if (is_open())
        digit_timer_.stop();
    number_.clear();
    state_ = state::idle;
}

void recall_menu::end_recall() {
    if (takes_number())
        close();
    state_ = state::idle;
    digit_timer_.stop();
}

// ---- The R key

static bool is_new(const radio_master_leg& leg) {
    return leg.state() == master_leg_state::init || leg.state() == master_leg_state::dialing;
}

void recall_menu::wait_for_digit() {
    state_ = state::pressed;
    digit_timer_.start(digit_time);
}

// Returns false if the handset has another party. It has none while it dials, or if the party has
// hung up.
bool recall_menu::return_to_held_call() {
    radio_master_leg* const active = parts_.legs.active();
    radio_master_leg* const held = parts_.legs.newest(leg_place::held);
    if (!held || parts_.legs.conference())
        return false;
    if (active) {
        if (!is_new(*active) && active->state() != master_leg_state::disc_in)
            return false;
        parts_.calls.release(*active);
    }
    parts_.calls.activate(held);
    parts_.waiting.announce_soon();
    return true;
}

// With a single call, the user can also dial a second number at once.
void recall_menu::open() {
    wait_for_digit();
    const radio_master_leg* const active = parts_.legs.active();
    const bool is_only_call =
        active && !parts_.legs.any({leg_place::held}) && !parts_.legs.any({leg_place::waiting});
    if (is_only_call && active->state() == master_leg_state::connected && parts_.calls.consult())
        state_ = state::consulting;
}

void recall_menu::recall() {
    const radio_master_leg* const active = parts_.legs.active();
    switch (state_) {
    case state::idle:
        if (!return_to_held_call() && !parts_.dials_anonymously)
            open();
        break;
    case state::pressed:
    case state::consulting: {
        const bool dials = !active || is_new(*active);
        if (dials ? parts_.legs.any({leg_place::held}) : active->established())
            open_transfer();
        else
            wait_for_digit();
        break;
    }
    case state::transfers:
    case state::deflects:
        leave();
        break;
    }
}

void recall_menu::digit_time_over() {
    const radio_master_leg* const active = parts_.legs.active();
    const bool consults = state_ == state::pressed && (!active || active->established());
    if (state_ == state::pressed && !consults)
        parts_.handset.show_state(active);
    state_ = state::idle;
    if (consults) {
        parts_.conference.end(nullptr);
        parts_.calls.consult();
    }
}

// ---- Transfer to a number

radio_master_leg* recall_menu::subject() const {
    return state_ == state::transfers  ? parts_.legs.newest(leg_place::held)
           : state_ == state::deflects ? parts_.legs.oldest(leg_place::waiting)
                                       : nullptr;
}

void recall_menu::expect_number(state what, radio_master_leg& leg) {
    number_.clear();
    state_ = what;
    if (what == state::transfers)
        parts_.handset.show_state(&leg);
    parts_.handset.mark(leg);
}

void recall_menu::open_transfer() {
    if (radio_master_leg* const active = parts_.legs.active()) {
        if (active->established()) {
            parts_.calls.hold(*active);
            parts_.legs.move(*active, leg_place::held);
            parts_.handset.pause();
        } else {
            parts_.calls.release(*active);
        }
    }
    digit_timer_.stop();
    parts_.signals.set(call_signal::special_dial);
    parts_.number_timer.start(number_time);
    expect_number(state::transfers, *parts_.legs.newest(leg_place::held));
}

void recall_menu::leave() {
    radio_master_leg* const held = parts_.legs.newest(leg_place::held);
    if (state_ == state::transfers && held) {
        parts_.handset.unmark(*held);
        if (!parts_.legs.conference())
            parts_.calls.activate(held);
    }
    if (const radio_master_leg* const waiting = parts_.legs.oldest(leg_place::waiting)) {
        parts_.signals.set(call_signal::call_waiting);
        parts_.handset.unmark(*waiting);
    }
    parts_.number_timer.stop();
    number_.clear();
    state_ = state::idle;
    parts_.signals.refresh();
}

bool recall_menu::collect(std::string_view keys) {
    if (!takes_number())
        return false;
    const bool complete = keys.ends_with('#');
    number_ += keys.substr(0, keys.size() - complete);
    if (complete) {
        if (!number_.empty()) {
            transfer();
            parts_.number_timer.stop();
        }
        return true;
    }
    parts_.number_timer.start(number_time);
    parts_.signals.set(call_signal::off);
    parts_.handset.show_keys(subject(), keys);
    return true;
}

void recall_menu::number_time_over() {
    if (number_.empty())
        parts_.number_timer.start(number_time);
    else
        transfer();
}

void recall_menu::transfer() {
    radio_master_leg* const leg = subject();
    const bool was_waiting = state_ == state::deflects;
    const party_number to(party_number::unknown, std::string_view(number_).substr(0, max_dialled));
    state_ = state::idle;
    number_.clear();
    if (!leg || (leg->state() != master_leg_state::waiting && !leg->established())) {
        parts_.signals.set(call_signal::busy, refusal_time);
    } else if (!parts_.transfers.deflect(*leg, {to, {}})) {
        parts_.signals.refuse();
    } else {
        parts_.signals.confirm();
        parts_.handset.show_signal(leg, call_signal::confirm);
        if (was_waiting || !parts_.legs.any({leg_place::held}))
            parts_.calls.resume_soon();
    }
    digit_timer_.stop();
}

void recall_menu::held_leg_ended(const radio_master_leg& leg) {
    constexpr uint32_t member_left = 50;
    if (state_ == state::transfers && &leg == subject()) {
        close();
        parts_.signals.set(call_signal::busy);
        parts_.handset.unmark(leg);
    }
    if (parts_.legs.conference())
        parts_.signals.set(call_signal::busy, member_left);
}

void recall_menu::waiting_leg_ended(const radio_master_leg& leg) {
    if (state_ != state::deflects)
        return;
    close();
    parts_.signals.set(call_signal::busy, refusal_time);
    parts_.handset.unmark(leg);
}

// ---- R and a digit

bool recall_menu::choose(char key) {
    if (state_ != state::pressed)
        return false;
    state_ = state::idle;
    digit_timer_.stop();
    if (act(key))
        return true;
    const radio_master_leg* const active = parts_.legs.active();
    if (active && !active->established()) {
        parts_.handset.show_state(active);
    } else {
        parts_.conference.end(nullptr);
        parts_.calls.consult();
    }
    return false;
}

bool recall_menu::act(char digit) {
    const bool in_conference = parts_.legs.conference();
    switch (digit) {
    case '0':
        reject_waiting();
        return true;
    case '1':
        in_conference ? drop_member() : drop_call();
        return true;
    case '2':
        if (!in_conference)
            return change_calls();
        leave_conference();
        return true;
    case '3':
        if (!in_conference)
            return start_conference();
        parts_.conference.end(parts_.conference.last_member());
        return true;
    case '4':
        return join_calls();
    case '5':
        deflect_waiting();
        return true;
    }
    return false;
}

void recall_menu::reject_waiting() {
    if (!parts_.legs.any({leg_place::waiting}) || parts_.waiting.has_just_lost_one())
        return;
    radio_master_leg* const waiting = parts_.waiting.next();
    if (!waiting)
        return;
    parts_.calls.release(*waiting, cause_ie::of(cause_call_rejected));
    parts_.handset.report_waiting(*waiting);
    parts_.signals.refresh();
    parts_.waiting.announce_soon();
}

void recall_menu::drop_call() {
    if (radio_master_leg* const active = parts_.legs.active())
        parts_.calls.release(*active, cause_ie::of(cause_normal));
    radio_master_leg* const held = parts_.legs.newest(leg_place::held);
    if (parts_.waiting.has_just_lost_one())
        parts_.signals.set(call_signal::busy);
    else if (radio_master_leg* const waiting = parts_.waiting.next())
        parts_.calls.activate(waiting);
    else if (held && held->state() == master_leg_state::hold)
        parts_.calls.activate(held);
    else
        parts_.calls.consult();
}

void recall_menu::drop_member() {
    if (radio_master_leg* const newest = parts_.legs.newest(leg_place::held))
        parts_.calls.release(*newest, cause_ie::of(cause_normal));
    if (parts_.legs.count(leg_place::held) >= 2)
        return;
    parts_.conference.end(parts_.conference.last_member());
    if (!parts_.legs.active())
        parts_.calls.consult();
}

bool recall_menu::change_calls() {
    const radio_master_leg* const active = parts_.legs.active();
    if (active && !active->established())
        return false;
    if (parts_.waiting.has_just_lost_one()) {
        parts_.signals.set(call_signal::busy, refusal_time);
        return true;
    }
    radio_master_leg* next = parts_.waiting.next();
    if (!next)
        next = parts_.legs.newest(leg_place::held);
    if (next)
        parts_.calls.activate(next);
    return next;
}

void recall_menu::leave_conference() {
    if (parts_.waiting.has_just_lost_one()) {
        parts_.signals.set(call_signal::busy, refusal_time);
        return;
    }
    radio_master_leg* next = parts_.waiting.next();
    if (!next)
        next = parts_.legs.before_newest(leg_place::held);
    parts_.conference.end(next ? next : parts_.legs.newest(leg_place::held));
}

bool recall_menu::start_conference() {
    const radio_master_leg* const active = parts_.legs.active();
    if (!active || !active->established() || !parts_.legs.any({leg_place::held}))
        return false;
    parts_.conference.start();
    return true;
}

bool recall_menu::join_calls() {
    radio_master_leg* const active = parts_.legs.active();
    radio_master_leg* const held = parts_.legs.newest(leg_place::held);
    if (parts_.legs.conference()) {
        if (!held)
            return false;
        radio_master_leg* const earlier = parts_.legs.before_newest(leg_place::held);
        if (earlier && earlier->established())
            parts_.transfers.join(*earlier, *held);
        else
            parts_.signals.set(call_signal::busy, refusal_time);
        return true;
    }
    if (!active || !held || held->state() != master_leg_state::hold)
        return false;
    parts_.transfers.join(*held, *active);
    return true;
}

void recall_menu::deflect_waiting() {
    radio_master_leg* const waiting =
        parts_.waiting.has_just_lost_one() ? nullptr : parts_.waiting.next();
    if (!waiting) {
        parts_.signals.set(call_signal::busy, refusal_time);
        return;
    }
    parts_.number_timer.start(number_time);
    parts_.signals.set(call_signal::special_dial);
    expect_number(state::deflects, *waiting);
}

} // namespace tarv_os
