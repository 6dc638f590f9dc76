#include "common/pbx/pbx_timer.h"

#include "common/pbx/pbx_api.h"

namespace tarv_os {

pbx_timer::pbx_timer(pbx_api& pbx, std::function<void()> expired, creation created)
    : pbx_receiver(pbx), owner_(pbx.own_serial()), expired_(std::move(expired)) {
    if (created == creation::with_owner)
        timer_.emplace(owner_, context());
}

void pbx_timer::start(uint32_t ticks) {
    if (!timer_)
        timer_.emplace(owner_, context());
    timer_->start(ticks);
    pending_ = true;
}

void pbx_timer::stop() {
    if (timer_)
        timer_->stop();
    pending_ = false;
}

bool pbx_timer::running() {
    return timer_ && timer_->running();
}

void pbx_timer::stop_if_pending() {
    if (pending_)
        stop();
}

void pbx_timer::on_timeout() {
    pending_ = false;
    expired_();
}

} // namespace tarv_os
