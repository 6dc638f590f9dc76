#include "common/dect/radio/air/air_keypad.h"

#include "common/lib/str.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

void normalise_keypad(sig_event_info& info) {
    constexpr uint8_t international_type = 0x10;
    if (info.cdpn) {
        const bool international =
            (info.cdpn.octet3() & international_type) || info.cdpn.digits().starts_with('+');
        info.keypad = octets(byte_view(info.cdpn.digits()));
        info.cdpn = {};
        if (international)
            return;
    }
    constexpr char pause = 0x05;
    // 0x14 and 0x15 are codes for special keys: 0x15 is the R key.
    constexpr std::string_view keys = "0123456789\x14\x15!#*+,\xc0";
    std::string pressed(byte_view(info.keypad).characters());
    std::ranges::replace(pressed, pause, ',');
    const bool sound = pressed.find_first_not_of(keys) == pressed.npos;
    info.keypad = sound && !pressed.empty() ? octets(byte_view(pressed)) : octets();
}

event keypad_tone(const sig_event_info& info) {
    if (info.keypad.empty())
        return {};
    constexpr uint32_t remote = 1;
    return ph_event_dtmf{.digit = dtmf_digit(static_cast<char>(info.keypad[0])), .remote = remote};
}

} // namespace tarv_os
