#include "common/protocol/sip/interface/sip_keepalive.h"

#include "common/protocol/sip/interface/sip_hosts.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/transaction/sip_tac.h"

namespace tarv_os {

// ---- OPTIONS

sip_proxy_check::sip_proxy_check(sip_signaling& sig_app, context_t timer)
    : sig_app_(sig_app),
      interval_(std::min(sig_app.provider.settings.options_interval, sip_max_interval)),
      timer_(sig_app, timer) {}

void sip_proxy_check::start() {
    if (interval_ && sig_app_.config.voip_type != sip_voip_type::registrar)
        timer_.start(interval_ * ticks_per_second);
}

void sip_proxy_check::stop() {
    if (interval_)
        timer_.stop();
    unanswered_.clear();
}

void sip_proxy_check::run() {
    for (const sip_host& proxy : sig_app_.hosts.proxies()) {
        for (const sip_socket_addr& to : proxy.addrs()) {
            sig_app_.addresses.find_local(to.addr); // stores our address for the request
            unanswered_.push_back(&sig_app_.requests.send_options(
                {.addr = to.addr, .port = to.port, .name = proxy.name}, {}));
        }
    }
    if (unanswered_.empty())
        start();
}

void sip_proxy_check::on_result(const sip_transaction& options, bool answered) {
    if (!std::erase(unanswered_, &options))
        return;
    sig_app_.hosts.set_failed({options.remote_addr(), options.remote_port()}, !answered);
    if (unanswered_.empty())
        start();
}

// ---- NAT

sip_nat_keepalive::sip_nat_keepalive(sip_signaling& sig_app, context_t timer)
    : sig_app_(sig_app), timer_(sig_app, timer) {}

void sip_nat_keepalive::enable(bool needed) {
    needed = needed && sig_app_.provider.settings.nat_keepalive_interval;
    if (std::exchange(enabled_, needed) == needed)
        return;
    if (needed)
        start_timer();
    else
        timer_.stop();
}

void sip_nat_keepalive::send() {
    const sip_socket_addr& server = sig_app_.addresses.server();
    sig_app_.port()->send_keepalive(server.addr, server.port);
    start_timer();
}

void sip_nat_keepalive::start_timer() {
    const uint32_t interval =
        std::min(sig_app_.provider.settings.nat_keepalive_interval, sip_max_interval);
    enabled_ = interval != 0;
    if (enabled_)
        timer_.start(interval * ticks_per_second);
}

} // namespace tarv_os
