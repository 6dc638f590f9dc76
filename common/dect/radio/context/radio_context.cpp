#include "common/dect/radio/context/radio_context.h"

namespace tarv_os {

constexpr uint32_t without_time_display = 0x10000;

uint32_t radio_context::air_call_options() const {
    return users.settings().no_time_display ? without_time_display : 0;
}

static std::optional<tone> tone_of_signal(uint8_t signal) {
    switch (signal) {
    case call_signal::dial:
        return tone::dial;
    case call_signal::special_dial:
        return tone::special_dial;
    case call_signal::ringback:
        return tone::ringback;
    case call_signal::busy:
        return tone::busy;
    case call_signal::hold:
        return tone::hold;
    case call_signal::congestion:
    case call_signal::reorder:
        return tone::reorder;
    case call_signal::call_waiting:
        return tone::call_waiting;
    case call_signal::system1:
        return tone::system1;
    case call_signal::system2:
        return tone::system2;
    case call_signal::confirm:
        return tone::confirm;
    }
    return {};
}

event radio_context::tone_for_signal(uint8_t signal) const {
    if (const auto which = tone_of_signal(signal))
        return country_tone(tone_set_valid(users.settings().tones), *which);
    return ph_event_tone_off{};
}

} // namespace tarv_os
