#include "common/pbx/pbx_timer.h"

#include "common/pbx/pbx_api.h"

namespace tarv_os {

pbx_timer::pbx_timer(pbx_api& pbx, std::function<void()> expired)
    : pbx_receiver(pbx), owner_(pbx.own_serial()), expired_(std::move(expired)) {}

void pbx_timer::make() {
    if (!timer_)
        timer_.emplace(owner_, context());
}

void pbx_timer::start(uint32_t ticks) {
    make();
    timer_->start(ticks);
    running_ = true;
}

void pbx_timer::stop() {
    if (std::exchange(running_, false))
        timer_->stop();
}

void pbx_timer::on_timeout() {
    running_ = false;
    expired_();
}

} // namespace tarv_os
