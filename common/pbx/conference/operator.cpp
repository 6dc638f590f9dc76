// The dialogue in which a caller creates a new room.
#include "common/pbx/conference/conference_trace.h"
#include "common/pbx/conference/ivr.h"
#include "common/voip/cause.h"

namespace tarv_os {

class pbx_conference_operator final : public conference_ivr {
public:
    MEM_CLASS_DESCRIBED(pbx_conference_operator, "pbx_conference_operator",
                        describe_by_dump<pbx_conference_operator>)

    explicit pbx_conference_operator(pbx_conference_user_call_if& caller) : conference_ivr(caller) {
        trace("new");
    }

    void trace(const char* what) const override {
        conference_trace(config(), "PBX_CONFERENCE_OPERATOR", this, what);
    }

    std::string dump() const override {
        return lib_string(
            "    pbx conference operator\r\n      state %i | cdpn %s %s | room number "
            "%u | number of channels %u | room pin %s\r\n",
            static_cast<int>(state_), masked_pin(digits_), complete_ ? "sending complete" : "",
            number_, channels_, masked_pin(pin_));
    }

private:
    using self = pbx_conference_operator;
    enum class state : uint8_t { // memory dumps show the numeric values
        start = 0,
        welcome = 1,
        pin = 2,
        pin_missing = 3,
        pin_wrong = 4,
        admitted = 5,
        room_number = 6,
        number_used = 7,
        channels = 8,
        room_pin = 9,
        room_pin_again = 10,
        pins_differ = 11,
        no_input = 12,
        creating = 13,
        created = 14,
        failed = 15,
        transfer = 16,
    };
    struct step {
        state at;
        question asks;
        void (self::*on_digits)() = nullptr;
        // Next state if the caller doesn't answer; none: the call ends.
        std::optional<state> next = {};
    };

    static const step& step_of(state at) {
        using enum state;
        static const step steps[] = {
            {start, {}, nullptr, welcome},
            {welcome, {"operator_welcome"}, &self::read_pin, pin},
            {pin, {"operator_input_pin", answer_ticks, 3}, &self::read_pin, pin_missing},
            {pin_missing, {}},
            {pin_wrong, {"operator_pin_wrong"}},
            {admitted, {}, nullptr, room_number},
            {room_number, {"operator_input_room_number", answer_ticks}, &self::read_room_number},
            {number_used, {"operator_room_number_used"}, &self::read_room_number, room_number},
            {channels,
             {"operator_input_room_number_of_channels", answer_ticks, 3},
             &self::read_channels},
            {room_pin, {"operator_input_room_pin", answer_ticks}, &self::read_room_pin, no_input},
            {room_pin_again,
             {"operator_input_room_pin_repeat", answer_ticks},
             &self::compare_room_pin,
             no_input},
            {pins_differ, {"operator_room_pin_repeat_wrong"}, nullptr, room_pin},
            {no_input, {"operator_no_input"}},
            {creating, {"operator_resources_unavailable"}},
            {created, {"operator_room_created"}, &self::next_step, transfer},
            {failed, {"operator_room_created_failed"}},
            {transfer, {"operator_room_transfer"}, &self::next_step},
        };
        return *std::ranges::find(steps, at, &step::at);
    }

    // Stops the timer at each change, even after a state without a wait: scripts expect these
    // calls.
    void change_to(state next) {
        caller().wait(0);
        if (next != state::pin) // keeps digits of the PIN that were entered during the welcome
            digits_.clear();
        state_ = next;
    }

    void enter(state next) {
        change_to(next);
        const question& asks = step_of(next).asks;
        asks.prompt ? ask(asks) : next_step();
    }

    void on_play() override { complete_ = false; }

    void on_digits() override {
        if (const auto handler = step_of(state_).on_digits)
            (this->*handler)();
    }

    void next_step() override {
        if (state_ == state::start)
            caller().answer();
        if (state_ == state::transfer)
            return enter_conference();
        if (state_ == state::welcome && config().operator_pin.empty()) {
            trace("no pin configured.");
            return enter(state::admitted);
        }
        if (const std::optional<state> next = step_of(state_).next)
            return enter(*next);
        caller().clear(state_ == state::pin_wrong ? cause_call_rejected : cause_normal);
    }

    void read_pin() {
        if (config().operator_pin.empty())
            return;
        if (const std::optional<bool> correct = check_pin(config().operator_pin))
            enter(*correct ? state::admitted : state::pin_wrong);
    }

    void read_room_number() {
        if (const std::optional<uint32_t> number = typed_room_number()) {
            number_ = *number;
            enter(caller().is_room_number_free(number_) ? state::channels : state::number_used);
        }
    }

    void read_channels() {
        channels_ = 0;
        if (!complete_)
            return caller().wait(digit_ticks);
        for (size_t i = 0; i < digits_.size() && str::is_digit(digits_[i]); i++)
            channels_ = static_cast<uint16_t>(std::min(channels_ * 10 + digits_[i] - '0', 0xffff));
        if (channels_)
            return enter(state::room_pin);
        digits_.clear();
        caller().wait(1); // then ask again
    }

    void read_room_pin() {
        pin_.clear();
        if (digits_.size() >= conference_pin_length) {
            pin_ = digits_.substr(0, conference_pin_length);
            enter(state::room_pin_again);
        } else if (digits_.empty() && complete_) {
            create_room();
        } else {
            caller().wait(digit_ticks);
        }
    }

    void compare_room_pin() {
        if (digits_.size() < conference_pin_length) {
            if (complete_)
                enter(state::room_pin_again);
        } else if (digits_.starts_with(pin_)) {
            create_room();
        } else {
            enter(state::pins_differ);
        }
    }

    void create_room() {
        change_to(state::creating);
        switch (caller().create_room(number_, channels_, pin_)) {
        case room_result::entered:
            return enter(state::created);
        case room_result::unknown:
        case room_result::full:
            return enter(state::failed);
        case room_result::in_use:
            return enter(state::number_used);
        case room_result::no_resources:
            return ask(step_of(state_).asks);
        }
    }

    state state_ = state::start;
    uint32_t number_ = 0;
    uint16_t channels_ = 0;
    std::string pin_;
};

std::unique_ptr<conference_ivr> make_operator_ivr(pbx_conference_user_call_if& caller) {
    return std::make_unique<pbx_conference_operator>(caller);
}

} // namespace tarv_os
