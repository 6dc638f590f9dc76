// Timers that count ticks of 20 ms.
#pragma once

#include "common/os/event.h"

#include <memory>

namespace tarv_os {

class script_timer;

// When the timer expires, it calls its owner's serial_timeout or serial_timeoutx, depending on its
// kind, with the context. Scripts see each operation: never stop or start a timer without need.
class p_timer {
public:
    enum class calls : uint8_t { timeout, timeoutx };

    // Starts immediately if the timeout isn't 0.
    explicit p_timer(serial& owner, context_t context = 0, uint32_t timeout = 0,
                     calls kind = calls::timeout);
    p_timer(const p_timer&) = delete;
    p_timer& operator=(const p_timer&) = delete;
    ~p_timer();

    void init(serial& owner, context_t context);
    void initx(serial& owner, context_t context);

    void start(uint32_t ticks); // restarts a running timer
    void start_ctx(uint32_t ticks, context_t context);
    uint32_t stop(); // returns the ticks since its start
    bool running();

private:
    std::unique_ptr<script_timer> timer_; // state of the timer in the simulated system
};

// A timer that also keeps its interval and the uptime at which it expires, both in seconds.
class sys_timer {
public:
    explicit sys_timer(serial& owner, context_t context = 0) : timer_(owner, context) {}

    void start(uint32_t ticks);
    void stop() { timer_.stop(); }
    bool running() { return timer_.running(); }
    uint32_t remaining(); // 0 if it isn't running
    uint32_t interval() const { return interval_; }
    uint32_t expiry() const { return expiry_; }

private:
    p_timer timer_;
    uint32_t interval_ = 0;
    uint32_t expiry_ = 0;
};

} // namespace tarv_os
