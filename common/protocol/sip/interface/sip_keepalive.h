// Periodic messages that keep the path from an interface to its servers open.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

#include <vector>

namespace tarv_os {

// Sends OPTIONS to all proxies, at the interval in the module's options. The interval starts when
// all proxies have answered or timed out.
class sip_proxy_check {
public:
    sip_proxy_check(sip_signaling& sig_app, context_t timer);

    void start();
    void stop();
    void run(); // call this when the timer has expired
    void on_result(const sip_transaction& options, bool answered);

private:
    sip_signaling& sig_app_;
    const uint32_t interval_; // in seconds, from the options when the interface was created
    std::vector<serial_ptr<sip_transaction>> unanswered_;
    sys_timer timer_;
};

// Sends empty datagrams, so that a NAT keeps the port open.
class sip_nat_keepalive {
public:
    sip_nat_keepalive(sip_signaling& sig_app, context_t timer);

    void enable(bool needed);
    void send(); // call this when the timer has expired

private:
    void start_timer();

    sip_signaling& sig_app_;
    bool enabled_ = false;
    sys_timer timer_;
};

} // namespace tarv_os
