// The state of a relayed call, and the dates for its call records.
#pragma once

#include "common/os/kernel.h"

namespace tarv_os {

enum class relay_call_state : uint8_t {
    idle,
    dialing,
    proceeding,
    alerting,
    connected,
    clearing,
    transfer // the user has left the call, to transfer it to a held call
};

struct call_dates { // a date is 0 until its event happens
    int64_t alerted = 0, connected = 0, disconnected = 0;
};

class call_progress {
public:
    relay_call_state state() const { return state_; }
    bool is(relay_call_state state) const { return state_ == state; }
    const char* state_name() const;
    uint32_t begun() const { return begun_; } // in seconds of uptime
    const call_dates& dates() const { return dates_; }

    void dial(); // also before each retry
    void proceed() { state_ = relay_call_state::proceeding; }
    void alert();
    void connect();
    void await_answer() { dates_.connected = 0; }
    void clear();
    // Sets the state without a date, after a leg was moved here from another call.
    void set_state(relay_call_state reached) { state_ = reached; }
    // For a transfer: the user may have left the call, but the other party stays.
    void go_on_without_user();

    // Moves the dates along with the clock, which the relay has set. Otherwise the call would be
    // recorded with a wrong length.
    void clock_moved(int64_t seconds);

    // When a party is replaced, one call record ends and the next begins.
    void end_record() { dates_.disconnected = date_at_end(); }
    void begin_record();
    // The call gets a party of another call, which has ended.
    void go_on_after(const call_progress& ended);

private:
    int64_t date_at_end();

    relay_call_state state_ = relay_call_state::idle;
    const uint32_t begun_ = kernel::get_uptime();
    call_dates dates_;
};

} // namespace tarv_os
