#include "common/protocol/h323/ras/ras_request.h"

#include <cstdlib>

namespace tarv_os {

void ras_request::send(const ras_body& body) {
    number_ = link_.next_number();
    message_ = link_.encode(number_, body);
    retries_ = delay_ + timing_.retry_count;
    if (!delay_)
        link_.send(message_);
}

bool ras_request::repeat(bool spread) {
    if (!retries_)
        return false;
    --retries_;
    if (delay_)
        --delay_;
    else
        link_.send(message_);
    start_timer(timing_.request_timeout + (spread ? std::rand() % 150 : 0));
    return true;
}

void ras_request::answered() {
    drop();
    stop_timer();
}

void ras_request::start_timer(uint32_t ticks) {
    timer_runs_ = true;
    timer_.start(ticks);
}

void ras_request::stop_timer() {
    timer_runs_ = false;
    timer_.stop();
}

} // namespace tarv_os
