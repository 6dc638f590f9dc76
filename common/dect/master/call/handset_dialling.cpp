#include "common/dect/master/call/handset_dialling.h"

#include "common/dect/master/context/master_context.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

constexpr uint32_t first_digit_ticks = 6000;
constexpr uint32_t next_digit_ticks = 200;
constexpr size_t max_keypad = 32;
constexpr char flash = 0x15; // the recall key of a handset
constexpr std::string_view recall_code = "\x1bH";

handset_dialling::handset_dialling(const master_context& master, serial& call, call_handle& pbx)
    : master_(master), pbx_(pbx), timer_(call, [this] { send_held(); }) {}

// ---- The other party

void handset_dialling::set_remote(const party_number& number, ucs2_text name,
                                  master_call_phase phase) {
    remote_ = {};
    number_complete_ = false;
    if (number.type() == party_number::international_type)
        collect("+", phase);
    collect(number.digits(), phase);
    remote_.h323 = std::move(name);
}

// Once the PBX rings or has answered, digits are meant for the far end and no longer belong to the
// number. On a trunk, the network may still be collecting digits.
static bool ends_number(master_call_phase phase, bool trunk_mode) {
    switch (phase) {
    case master_call_phase::cleared:
    case master_call_phase::pbx_disconnects:
        return true;
    case master_call_phase::pbx_alerts:
    case master_call_phase::radio_alerts:
    case master_call_phase::connected:
        return !trunk_mode;
    case master_call_phase::begun:
    case master_call_phase::pbx_awaits_digits:
    case master_call_phase::pbx_proceeds:
    case master_call_phase::radio_proceeds:
        break;
    }
    return false;
}

void handset_dialling::collect(std::string_view digits, master_call_phase phase) {
    number_complete_ = number_complete_ || ends_number(phase, master_.trunk_mode());
    if (number_complete_)
        return;
    const size_t end = digits.find_first_not_of("0123456789#*+");
    number_complete_ = end != digits.npos;
    remote_.number.append(digits.substr(0, end));
}

// ---- The setup

handset_dialling::next handset_dialling::setup(sig_event_setup& setup) {
    has_digits_ = setup.cdpn.digit_count();
    if (!region_prefix_.empty())
        setup.cdpn.prefix(region_prefix_);
    set_remote(setup.cdpn, setup.dest_email, master_call_phase::begun);
    if (master_.trunk_mode())
        repeatable_ = setup;

    if (!setup.sending_complete && master_.options.enbloc && !held_) {
        held_ = setup;
        held_->sending_complete = true;
        timer_.start(has_digits_ ? next_digit_ticks : first_digit_ticks);
        return next::wait;
    }
    if (master_.trunk_mode()) {
        number_follows_ = true;
        keys_after_connect_ = std::exchange(setup.cdpn, {}).digits();
    }
    return next::forward;
}

void handset_dialling::send_held() {
    if (held_)
        pbx_.send(*std::exchange(held_, {}));
}

void handset_dialling::stop() {
    if (std::exchange(held_, {}))
        timer_.stop();
    repeatable_.reset();
}

sig_event_setup handset_dialling::repeat() {
    sig_event_setup setup = *repeatable_;
    set_remote(setup.cdpn, setup.dest_email, master_call_phase::begun);
    if (number_follows_)
        keys_after_connect_ = std::exchange(setup.cdpn, {}).digits();
    else
        setup.sending_complete = true;
    return setup;
}

// ---- Further digits

handset_dialling::next handset_dialling::info(const sig_event_info& info, master_call_phase phase) {
    const std::string_view keys(reinterpret_cast<const char*>(info.keypad.data()),
                                info.keypad.size());
    if (info.cdpn.digit_count())
        return dialled(info.cdpn.digits(), phase);
    if (master_.trunk_mode())
        trunk_keypad(keys, phase);
    else if (keys.starts_with('^'))
        keypad(keys.substr(1), phase);
    return next::wait;
}

handset_dialling::next handset_dialling::dialled(std::string_view digits, master_call_phase phase) {
    collect(digits, phase);
    if (repeatable_)
        repeatable_->cdpn.append(digits);
    if (held_) {
        dialled_while_held(digits);
        return next::wait;
    }
    if (!master_.trunk_mode())
        return next::forward;
    if (phase == master_call_phase::connected)
        send_keys(digits, flash_keys::with_letter);
    else
        keys_after_connect_ += digits;
    return next::wait;
}

// Removes a '#' after the number, by which the user has asked to send the number immediately.
static bool drop_send_key(party_number& number) {
    const std::string_view digits = number.digits();
    if (digits.size() < 2 || !digits.ends_with('#'))
        return false;
    number = party_number(number.octet3() | 0x80, digits.substr(0, digits.size() - 1));
    return true;
}

void handset_dialling::dialled_while_held(std::string_view digits) {
    // If the first digits come together, the handset has sent a stored number.
    const bool whole_number = !std::exchange(has_digits_, true) && digits.size() > 1;
    held_->cdpn.append(digits);
    const bool send_key = master_.options.enbloc_send_key && drop_send_key(held_->cdpn);
    if (send_key && repeatable_)
        drop_send_key(repeatable_->cdpn);
    timer_.start(send_key || whole_number ? 1 : next_digit_ticks);
}

// ---- Keys

// Handles keys after a "^", which are meant for the far end and not for the PBX's services.
void handset_dialling::keypad(std::string_view keys, master_call_phase phase) {
    if (master_.options.dtmf_as_keypad)
        send_keypad(keys);
    else
        for (char key : keys)
            pbx_.send_to_channel(ph_event_dtmf{.digit = key == flash ? '!' : key});
    collect(keys, phase);
}

void handset_dialling::trunk_keypad(std::string_view keys, master_call_phase phase) {
    if (keys.starts_with('^'))
        keys.remove_prefix(1);
    if (keys.empty())
        return;
    if (repeatable_)
        repeatable_->cdpn.append(keys);
    if (phase == master_call_phase::connected)
        send_keys(keys, flash_keys::control_only);
    else
        keys_after_connect_ += keys;
    collect(keys, phase);
}

void handset_dialling::pressed(char key) {
    if (!master_.options.dtmf_as_keypad)
        pbx_.send_to_channel(ph_event_dtmf{.digit = key});
    else
        send_keypad(key == '!' ? recall_code : std::string_view(&key, 1));
}

void handset_dialling::connected() {
    if (const std::string keys = std::exchange(keys_after_connect_, {}); !keys.empty())
        send_keys(keys, flash_keys::with_letter);
}

void handset_dialling::send_keys(std::string_view keys, flash_keys which) {
    constexpr size_t enough = max_keypad - recall_code.size(); // the next key may be a recall
    std::string together;
    for (const char key : keys) {
        const bool recall = key == flash || (key == 'R' && which == flash_keys::with_letter);
        const std::string_view code = recall ? recall_code : std::string_view(&key, 1);
        if (master_.options.pbx_kind() == pbx_type::zuk)
            send_keypad(code);
        else if (together.size() <= enough)
            together += code;
    }
    if (!together.empty())
        send_keypad(together);
}

void handset_dialling::send_keypad(std::string_view keys) {
    keys = keys.substr(0, max_keypad);
    pbx_.send(sig_event_info{.keypad = octets(keys.data(), keys.size())});
}

} // namespace tarv_os
