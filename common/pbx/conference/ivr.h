// The common base of a conference's two voice dialogues: ask, play, wait for keys.
#pragma once

#include "common/os/retire.h"
#include "common/pbx/conference/participant_interface.h"

namespace tarv_os {

// Owned by its participant.
class conference_ivr : public retirable {
public:
    enum class input : uint8_t { played, missing, digits, timeout, last_digits, new_caller };

    void on_input(input kind, std::string_view digits = {});
    virtual void trace(const char* what) const = 0;
    virtual std::string dump() const = 0;

protected:
    static constexpr uint32_t answer_ticks = 8 * ticks_per_second;
    static constexpr uint32_t digit_ticks = 4 * ticks_per_second;

    struct question {
        const char* prompt = nullptr;
        uint32_t timeout = 0; // time to wait for keys after the prompt; 0: don't wait
        uint32_t plays = 1;   // how often the prompt is played without an answer
    };

    explicit conference_ivr(pbx_conference_user_call_if& caller) : caller_(caller) {}

    virtual void on_digits() = 0;
    virtual void next_step() = 0;
    virtual bool replace_missing_prompt() { return false; }
    virtual void on_play() {}

    void ask(const question& what, std::optional<uint32_t> room = {});
    void reset_plays() { played_ = 0; }
    void enter_conference();

    pbx_conference_user_call_if& caller() const { return caller_; }
    const pbx_conference_config& config() const { return caller_.config(); }
    std::optional<uint32_t> typed_room_number() const; // none while digits are missing
    std::optional<bool> check_pin(std::string_view pin);

    std::string digits_;    // keys not used yet
    bool complete_ = false; // the caller has ended the digits with "#"

private:
    bool play(std::optional<uint32_t> room = {});
    void after_prompt();

    pbx_conference_user_call_if& caller_;
    question asked_{.plays = 0};
    std::string last_prompt_; // URL of the last prompt
    uint32_t played_ = 0;
};

// Asks for a room's number and its PIN.
std::unique_ptr<conference_ivr> make_dial_in_ivr(pbx_conference_user_call_if& caller);
// Creates a new room.
std::unique_ptr<conference_ivr> make_operator_ivr(pbx_conference_user_call_if& caller);

} // namespace tarv_os
