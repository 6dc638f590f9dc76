// The request that an endpoint's gatekeeper has yet to answer.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/h323/provider/h323_options.h"
#include "common/protocol/h323/ras/ras_link.h"

namespace tarv_os {

class ras_request {
public:
    ras_request(ras_link& link, p_timer& timer, const ras_timing& timing)
        : link_(link), timer_(timer), timing_(timing) {}

    // The next one, or that which has not gone out.
    void delay(uint16_t periods) { delay_ = periods; }
    void send(const ras_body& body);
    // When the timer has expired; with a spread after a time of chance. False when it has been
    // repeated often enough.
    bool repeat(bool spread);
    void drop() { message_ = {}; }
    void answered(); // its timer stops too

    bool is_open() const { return static_cast<bool>(message_); }
    uint16_t number() const { return number_; } // also when it has been dropped

    // Its timer also measures the pauses between requests.
    void start_timer(uint32_t ticks);
    void stop_timer();
    void timer_expired() { timer_runs_ = false; }
    bool timer_runs() const { return timer_runs_; } // without a question to the timer

private:
    ras_link& link_;
    p_timer& timer_;
    bool timer_runs_ = false;
    const ras_timing& timing_;
    packet message_; // none when no answer is awaited
    uint16_t number_ = 0;
    uint32_t retries_ = 0;
    uint16_t delay_ = 0; // periods before it goes out
};

} // namespace tarv_os
