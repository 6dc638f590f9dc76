#include "common/pbx/conference/ivr.h"

namespace tarv_os {

void conference_ivr::on_input(input kind, std::string_view digits) {
    digits_ += digits;
    switch (kind) {
    case input::missing:
        if (replace_missing_prompt())
            return;
        asked_.plays = 0;
        return after_prompt();
    case input::played:
        return after_prompt();
    case input::timeout:
        if (asked_.plays && play())
            return digits_.clear();
        return next_step();
    case input::last_digits:
        complete_ = true;
        return on_digits();
    case input::digits:
        return on_digits();
    case input::new_caller: // a caller who replaces another by a transfer
        digits_.clear();
        if (!last_prompt_.empty())
            caller_.wait(0);
        return caller_.play(last_prompt_);
    }
}

void conference_ivr::ask(const question& what, std::optional<uint32_t> room) {
    if (str::view(asked_.prompt) != str::view(what.prompt))
        played_ = 0;
    asked_ = what;
    if (!play(room))
        after_prompt();
}

bool conference_ivr::play(std::optional<uint32_t> room) {
    caller_.wait(0);
    on_play();
    if (played_ >= asked_.plays || config().announcement_url.empty())
        return false;
    played_++;
    last_prompt_ = config().prompt_url(asked_.prompt, room);
    caller_.play(last_prompt_);
    return true;
}

void conference_ivr::after_prompt() {
    if (asked_.timeout)
        caller_.wait(asked_.timeout);
    else
        next_step();
}

void conference_ivr::enter_conference() {
    caller_.enter_conference();
    caller_.set_ivr(nullptr);
}

std::optional<uint32_t> conference_ivr::typed_room_number() const {
    const size_t length = config().room_number_length;
    if (digits_.size() < length)
        return std::nullopt;
    return str::to_unsigned(digits_.substr(0, length), 10);
}

std::optional<bool> conference_ivr::check_pin(std::string_view pin) {
    if (digits_.size() < conference_pin_length)
        return std::nullopt;
    const bool correct = digits_.starts_with(pin);
    digits_.erase(0, conference_pin_length);
    trace(correct ? "pin correct." : "pin wrong.");
    return correct;
}

} // namespace tarv_os
