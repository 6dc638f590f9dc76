#include "common/dect/radio/context/radio_context.h"

namespace tarv_os {

constexpr uint32_t without_time_display = 0x10000;

uint32_t radio_context::air_call_options() const {
    return users.settings().no_time_display ? without_time_display : 0;
}

static std::optional<tone> tone_of_signal(uint8_t signal) {
    switch (signal) {
    case 0x00:
        return tone::dial;
    case 0x0d:
        return tone::special_dial;
    case 0x01:
        return tone::ringback;
    case 0x04:
        return tone::busy;
    case 0x09:
        return tone::hold;
    case 0x03:
    case 0x0c:
        return tone::reorder;
    case 0x07:
        return tone::call_waiting;
    case 0x0a:
        return tone::system1;
    case 0x0b:
        return tone::system2;
    case 0x05:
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
