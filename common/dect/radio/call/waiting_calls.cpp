#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

waiting_calls::waiting_calls(radio_call_parts& parts)
    : parts_(parts), announcement_(parts.self, [this] { announce(); }), guard_(parts.self, [] {}) {}

radio_master_leg* waiting_calls::next() {
    radio_master_leg* const oldest = parts_.legs.oldest(leg_place::waiting);
    return oldest && !announcement_.running() ? oldest : nullptr;
}

void waiting_calls::add(radio_master_leg& leg) {
    leg.call_waiting();
    parts_.handset.report_waiting(leg);
}

void waiting_calls::announce_soon() {
    announcement_.start(1);
}

void waiting_calls::announce_if_oldest(const radio_master_leg& leg) {
    if (&leg == parts_.legs.oldest(leg_place::waiting) && !announcement_.running())
        announce_soon();
}

void waiting_calls::announce() {
    constexpr uint32_t until_later = 20;
    const radio_master_leg* const active = parts_.legs.active();
    guard_.stop();
    if (parts_.menu.is_open() || (active && !active->established()))
        announcement_.start(until_later);
    else
        parts_.signals.refresh();
}

void waiting_calls::ended(const radio_master_leg& leg) {
    constexpr uint32_t until_next = 120, guard_time = 60;
    if (&leg == parts_.legs.oldest(leg_place::waiting)) {
        announcement_.start(until_next);
        guard_.start(guard_time);
        parts_.menu.waiting_leg_ended(leg);
        parts_.signals.refresh();
    }
    parts_.handset.report_waiting(leg);
}

} // namespace tarv_os
