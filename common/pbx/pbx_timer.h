// A timer of the PBX's serial, with a handler of its own.
#pragma once

#include "common/os/timer.h"
#include "common/pbx/pbx_receiver.h"

#include <functional>
#include <optional>

namespace tarv_os {

class pbx_timer final : private pbx_receiver {
public:
    // Scripts see when a timer is created, and expect none in a plain call. So timers that most
    // calls don't need are created at their first start.
    enum class creation : bool { with_owner, at_first_start };

    pbx_timer(pbx_api& pbx, std::function<void()> expired, creation created = creation::with_owner);

    // Scripts that name the timer compare each call of start(), stop() and running().
    void start(uint32_t ticks); // restarts a running timer
    void stop();
    bool running();

    // Scripts never see is_pending(), and see stop_if_pending() only if the timer is running.
    bool is_pending() const { return pending_; }
    void stop_if_pending();

    // Call this when the owner has ended: the handler is then never called.
    using pbx_receiver::stop_receiving;

private:
    void on_timeout() override;

    serial& owner_;
    const std::function<void()> expired_;
    std::optional<p_timer> timer_;
    bool pending_ = false;
};

} // namespace tarv_os
