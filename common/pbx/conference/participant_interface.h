// The interface of a participant to the dialogues that lead the caller into a room.
#pragma once

#include "common/pbx/conference/conference_config.h"

namespace tarv_os {

class conference_ivr;

enum class room_result : uint8_t { entered, unknown, full, in_use, no_resources };

class pbx_conference_user_call_if {
public:
    virtual const pbx_conference_config& config() const = 0;
    virtual void play(const std::string& url) = 0;
    virtual void wait(uint32_t ticks) = 0; // starts the timer for input; 0 stops it

    virtual bool is_room_number_free(uint32_t number) const = 0;
    virtual room_result create_room(uint32_t number, uint16_t channels, const std::string& pin) = 0;
    virtual room_result join_room(uint32_t number) = 0;
    virtual std::string room_pin() const = 0; // PIN of the caller's room; empty if none

    virtual void answer() = 0;
    virtual void enter_conference() = 0;
    virtual void clear(uint8_t cause) = 0;
    // Starts the dialogue. The former one stays valid until the running handler returns.
    virtual void set_ivr(std::unique_ptr<conference_ivr> next) = 0;

protected:
    ~pbx_conference_user_call_if() = default;
};

} // namespace tarv_os
