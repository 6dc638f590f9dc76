#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

static std::string_view keys_of(const sig_event_info& info) {
    return byte_view(info.keypad).characters();
}

bool handset_keypad::handle(sig_event_info& info) {
    constexpr char ignored[] = {0x14, '\xc0'};
    const std::string_view keys = keys_of(info);
    if (keys.empty())
        return false;
    if (!parts_.radio.users.settings().kp)
        return dial(info, echo::single_key);

    const char key = keys.back();
    if (std::ranges::find(ignored, key) != std::end(ignored))
        return false;
    if (key == recall_key) {
        parts_.menu.recall();
        return false;
    }
    if (parts_.menu.choose(key) ||
        std::string_view("0123456789*#").find(key) == std::string_view::npos ||
        parts_.menu.collect(keys))
        return false;
    parts_.menu.end_recall();
    return dial(info, echo::all_keys);
}

// Keys complete the number of a call that is still being dialled; in a conversation they are sent
// as digits.
bool handset_keypad::dial(sig_event_info& info, echo shown) {
    const std::string_view keys = keys_of(info);
    radio_master_leg* const leg = parts_.legs.media_leg();
    const bool in_conversation = leg && leg->state() != master_leg_state::init &&
                                 leg->state() != master_leg_state::dialing &&
                                 leg->state() != master_leg_state::disc_in;
    if (shown == echo::all_keys || (in_conversation && keys.size() == 1))
        parts_.handset.show_keys(leg, keys);
    if (in_conversation) {
        send_digits(*leg, std::move(info));
        return false;
    }
    info.cdpn = party_number(party_number::unknown, keys.substr(0, max_dialled));
    // After the master has disconnected, H.323 sends no called number, so keep the keypad.
    if (!leg || leg->state() != master_leg_state::disc_in)
        info.keypad = {};
    return true;
}

void handset_keypad::send_digits(radio_master_leg& leg, sig_event_info info) {
    if (parts_.radio.users.settings().inband_dtmf) {
        if (parts_.handset)
            parts_.handset.leg()->inband_digits(std::move(info));
    } else if (!leg.media().takes_dtmf()) {
        leg.send_to_master(
            sig_event_info{.keypad = octets(byte_view("^" + std::string(keys_of(info))))});
    } else {
        for (const char key : keys_of(info))
            leg.media().send_channel_event(
                ph_event_dtmf{.digit = key == recall_key ? '!' : dtmf_digit(key)});
    }
}

} // namespace tarv_os
