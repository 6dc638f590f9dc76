#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

constexpr std::string_view test_call = "*3852*";

anonymous_dialling::anonymous_dialling(radio_call_parts& parts)
    : parts_(parts), retry_(parts.self, [this] {
          --retries_;
          dial({});
      }) {}

void anonymous_dialling::begin(sig_event_setup setup, std::vector<event> facilities) {
    digits_ += setup.cdpn.digits();
    setup.cdpn = {};
    retries_ = 3;
    parts_.signals.set(call_signal::special_dial);
    const event shown = setup;
    parts_.handset.show_sent(nullptr, shown);
    kept_.emplace(std::move(setup), std::move(facilities));
    parts_.handset.to_air(sig_event_setup_ack{});
    if (!digits_.empty())
        dial({});
}

void anonymous_dialling::dial(const sig_event_info& keys) {
    if (!kept_ || parts_.legs.active() || parts_.handset.is_clearing())
        return;
    recall_pressed_ |= byte_view(keys.keypad).characters().ends_with(recall_key);
    digits_ += keys.cdpn.digits();
    if (master_id_) {
        choose_master();
    } else if (digits_.starts_with('*') && !digits_.starts_with(test_call)) {
        read_master_id();
    } else if (!digits_.empty() || recall_pressed_) {
        place_call(call_signal::off);
    }
}

void anonymous_dialling::read_master_id() {
    constexpr size_t too_many = 32;
    const size_t end = digits_.find('*', 1);
    if (digits_.size() >= too_many || end == 1) {
        fail(cause_invalid_number);
    } else if (end != std::string::npos) {
        master_id_ = digits_.substr(1, end - 1);
        digits_.erase(0, end); // the number keeps the second star
        choose_master();
    }
}

void anonymous_dialling::choose_master() {
    constexpr uint32_t until_next = 20;
    const radio_masters::choice choice =
        parts_.radio.masters.select_master(*master_id_, parts_.ipei);
    switch (choice.result) {
    case radio_masters::choice::outcome::use:
        parts_.registration = registration_use(*choice.registration);
        place_call(digits_.size() > 1 ? call_signal::off : call_signal::special_dial);
        break;
    case radio_masters::choice::outcome::ask_again:
        if (retries_)
            retry_.start(until_next);
        else
            fail(cause_destination_out_of_order);
        break;
    case radio_masters::choice::outcome::unusable:
        fail(cause_temporary_failure);
        break;
    case radio_masters::choice::outcome::unknown:
        fail(cause_destination_out_of_order);
        break;
    }
}

void anonymous_dialling::place_call(uint8_t signal) {
    if (std::exchange(recall_pressed_, false))
        digits_.insert(0, 1, recall_key);
    kept_setup call = std::move(*kept_);
    kept_.reset();
    call.setup.set_called(party_number(party_number::unknown, std::exchange(digits_, {})));
    call.setup.signal = {signal};
    radio_master_leg& leg = parts_.calls.call_out(leg_place::active);
    parts_.signals.set(signal);
    parts_.calls.send_out(leg, std::move(call.setup), std::move(call.facilities));
}

void anonymous_dialling::fail(uint8_t cause) {
    kept_.reset();
    event disc = sig_event_disc{
        .cause = cause_ie::of(cause), .in_band_info = true, .signal = {call_signal::reorder}};
    std::vector<event> none;
    parts_.handset.show_event(nullptr, disc, none);
    parts_.signals.set(call_signal::reorder);
    parts_.handset.to_air(std::move(disc));
}

} // namespace tarv_os
