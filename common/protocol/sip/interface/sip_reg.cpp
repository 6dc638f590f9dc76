// States of a registration, and its REGISTER requests.
#include "common/protocol/sip/interface/sip_reg.h"

#include "common/lib/document/xml.h"
#include "common/lib/enum_words.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transport/tsip_connections.h"

#include <cstdlib>

namespace tarv_os {

packet sip_alarm_xml(str::view aor, str::view message, unsigned code) {
    xml_io xml;
    const xml_io::index root = xml.add_tag(xml_io::none, "sip");
    if (!aor.empty())
        xml.add_attrib(root, "aor", std::string(aor));
    if (code)
        xml.add_attrib_unsigned(root, "code", code);
    xml.add_content_escaped(root, message);
    return xml.encode();
}

sip_reg::sip_reg(sip_signaling& sig_app, const char* name)
    : serial(name, sig_app.level(), sig_app.trace, sig_app.owner()), note(sig_app.provider.note),
      provider(sig_app.provider), sig_app_(sig_app) {
    note("sip_reg::sip_reg(%s.%u) ...", name, level());
    bind(sig_app, 0);
}

sip_reg::~sip_reg() {
    note("sip_reg::~sip_reg(%s.%u) ...", name(), level());
    subscription_.forget();
    timer_.stop(); // scripts see it
}

void sip_reg::describe(const void* object, packet& into) {
    // The cast is safe, because reading a timer doesn't change the timer.
    sip_reg& reg = *const_cast<sip_reg*>(static_cast<const sip_reg*>(object));
    into.put_tail(lib_string("state=%i aor=%s time=%i/%i last_reason=%u", reg.state_,
                             reg.identity_.aor, reg.timer_.remaining(), reg.timer_.interval(),
                             reg.last_failure_));
}

// ---- States

constexpr enum_words<sip_reg::state_id> reg_state_names{
    "Idle",          "Initializing", "Registering", "Registered",
    "Unregistering", "Rejected",     "Redirected",  "Timeout"};

const char* sip_reg::state_name() const {
    return reg_state_names[state_];
}

void sip_reg::change_state(state_id next) {
    if (next != state_)
        trace("SIP-Reg(%s.%u) %s->%s", name(), level(), state_name(), reg_state_names[next]);
    state_ = next;
}

void sip_reg::report_down(sip_down_reason reason, str::view message, unsigned code) {
    send_bound(ras_event_registration_down{
        .reason = static_cast<uint16_t>(reason),
        .info = message.empty() ? packet() : sip_alarm_xml(identity_.aor, message, code)});
}

void sip_reg::initialize(sip_transport& on, sip_reg_config config) {
    if (sip_tac* pending = pending_.take()) {
        pending->cancel();
        pending->destroy();
        change_state(state_id::idle);
    }
    transport = &on;
    config_ = std::move(config);
    if (config_.domain.empty())
        config_.domain = config_.server.addr == sip_multicast_addr
                             ? std::string(sip_multicast_host)
                             : lib_string("%#a", config_.server.addr);
    if (config_.server_name.empty())
        config_.server_name = config_.domain;
    if (config_.account.user.empty())
        config_.account.user = config_.user;

    login.set_account(std::move(config_.account));
    identity_.domain = config_.domain;
    identity_.aor = sip_address(identity_.domain, config_.user).to_short_uri();
    server_.configure(config_.server, config_.server_name);
    turn_to_next_server();
    begin();
}

void sip_reg::begin() {
    note("sip_reg::initialize(%s.%u) proxy=%#a:%u(%s) domain=%s key_len=%u reg_ttl_req=%u "
         "delay=%usec ...",
         name(), level(), server_.addr().addr, server_.addr().port, server_.name(),
         identity_.domain, login.account().password.protected_bytes().size(), config_.ttl, 0);
    change_state(state_id::initializing);
    identity_.local = {};
    probing_ = false;
    timeouts_ = tries_without_address_ = 0;
    timer_.start(1);
}

void sip_reg::cancel() {
    note("sip_reg::cancel(%s.%u) state=%u ...", name(), level(), state_);
    probing_ = false; // a running probe now counts as an unregistration, which ends in Idle
    if (state_ == state_id::unregistering)
        return;
    timer_.stop();
    if (sip_tac* pending = pending_.take())
        pending->cancel();
    server_.forget_redirections();
    if (idle())
        return;

    const bool was_registered = registered();
    change_state(was_registered ? state_id::unregistering : state_id::idle);
    subscription_.end();
    if (was_registered)
        send_register(0);
    else
        report_down(sip_down_reason::unregistered);
}

void sip_reg::probe_first() {
    change_state(state_id::timeout);
    close_connection();
}

// A server that is known only from a redirection isn't tried again.
void sip_reg::fail(state_id next) {
    change_state(next);
    was_silent_ |= next == state_id::timeout;
    close_connection();
    if (server_.is_redirected())
        turn_to_next_server();
}

void sip_reg::refresh_now() {
    if (registered())
        timer_.start(1);
}

void sip_reg::serial_event(serial*, event& e) {
    note("sip_reg::serial_event(%s.%u) event.type=0x%X ...", name(), level(), e.number());
}

// ---- Connection to the server

sip_destination sip_reg::destination() const {
    return {.connection = connection_,
            .addr = server_.addr().addr,
            .port = server_.addr().port,
            .name = server_.name()};
}

void sip_reg::turn_to_next_server() {
    if (!server_.use_next(provider.default_port()))
        return;
    close_connection();
    connection_ = {};
    login.forget();
    subscription_.forget();
}

// True if we keep the connection open: the server could not open a new one to us, or that would
// take too long.
bool sip_reg::keeps_connection() const {
    return nat_detected_ || provider.is_tls();
}

void sip_reg::close_connection() {
    if (keeps_connection() && connection_)
        transport->connections().close(std::exchange(connection_, {}));
}

void sip_reg::connection_lost(tsip_conn_ref lost) {
    constexpr uint32_t reconnect_seconds = 2;
    if (lost == connection_ && !idle() && state_ != state_id::unregistering)
        start_timer(reconnect_seconds);
}

// ---- REGISTER

void sip_reg::serial_timeout(context_t timer) {
    if (timer != timer_id)
        return subscription_.on_timer();
    note("sip_reg::serial_timeout(%s.%u) state=%u ...", name(), level(), state_);
    const bool removes = state_ == state_id::unregistering || state_ == state_id::timeout;
    send_register(removes ? 0 : config_.ttl);
}

sip_socket_addr sip_reg::find_local_address() {
    if (config_.behind_nat && transport->nat.mapped().port)
        return transport->nat.mapped();
    const uint16_t ip6_port =
        ip_addr_is_v4_mapped(server_.addr().addr) ? 0 : transport->local_ip6().port;
    return {provider.get_local_addr(server_.addr().addr).addr,
            ip6_port ? ip6_port : transport->local_port()};
}

void sip_reg::on_no_local_address() {
    constexpr unsigned most_tries = 11;
    constexpr uint32_t retry_seconds = 2;
    debug::printf("sip_reg::send_register(%s.%u) No local address for registration of %s", name(),
                  level(), identity_.aor);
    const bool gives_up = ++tries_without_address_ == most_tries;
    if (gives_up && state_ == state_id::unregistering) {
        change_state(state_id::idle);
        return report_down(sip_down_reason::unspecified);
    }
    start_timer(retry_seconds);
    if (!gives_up)
        return;
    tries_without_address_ = 0;
    subscription_.forget();
    if (provider.settings.fixed_contact_addr && connection_)
        transport->connections().close(std::exchange(connection_, {}));
    fail(state_id::timeout);
    report_down(sip_down_reason::timeout, "No local address for registration");
}

std::string sip_reg::get_user_agent() {
    return sig_app_.user_agent().c_str();
}

std::string sip_reg::new_from() const {
    return sip_own_from(identity_.aor, sig_app_.config.endpoint_id);
}

void sip_reg::send_register(uint32_t expires) {
    // Limits the load, as there may be thousands of interfaces.
    constexpr unsigned most_live_registers = 50;
    constexpr uint32_t shortest_wait = 2, longest_wait = 10, probe_seconds = 2;
    note("sip_reg::send_register(%s.%u) Send REGISTER to %#a:%u(%s) ...", name(), level(),
         server_.addr().addr, server_.addr().port, server_.name());
    if (sip_tac::live_registers() >= most_live_registers && !registered())
        return start_timer(shortest_wait +
                           static_cast<uint32_t>(std::rand()) % (longest_wait - shortest_wait + 1));

    identity_.local = find_local_address();
    if (ip_addr_is_any(identity_.local.addr))
        return on_no_local_address();
    tries_without_address_ = 0;
    note("sip_reg::send_register(%s.%u) Local addr/port is %#a:%u", name(), level(),
         identity_.local.addr, identity_.local.port);

    probing_ = state_ == state_id::timeout;
    change_state(expires ? state_id::registering : state_id::unregistering);
    if (identity_.contact.empty() || (expires && !provider.settings.fixed_contact_addr))
        identity_.contact = lib_string("sip:%s%s%#a:%u;transport=%s", sip_escape_user(config_.user),
                                       config_.user.empty() ? "" : "@", identity_.local.addr,
                                       identity_.local.port, provider.transport_name());
    if (!call_id_)
        call_id_ = sip_make_call_id(identity_.local.addr);
    const sip_dialog dialog{.request_uri = server_uri(),
                            .from = new_from(),
                            .to = lib_string("<%s>", identity_.aor),
                            .contact = identity_.contact,
                            .call_id = call_id_};

    if (pending_)
        pending_->cancel();
    pending_ = &sip_tac::create(*this, next_cseq(), destination());
    if (probing_)
        pending_->set_timeout(probe_seconds);
    if (sip_auth_data& known = login.answer(); known && known.scheme == sip_auth_scheme::digest)
        pending_->set_auth_data(known, sip_method::register_);
    pending_->xmit_register_request(dialog, {.expires = expires});
}

} // namespace tarv_os
