// An interface registers at two servers at once. It uses the primary while that is up, and calls
// that began at the secondary keep it there.
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

std::vector<sip_reg*> sip_signaling::registrations() const {
    if (!primary_)
        return {};
    return {primary_.get(), secondary_.get()};
}

sip_reg* sip_signaling::own_reg(const serial* candidate) const {
    for (sip_reg* reg : registrations())
        if (reg == candidate)
            return reg;
    return nullptr;
}

sip_reg* sip_signaling::current_reg() const {
    return active_ ? active_ : primary_.get();
}

bool sip_signaling::registered_at_same_make() const {
    const sip_reg* reg = current_reg();
    return reg && reg->registered() && reg->same_make;
}

// ---- Where they register

// The address is unspecified when there is no server for it.
std::pair<const sip_host*, sip_socket_addr> sip_signaling::server_for(const sip_reg& reg) const {
    const sip_host &proxy = proxy_hosts[0], &alternative = proxy_hosts[1];
    if (&reg == primary_.get())
        return {&proxy, proxy.get_addr(0)};
    if (proxy.addr_count() > 1)
        return {&proxy, proxy.get_addr(1)};
    return {&alternative, alternative.get_addr(0)};
}

void sip_signaling::initialize(sip_reg& reg) {
    const auto [host, addr] = server_for(reg);
    if (ip_addr_is_any(addr.addr))
        return;
    reg.initialize(*port(), {.server = addr,
                             .server_name = host->name,
                             .domain = config.domain,
                             .user = config.user,
                             .endpoint_id = config.endpoint_id,
                             .account = config.account,
                             .ttl = config.reg_ttl,
                             .user_agent = config.user_agent,
                             .behind_nat = stun_host.addr_count() &&
                                           provider.is_outside_local_net(addr.addr)});
}

bool sip_signaling::must_move(const sip_reg& reg) const {
    const bool primary = &reg == primary_.get();
    // Which address is the second one shows only when all answers are in.
    if (primary ? calls_hold_secondary() : lookups_[0].open_queries || lookups_[1].open_queries)
        return false;
    const sip_socket_addr addr = server_for(reg).second;
    return !ip_addr_is_any(addr.addr) && addr != reg.configured_server() && !provider.stopped();
}

bool sip_signaling::servers_have_moved() const {
    return std::ranges::any_of(registrations(), [&](sip_reg* reg) { return must_move(*reg); });
}

void sip_signaling::follow_servers() {
    for (sip_reg* reg : registrations()) {
        if (!must_move(*reg))
            continue;
        if (reg == active_)
            reg_up_ = false;
        initialize(*reg);
    }
}

bool sip_signaling::calls_hold_secondary() const {
    return busy_count && reg_up_ && active_ != primary_.get() &&
           !provider.settings.reg_redirect_support;
}

void sip_signaling::lock_registration() {
    if (provider.settings.reg_redirect_support)
        return;
    note("sip_signaling::lock_registration() busy=%u", busy_count != 0);
    if (!primary_ || stopped() || provider.stopped() || start_state_ != start_state::started)
        return;
    if (calls_hold_secondary())
        return primary_->cancel();
    if (busy_count || !primary_->idle())
        return;
    initialize(*primary_);
    if (secondary_->registered() && !primary_->idle())
        primary_->probe_first();
}

void sip_signaling::cancel_registrations() {
    for (sip_reg* reg : registrations())
        reg->cancel();
}

void sip_signaling::connection_lost(tsip_conn_ref connection) {
    if (!reg_up_)
        return;
    for (sip_reg* reg : registrations())
        reg->connection_lost(connection);
}

void sip_signaling::signaling_timeout(sip_method method) {
    note("sip_signaling::signaling_timeout(%s.%u) method=%s reg_up=%u", name(), level(),
         sip_method_name(method), reg_up_);
    if (method == sip_method::invite && reg_up_)
        send(*active_, ras_event_registration_down{
                           .reason = static_cast<uint16_t>(sip_down_reason::timeout)});
}

void sip_signaling::on_update_key(ras_event_update_key& e, serial*) {
    config_.account.password = sip_password::from_protected(e.key.view());
    auth = {};
    for (sip_reg* reg : registrations())
        reg->set_password(config.account.password);
}

// ---- What they report

void sip_signaling::on_registration_up(ras_event_registration_up& up, serial* sender) {
    sip_reg* reg = own_reg(sender);
    if (!reg || !reg->registered())
        return;
    if (reg_up_ && reg == active_) {
        take_addresses(*reg);
        if (std::exchange(diversion_, up.diversion) != up.diversion)
            send_bound(ras_event_registration_update{.info = diversion_});
    } else if (!reg_up_ || reg == primary_.get()) {
        activate(*reg);
    }
}

void sip_signaling::activate(sip_reg& reg) {
    active_ = &reg;
    reg_up_ = true;
    diversion_ = reg.last_up().diversion;
    log_registration("REGISTRATION-UP", reg.local);
    send_bound(reg.last_up());
    take_addresses(reg);
}

void sip_signaling::take_addresses(const sip_reg& reg) {
    server = reg.proxy;
    proxy_addr = reg.proxy.addr;
    local_addr_ = reg.local.addr;
    keep_nat_open(reg.nat_detected());
}

void sip_signaling::on_registration_down(ras_event_registration_down& down, serial* sender) {
    if (const sip_reg* reg = own_reg(sender)) {
        log_registration("REGISTRATION-DN", reg->local,
                         reg == primary_.get() ? "Primary registration failed"
                                               : "Secondary registration failed");
        if (reg == current_reg())
            pass_down(down);
        fail_over(*reg);
    } else if (sender == this && !reg_up_) { // its start has failed
        pass_down(down);
    }
    confirm_unregister();
}

void sip_signaling::pass_down(ras_event_registration_down& down) {
    reg_up_ = false;
    keep_nat_open(false);
    send_bound(std::move(down));
}

void sip_signaling::fail_over(const sip_reg& failed) {
    sip_reg& other = &failed == primary_.get() ? *secondary_ : *primary_;
    if (&failed == current_reg() && other.registered())
        activate(other);

    // The calls that kept the primary away have lost their server too, or its goodbye outlasted
    // them.
    const bool primary_wanted = reg_up_ ? !busy_count : &failed != primary_.get();
    if (primary_wanted && primary_->idle() && !stopped() && !provider.stopped())
        initialize(*primary_);
}

void sip_signaling::log_registration(const char* what, const sip_socket_addr& local,
                                     str::view reason) {
    provider.log_line({.category = "EP",
                       .event = what,
                       .domain = config.domain,
                       .addr = local,
                       .aliases = config.aliases,
                       .reason = reason});
}

packet sip_signaling::alarm_xml(str::view message) const {
    if (active_)
        return sip_alarm_xml(active_->aor, message);
    return sip_alarm_xml(config.domain.empty() ? lib_string("<%s@%a>", config.user, config.addr)
                                               : lib_string("<%s@%s>", config.user, config.domain),
                         message);
}

} // namespace tarv_os
