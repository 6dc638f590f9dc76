// A timer of the PBX's serial, with a handler of its own.
#pragma once

#include "common/os/timer.h"
#include "common/pbx/pbx_receiver.h"

#include <functional>
#include <optional>

namespace tarv_os {

// Scripts see each timer that is created. So this creates its own only at the first start, or by
// make(), for objects whose timers scripts name from the beginning.
class pbx_timer final : private pbx_receiver {
public:
    pbx_timer(pbx_api& pbx, std::function<void()> expired);

    void make();
    void start(uint32_t ticks); // restarts a running timer
    void stop();
    bool running() const { return running_; }

private:
    void on_timeout() override;

    serial& owner_;
    const std::function<void()> expired_;
    std::optional<p_timer> timer_;
    bool running_ = false;
};

} // namespace tarv_os
