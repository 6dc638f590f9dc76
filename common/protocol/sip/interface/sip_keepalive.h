// Periodic messages that keep the path from an interface to its servers open.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_hosts;

// Checks all proxies by OPTIONS, at the interval configured for the provider. The next round begins
// once all have answered or timed out.
class sip_proxy_check {
public:
    sip_proxy_check(sip_signaling& sig_app, sip_hosts& hosts, context_t timer);

    void start();
    void stop();
    void run(); // the timer has expired
    void on_result(const sip_transaction& options, bool answered);

private:
    sip_signaling& sig_app_;
    sip_hosts& hosts_;
    std::vector<serial_ptr<sip_transaction>> unanswered_;
    sys_timer timer_;
};

// Keeps open the port that a NAT has assigned to the interface.
class sip_nat_keepalive {
public:
    sip_nat_keepalive(sip_signaling& sig_app, context_t timer);

    void enable(bool needed);
    void send(); // the timer has expired

private:
    void start_timer();

    sip_signaling& sig_app_;
    bool enabled_ = false;
    sys_timer timer_;
};

} // namespace tarv_os
