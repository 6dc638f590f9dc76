#include "common/protocol/sip/interface/sip_failover.h"

#include "common/protocol/sip/interface/sip_hosts.h"
#include "common/protocol/sip/interface/sip_interface_lifecycle.h"
#include "common/protocol/sip/interface/sip_keepalive.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

sip_failover::sip_failover(sip_signaling& sig_app)
    : sig_app_(sig_app), provider_(sig_app.provider) {}

sip_failover::~sip_failover() = default;

void sip_failover::clear() {
    active_ = nullptr;
    primary_.reset();
    secondary_.reset();
}

std::vector<sip_reg*> sip_failover::all() const {
    if (!primary_)
        return {};
    return {primary_.get(), secondary_.get()};
}

sip_reg* sip_failover::own_reg(const serial* candidate) const {
    for (sip_reg* reg : all())
        if (reg == candidate)
            return reg;
    return nullptr;
}

sip_reg& sip_failover::other_than(const sip_reg& reg) const {
    return &reg == primary_.get() ? *secondary_ : *primary_;
}

bool sip_failover::idle() const {
    return std::ranges::all_of(all(), &sip_reg::idle);
}

std::string sip_failover::aor() const {
    return active_ ? active_->identity.aor.c_str() : "";
}

const text& sip_failover::domain() const {
    return active_ ? active_->identity.domain : sig_app_.config.domain;
}

bool sip_failover::at_same_vendor() const {
    const sip_reg* reg = current();
    return reg && reg->registered() && reg->last_up().own_peer;
}

// ---- Choice of servers

void sip_failover::start() {
    if (sig_app_.config.registers() && !primary_) {
        primary_ = std::make_unique<sip_reg>(sig_app_, "SIP_REG_1");
        secondary_ = std::make_unique<sip_reg>(sig_app_, "SIP_REG_2");
    }
    up_ = false;
    for (sip_reg* reg : all())
        initialize(*reg);
}

// The secondary registration uses the second address of the proxy. If there is none, it uses the
// alternative proxy.
sip_failover::place sip_failover::place_for(const sip_reg& reg) const {
    const auto& proxies = sig_app_.hosts.proxies();
    if (&reg == primary_.get())
        return {proxies[0], 0};
    return proxies[0].addr_count() > 1 ? place{proxies[0], 1} : place{proxies[1], 0};
}

std::vector<sip_socket_addr> sip_failover::servers_in_use() const {
    std::vector<sip_socket_addr> servers;
    for (const sip_reg* reg : all())
        if (reg->is_served())
            servers.push_back(reg->server.configured());
    return servers;
}

// True if the registration should stay at its server. DNS lists equal servers in changing order,
// and each move would cut off the calls that the old server knows. If DNS names only one server,
// the primary registration gets it.
bool sip_failover::keeps_server(const sip_reg& reg) const {
    const sip_socket_addr& server = reg.server.configured();
    if (&reg != primary_.get() && primary_->registered() && server == primary_->server.configured())
        return false;
    const auto& [host, index] = place_for(reg);
    const std::optional<uint16_t> priority = host.priority_of(server);
    return reg.is_served() && priority && priority == host.priority_of(host.get_addr(index));
}

// Returns an unspecified address if there is no server for this registration.
sip_socket_addr sip_failover::server_for(const sip_reg& reg) const {
    if (keeps_server(reg))
        return reg.server.configured();
    const sip_reg& other = other_than(reg);
    const auto& [host, index] = place_for(reg);
    const bool taken = keeps_server(other) && host.get_addr(index) == other.server.configured();
    return host.get_addr(taken ? 1 - index : index);
}

void sip_failover::initialize(sip_reg& reg) {
    const sip_socket_addr addr = server_for(reg);
    if (ip_addr_is_any(addr.addr))
        return;
    const sip_interface_config& config = sig_app_.config;
    reg.initialize(*sig_app_.port(), {.server = addr,
                                      .server_name = place_for(reg).host.name,
                                      .domain = config.domain,
                                      .user = config.user,
                                      .account = config.account,
                                      .ttl = config.reg_ttl,
                                      .behind_nat = !sig_app_.hosts.stun_server().name.empty() &&
                                                    provider_.is_outside_local_net(addr.addr)});
}

bool sip_failover::must_move(const sip_reg& reg) const {
    // Servers can be assigned only when all DNS answers have arrived.
    if (sig_app_.hosts.looking_up_registrars() ||
        (&reg == primary_.get() && calls_hold_secondary()))
        return false;
    const sip_socket_addr addr = server_for(reg);
    return !ip_addr_is_any(addr.addr) && addr != reg.server.configured() && !provider_.stopped();
}

bool sip_failover::servers_have_moved() const {
    return std::ranges::any_of(all(), [&](sip_reg* reg) { return must_move(*reg); });
}

void sip_failover::follow_servers() {
    for (sip_reg* reg : all()) {
        if (!must_move(*reg))
            continue;
        if (reg == active_)
            up_ = false;
        initialize(*reg);
    }
}

void sip_failover::cancel() {
    for (sip_reg* reg : all())
        reg->cancel();
}

// ---- Calls

// Calls at the primary server don't count: only a new registration there can show that they have
// ended during an outage.
bool sip_failover::has_calls_elsewhere() const {
    return sig_app_.calls.busy(primary_->server.addr().addr);
}

bool sip_failover::calls_hold_secondary() const {
    return up_ && active_ != primary_.get() && !provider_.settings.reg_redirect_support &&
           has_calls_elsewhere();
}

void sip_failover::calls_changed() {
    if (provider_.settings.reg_redirect_support)
        return;
    if (sig_app_.note) // the search costs time if there are many control calls
        sig_app_.note("sip_signaling::lock_registration() busy=%u", sig_app_.calls.busy());
    if (!primary_ || sig_app_.lifecycle.stopped() || provider_.stopped() ||
        sig_app_.lifecycle.state() != sip_interface_lifecycle::state_id::started)
        return;
    if (calls_hold_secondary())
        return primary_->cancel();
    if (!primary_->idle() || has_calls_elsewhere())
        return;
    initialize(*primary_);
    if (secondary_->registered() && !primary_->idle())
        primary_->probe_first();
}

void sip_failover::request_unanswered(sip_method method) {
    sig_app_.note("sip_signaling::signaling_timeout(%s.%u) method=%s reg_up=%u", sig_app_.name(),
                  sig_app_.level(), sip_method_name(method), up_);
    if (method != sip_method::invite || !up_)
        return;
    sig_app_.send(*active_, ras_event_registration_down{
                                .reason = static_cast<uint16_t>(sip_down_reason::timeout)});
    // If the server is down, calls would fail until the next REGISTER, which may be an hour away.
    if (active_ == primary_.get() && secondary_->registered())
        primary_->refresh_now();
}

void sip_failover::connection_lost(tsip_conn_ref connection) {
    if (!up_)
        return;
    for (sip_reg* reg : all())
        reg->connection_lost(connection);
}

// ---- Events of the registrations

void sip_failover::on_up(ras_event_registration_up& up, const serial* sender) {
    sip_reg* reg = own_reg(sender);
    if (!reg || !reg->registered())
        return;
    if (reg->take_silence()) {
        // Calls at a server that is still silent would end, because it wouldn't answer.
        const sip_reg& other = other_than(*reg);
        sig_app_.calls.verify_sessions(other.registered() ? ip_addr() : other.server.addr().addr);
    }
    if (up_ && reg == active_) {
        use_addresses(*reg);
        if (std::exchange(diversion_, up.diversion) != up.diversion)
            sig_app_.send_bound(ras_event_registration_update{.info = diversion_});
    } else if (!up_ || reg == primary_.get()) {
        activate(*reg);
    }
}

void sip_failover::activate(sip_reg& reg) {
    active_ = &reg;
    up_ = true;
    diversion_ = reg.last_up().diversion;
    log("REGISTRATION-UP", reg.identity.local);
    sig_app_.send_bound(reg.last_up());
    use_addresses(reg);
}

void sip_failover::use_addresses(const sip_reg& reg) {
    sig_app_.addresses.use_server(reg.server.addr());
    sig_app_.addresses.use_local(reg.identity.local.addr);
    sig_app_.nat_keepalive.enable(reg.nat_detected());
}

void sip_failover::report_again() {
    if (up_)
        sig_app_.send_bound(ras_event_registration_up{.addr = sig_app_.addresses.server().addr,
                                                      .alias = sig_app_.config.aliases,
                                                      .own_peer = active_->last_up().own_peer,
                                                      .v6 = active_->last_up().own_peer});
}

void sip_failover::on_down(ras_event_registration_down& down, const serial* sender) {
    if (const sip_reg* reg = own_reg(sender)) {
        log("REGISTRATION-DN", reg->identity.local,
            reg == primary_.get() ? "Primary registration failed"
                                  : "Secondary registration failed");
        if (reg == current())
            pass_down(down);
        fail_over(*reg);
    } else if (sender == &sig_app_ && !up_) { // the interface could not start
        pass_down(down);
    }
}

void sip_failover::pass_down(ras_event_registration_down& down) {
    up_ = false;
    sig_app_.nat_keepalive.enable(false);
    sig_app_.send_bound(std::move(down));
}

void sip_failover::fail_over(const sip_reg& failed) {
    sip_reg& other = other_than(failed);
    if (&failed == current() && other.registered())
        activate(other);

    // The primary registration may be idle because there were calls at the secondary. Register it
    // again if these calls have ended, or if the secondary has failed, too.
    const bool primary_wanted = up_ ? !has_calls_elsewhere() : &failed != primary_.get();
    if (primary_wanted && primary_->idle() && !sig_app_.lifecycle.stopped() && !provider_.stopped())
        initialize(*primary_);
}

void sip_failover::fail_start(const char* reason, const char* details) {
    log("REGISTRATION-DN", {sig_app_.addresses.known_local(), sig_app_.addresses.local_port()},
        reason);
    sig_app_.send(sig_app_, ras_event_registration_down{.info = alarm_xml(details)});
}

void sip_failover::log(const char* what, const sip_socket_addr& local, str::view reason) {
    provider_.log_line({.category = "EP",
                        .event = what,
                        .domain = sig_app_.config.domain,
                        .addr = local,
                        .aliases = sig_app_.config.aliases,
                        .reason = reason});
}

packet sip_failover::alarm_xml(str::view message) const {
    if (active_)
        return sip_alarm_xml(active_->identity.aor, message);
    const sip_interface_config& config = sig_app_.config;
    return sip_alarm_xml(config.domain.empty() ? lib_string("<%s@%a>", config.user, config.addr)
                                               : lib_string("<%s@%s>", config.user, config.domain),
                         message);
}

} // namespace tarv_os
