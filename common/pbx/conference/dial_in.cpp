// The dialogue with which every call to a conference begins.
#include "common/pbx/conference/conference_trace.h"
#include "common/pbx/conference/ivr.h"
#include "common/voip/cause.h"

namespace tarv_os {

class pbx_conference_dial_in final : public conference_ivr {
public:
    MEM_CLASS_DESCRIBED(pbx_conference_dial_in, "pbx_conference_dial_in",
                        describe_by_dump<pbx_conference_dial_in>)

    explicit pbx_conference_dial_in(pbx_conference_user_call_if& caller) : conference_ivr(caller) {
        trace("new");
    }

    void trace(const char* what) const override {
        conference_trace(config(), "PBX_CONFERENCE_DIAL_IN", this, what);
    }

    std::string dump() const override {
        return lib_string("    pbx conference dial in \r\n      state %i, cdpn %s\r\n",
                          static_cast<int>(state_), masked_pin(digits_));
    }

private:
    enum class state : uint8_t { // memory dumps show the numeric values
        dialling = 0,
        to_operator = 1,
        welcome = 2,
        welcomed = 3,
        room_number = 4,
        welcome_room = 5,
        welcome_any_room = 6,
        pin = 7,
        pin_wrong = 8,
        no_input = 9,
        in_conference = 10,
    };

    // Stops the timer at each change, even after a state without a wait: scripts expect these
    // calls.
    void change_to(state next) {
        caller().wait(0);
        state_ = next;
    }

    void enter(state next, const question& what, std::optional<uint32_t> room = {}) {
        change_to(next);
        ask(what, room);
    }

    // Answers the call, if that hasn't happened yet.
    void welcome_to(state next, const char* prompt, std::optional<uint32_t> room = {}) {
        change_to(next);
        caller().answer();
        digits_.clear();
        ask({prompt}, room);
    }

    void admit() {
        change_to(state::in_conference);
        enter_conference();
    }

    void on_digits() override {
        switch (state_) {
        case state::dialling:
            return evaluate();
        case state::welcome:
        case state::room_number:
            return read_room_number();
        case state::welcome_room:
        case state::welcome_any_room:
        case state::pin:
            return read_pin();
        case state::to_operator:
        case state::welcomed:
        case state::pin_wrong:
        case state::no_input:
        case state::in_conference:
            return;
        }
    }

    void next_step() override {
        switch (state_) {
        case state::dialling:
            complete_ = true;
            return evaluate();
        case state::welcome:
            change_to(state::welcomed);
            return enter(state::room_number, {"input_room_number", answer_ticks});
        case state::welcome_room:
        case state::welcome_any_room:
            if (caller().room_pin().empty())
                return admit();
            return enter(state::pin, {"input_pin", answer_ticks, 3});
        case state::pin:
            return enter(state::no_input, {"no_input"});
        case state::pin_wrong:
            return caller().clear(cause_call_rejected);
        case state::room_number:
        case state::no_input:
            return caller().clear(cause_normal);
        case state::to_operator:
        case state::welcomed:
        case state::in_conference:
            return;
        }
    }

    bool replace_missing_prompt() override {
        reset_plays();
        if (state_ != state::welcome_room)
            return false;
        enter(state::welcome_any_room, {"welcome_room"});
        return true;
    }

    // Evaluates the digits dialled after the object's number.
    void evaluate() {
        const bool has_operator = config().operator_enabled && config().room_number_length;
        const std::string_view desk = config().operator_number.digits();
        if (has_operator && (complete_ || !desk.empty()) && digits_.starts_with(desk)) {
            change_to(state::to_operator);
            return caller().set_ivr(make_operator_ivr(caller()));
        }
        const bool too_few = !typed_room_number();
        if (!complete_ && (too_few || (has_operator && desk.starts_with(digits_))))
            return caller().wait(digit_ticks);
        if (!too_few)
            return read_room_number();
        if (!digits_.empty() || config().announcement_url.empty())
            return caller().clear(cause_invalid_number);
        welcome_to(state::welcome, "welcome");
    }

    void read_room_number() {
        const std::optional<uint32_t> number = typed_room_number();
        if (!number)
            return;
        switch (caller().join_room(*number)) {
        case room_result::entered:
            return welcome_to(state::welcome_room, "welcome_room", number);
        case room_result::unknown:
            return caller().clear(cause_unallocated_number);
        case room_result::full:
            return caller().clear(cause_user_busy);
        case room_result::in_use:
            return caller().clear(cause_normal);
        case room_result::no_resources:
            return caller().clear(cause_channel_unavailable);
        }
    }

    void read_pin() {
        const std::string pin = caller().room_pin();
        if (pin.empty())
            trace("no pin configured.");
        const std::optional<bool> correct = pin.empty() ? true : check_pin(pin);
        if (!correct.has_value())
            return;
        if (*correct)
            admit();
        else
            enter(state::pin_wrong, {"pin_wrong"});
    }

    state state_ = state::dialling;
};

std::unique_ptr<conference_ivr> make_dial_in_ivr(pbx_conference_user_call_if& caller) {
    return std::make_unique<pbx_conference_dial_in>(caller);
}

} // namespace tarv_os
