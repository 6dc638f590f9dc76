// The open request of an endpoint to its gatekeeper.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/h323/provider/h323_options.h"
#include "common/protocol/h323/ras/ras_link.h"

namespace tarv_os {

class ras_request {
public:
    ras_request(ras_link& link, p_timer& timer, const ras_timing& timing)
        : link_(link), timer_(timer), timing_(timing) {}

    // Delays the next request by this number of request periods. Also changes the delay of a
    // request that hasn't been sent yet.
    void delay(uint16_t periods) { delay_ = periods; }
    void send(const ras_body& body);
    // Sends the request again after a timeout. With `spread`, the next interval is extended by a
    // random time. Returns false when the limit of retransmissions is reached.
    bool repeat(bool spread);
    void drop() { message_ = {}; }
    void answered(); // also stops the timer

    bool is_open() const { return static_cast<bool>(message_); }
    uint16_t number() const { return number_; } // still valid after drop()

    // The timer of the request also measures the pauses between requests.
    void start_timer(uint32_t ticks);
    void stop_timer();
    void timer_expired() { timer_runs_ = false; }
    // Remembers whether the timer runs, because scripts would see a query to the timer.
    bool timer_runs() const { return timer_runs_; }

private:
    ras_link& link_;
    p_timer& timer_;
    bool timer_runs_ = false;
    const ras_timing& timing_;
    packet message_; // empty if no answer is awaited
    uint16_t number_ = 0;
    uint32_t retries_ = 0;
    uint16_t delay_ = 0; // request periods until the message is sent
};

} // namespace tarv_os
