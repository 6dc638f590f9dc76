#include "common/protocol/sip/interface/sip_interface_lifecycle.h"

#include "common/protocol/sip/interface/sip_failover.h"
#include "common/protocol/sip/interface/sip_hosts.h"
#include "common/protocol/sip/interface/sip_keepalive.h"
#include "common/protocol/sip/interface/sip_server_subscriptions.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static constexpr uint32_t start_poll_ticks = 1 * ticks_per_second;

sip_interface_lifecycle::sip_interface_lifecycle(sip_signaling& sig_app, context_t timer)
    : sig_app_(sig_app), timer_(sig_app, timer) {}

void sip_interface_lifecycle::start_soon() {
    timer_.start(1);
}

void sip_interface_lifecycle::on_start(const serial* sender) {
    if (stopped() && sender == &sig_app_) // this event was sent before the interface was stopped
        return;
    stop_ = stop_kind::none;
    stop_postponed_ = false;
    start();
}

void sip_interface_lifecycle::start() {
    const auto& proxies = sig_app_.hosts.proxies();
    sig_app_.note(
        "sip_signaling::start(%s.%u) init_state=%u voip_type=%u dns_failed=%u/%u/%u/%u/%u ...",
        sig_app_.name(), sig_app_.level(), state_, sig_app_.config.voip_type,
        proxies[0].lookup_failed, proxies[1].lookup_failed, proxies[2].lookup_failed,
        proxies[3].lookup_failed, sig_app_.hosts.stun_server().lookup_failed);
    if (state_ == state_id::started)
        sig_app_.registrations.follow_servers();
    else if (await_transport() && await_addresses() && await_mapping())
        complete_start();
}

void sip_interface_lifecycle::get_transport() {
    const sip_interface_config& config = sig_app_.config;
    sip_port& port = sig_app_.provider.get_port({.port = config.listen_port,
                                                 .protocol = sig_app_.provider.protocol(),
                                                 .mutual_tls = config.federation,
                                                 .tls_name = config.local_domain});
    sig_app_.requests.transport = &port;
    port.interfaces.put_tail(sig_app_);
}

// ---- Steps. Each returns whether the next one can follow.

bool sip_interface_lifecycle::await_transport() {
    if (!sig_app_.port())
        get_transport();
    if (sig_app_.port()->bound())
        return true;
    sig_app_.note("sip_signaling::start(%s.%u) Wait for transport to get ready ...",
                  sig_app_.name(), sig_app_.level());
    state_ = state_id::binding;
    timer_.start(start_poll_ticks);
    return false;
}

// Failed lookups are repeated only by the timer of `hosts`, because a resolver may fail at once
// every time.
bool sip_interface_lifecycle::await_addresses() {
    if (state_ < state_id::resolving) {
        state_ = state_id::resolving;
        sig_app_.hosts.look_up();
    }
    if (sig_app_.hosts.looking_up())
        return false;
    const auto& proxies = sig_app_.hosts.proxies();
    return !sig_app_.config.registers() || proxies[0].addr_count() || proxies[1].addr_count();
}

void sip_interface_lifecycle::ask_stun_server() {
    const sip_host& server = sig_app_.hosts.stun_server();
    sig_app_.port()->nat.set_stun_servers(server.get_addr(0), server.get_addr(1));
    sig_app_.provider.nat().start(server.get_addr(0), server.get_addr(1));
}

// The mapped port is only needed for a Contact over UDP.
bool sip_interface_lifecycle::await_mapping() {
    constexpr unsigned patience = 7; // number of checks; long enough to try both servers
    if (!sig_app_.hosts.stun_server().addr_count())
        return true;
    if (state_ < state_id::mapping) {
        state_ = state_id::mapping;
        mapping_polls_ = 0;
        ask_stun_server();
    }
    const sip_port& port = *sig_app_.port();
    if (!sig_app_.config.registers() || port.reliable() || port.nat.mapped().port)
        return true;

    if (mapping_polls_ < patience) {
        mapping_polls_ = port.nat.failed() ? patience : mapping_polls_ + 1;
        if (mapping_polls_ == patience)
            sig_app_.registrations.fail_start("STUN mapping failed", "Port mapping by STUN failed");
    }
    timer_.start(start_poll_ticks);
    return false;
}

void sip_interface_lifecycle::complete_start() {
    state_ = state_id::started;
    sig_app_.registrations.start();
    use_proxy_address();
    sig_app_.proxy_check.start();
}

// ---- Servers

void sip_interface_lifecycle::proxies_configured() {
    if (state_ < state_id::resolving)
        return;
    sig_app_.hosts.look_up();
    use_addresses();
}

void sip_interface_lifecycle::stun_server_configured() {
    if (state_ < state_id::resolving)
        return;
    sig_app_.hosts.look_up();
    if (sig_app_.hosts.stun_server().addr_count())
        stun_server_found();
}

void sip_interface_lifecycle::stun_server_found() {
    if (state_ > state_id::resolving)
        ask_stun_server();
}

void sip_interface_lifecycle::lookup_failed() {
    if (sig_app_.config.registers() && !sig_app_.registrations.up())
        sig_app_.registrations.fail_start("DNS lookup failed", "DNS lookup failed");
}

void sip_interface_lifecycle::use_addresses() {
    if (stopped())
        return;
    use_proxy_address();
    if (state_ != state_id::started || sig_app_.registrations.servers_have_moved())
        sig_app_.send(sig_app_, ras_event_start{});
}

// Sends requests to the proxy. An interface that registers gets the server's address from its
// registrations instead.
void sip_interface_lifecycle::use_proxy_address() {
    const sip_host& proxy = sig_app_.hosts.proxies()[0];
    if (!sig_app_.config.registers() && proxy.addr_count())
        sig_app_.addresses.use_server(proxy.get_addr());
}

// ---- Stopping

// True if resume_stop() has sent this event, but the interface was started again meanwhile.
bool sip_interface_lifecycle::is_outdated_stop(const serial* sender) const {
    return sender == &sig_app_ && !stop_postponed_;
}

void sip_interface_lifecycle::on_stop(const serial* sender) {
    // If the stop began with RAS_UNREGISTER, that must still be confirmed.
    if (!is_outdated_stop(sender))
        stop(stop_ == stop_kind::unregister ? stop_ : stop_kind::stop);
}

void sip_interface_lifecycle::on_unregister(const serial* sender) {
    if (!is_outdated_stop(sender))
        stop(stop_kind::unregister);
}

// Subscriptions must end before the registration, because the server accepts no SUBSCRIBE from an
// unregistered user.
void sip_interface_lifecycle::stop(stop_kind kind) {
    stop_ = kind;
    sig_app_.subscriptions.end_all();
    stop_postponed_ = !sig_app_.subscriptions.ending().empty();
    if (stop_postponed_)
        return debug::printf("DEBUG postpone un-register until un-subscribe is done (%u)",
                             sig_app_.subscriptions.ending().count());

    sig_app_.note("sip_signaling::stop(%s.%u) ...", sig_app_.name(), sig_app_.level());
    const bool started = state_ == state_id::started;
    if (!started)
        timer_.stop();
    sig_app_.hosts.stop();
    if (started)
        sig_app_.proxy_check.stop();
    state_ = state_id::idle;
    const bool will_report = !sig_app_.registrations.idle();
    sig_app_.registrations.cancel();
    if (!will_report)
        confirm_unregister();
}

void sip_interface_lifecycle::resume_stop() {
    if (!stop_postponed_ || !sig_app_.subscriptions.ending().empty())
        return;
    if (stop_ == stop_kind::unregister)
        sig_app_.send(sig_app_, ras_event_unregister{});
    else
        sig_app_.send(sig_app_, ras_event_stop{});
}

// The call layer deletes the interface when it gets the confirm. So RAS_REGISTRATION_DOWN must have
// been sent before.
void sip_interface_lifecycle::confirm_unregister() {
    if (stop_ != stop_kind::unregister || stop_postponed_ || sig_app_.registrations.up() ||
        !sig_app_.registrations.idle())
        return;
    stop_ = stop_kind::confirmed;
    sig_app_.send_bound(ras_event_unregister_confirm{});
}

} // namespace tarv_os
