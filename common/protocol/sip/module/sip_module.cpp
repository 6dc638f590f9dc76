#include "common/protocol/sip/module/sip_module.h"

#include "common/os/hidden_password.h"
#include "common/protocol/inet/dns_idna.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_registrar.h"
#include "common/protocol/sip/module/sip_commands.h"
#include "common/protocol/sip/provider/sip_cause_map.h"
#include "common/protocol/sip/transaction/sip_password.h"

namespace tarv_os {

static module_of<sip> sip_kind("sip");

// Scripts can count the objects of this memory class, but there are none.
[[maybe_unused]] static const mem_client& sip_context_class = mem_init("sip_context", 0);

// ---- Life

sip::sip(arguments start_line) : sip(start_line[0], sip_start_line(start_line)) {}

static sip_protocol protocol_of(const sip_start_line& line, const socket_provider* ip4,
                                const socket_provider* ip6) {
    const socket_provider* const first = ip4 ? ip4 : ip6;
    const text& name = ip4 ? line.ip4_provider : line.ip6_provider;
    if (first && (first->is_tls() || name.view().starts_with("TLS")))
        return sip_protocol::tls;
    return line.tcp ? sip_protocol::tcp : sip_protocol::udp;
}

sip::sip(const char* name, sip_start_line line)
    : sip_provider(name), commands_(std::make_unique<sip_commands>(*this)) {
    find_providers(line);
    begin(protocol_of(line, ip4_provider, ip6_provider));
    update(std::move(line));
}

// Interfaces and registrars must be deleted first, because their calls and endpoints use the ports.
sip::~sip() {
    while (!children_.empty()) {
        serial_event_close oldest{children_.front().get()};
        on_close(oldest, this);
    }
    ports_.clear();
    retired_ports_.clear();
}

void sip::find_providers(const sip_start_line& line) {
    const auto reported = [](auto* found, const char* kind) {
        if (!found)
            debug::printf("SIP: %s provider not found!", kind);
        return found;
    };
    const auto sockets = [](const text& name) {
        return modman::find_interface<socket_provider>(name.or_null());
    };
    ip4_provider = reported(sockets(line.ip4_provider), "IP4");
    ip6_provider = reported(sockets(line.ip6_provider), "IP6");
    log_provider = reported(modman::find_serial(line.log_provider.or_null()), "Log");
    dns().use(reported(modman::find_serial(line.dns_provider.or_null()), "DNS"));
}

// Only settings can be changed. Providers and protocol remain those of the first start line.
bool sip::configure(arguments start_line) {
    update(sip_start_line(start_line));
    return true;
}

// All instances share the maps. So a start line without a map only clears it if the same instance
// has set it.
static void update_cause_map(sip_cause_map& map, const text& before, const text& now) {
    if (before || now)
        map = sip_cause_map::from_hex(now);
}

void sip::update(sip_start_line line) {
    update_cause_map(sip_q931_map, start_line_.q931_maps, line.q931_maps);
    update_cause_map(sip_code_map, start_line_.sip_maps, line.sip_maps);
    settings_ = line.settings;
    traces = line.traces;
    overload_limit = line.overload_limit;
    start_line_ = std::move(line);
    note = traces.debug;
    trace = traces.event;
    nat().set_trace(trace);

    const auto yes_no = [](bool on) { return on ? "yes" : "no"; };
    note("module_sip::update(%s) msg-trace=%s evt-trace=%s dbg-trace=%s limit=%uk",
         transport_name(), yes_no(traces.message), yes_no(traces.event), yes_no(traces.debug),
         overload_limit / 1024);
    note("sip::update(0x%X) ...", mem_stamp(this));
    for (sip_port& port : ports_)
        port.update();
}

// ---- Events

void sip::serial_event(serial* sender, event& e) {
    if (!dispatch<&sip::on_close, &sip::on_delete, &sip::on_dns_result, &sip::on_nat_type,
                  &sip::on_command, &sip::on_config_result, &sip::on_stop>(*this, e, sender))
        answer(*sender, e);
}

void sip::on_command(module_event_cmd& e, serial* sender) {
    commands_->on_command(e, sender);
}

void sip::on_config_result(module_event_config_result&, serial*) {
    commands_->on_config_result();
}

void sip::on_close(serial_event_close& e, serial*) {
    if (const auto place = child_places_.extract(e.closing)) {
        const std::unique_ptr<serial> child = std::move(*place.mapped());
        children_.erase(place.mapped());
        if (dynamic_cast<sip_signaling*>(child.get()))
            note("sip::serial_event(SERIAL_CLOSE) Deleting sip_signaling: 0x%X ...",
                 mem_stamp(child.get()));
    } else if (auto* client = alive_as<sip_client>(e.closing);
               client && &client->provider == this) {
        if (client->ended())
            client->port().endpoints.remove(*client);
        else
            client->unregister(); // the endpoint sends SERIAL_CLOSE again when it has ended
    }
}

void sip::on_delete(private_event_delete& e, serial*) {
    if (sip_call* ended = find_call(e.call_number))
        ended->sig_app.calls.remove(*ended);
}

void sip::on_stop(module_event_stop& e, serial*) {
    constexpr uint16_t registrations = 3;
    if (e.what != registrations)
        return;
    stopped_ = true;
    for (sip_port& port : ports_) {
        for (sip_signaling& sig_app : port.interfaces)
            sig_app.registrations.cancel();
        port.drop_endpoints();
    }
}

// ---- Interfaces and registrars

voip_protocol sip::get_protocol() {
    switch (protocol()) {
    case sip_protocol::tcp:
        return voip_protocol::tsip;
    case sip_protocol::tls:
        return voip_protocol::sips;
    case sip_protocol::udp:
        break;
    }
    return voip_protocol::sip;
}

template <class Child>
Child& sip::adopt(std::unique_ptr<Child> child) {
    Child& adopted = *child;
    child_places_.emplace(&adopted, children_.insert(children_.end(), std::move(child)));
    return adopted;
}

sip_signaling* sip::find_signaling(const serial* candidate) const {
    const auto place = child_places_.find(candidate);
    return place == child_places_.end() ? nullptr
                                        : dynamic_cast<sip_signaling*>(place->second->get());
}

sip_signaling* sip::reusable_signaling(const signaling_config& config) const {
    sip_signaling* old = find_signaling(config.existing);
    if (!old)
        return nullptr;
    note("sip::create_voip_signaling() o->voip_type=%u voip_type=%u", old->config.voip_type,
         config.voip_type);
    if (old->config.voip_type != sip_voip_type{config.voip_type})
        return nullptr;
    note("sip::create_voip_signaling() o->local_port=%u local_port=%u", old->config.listen_port,
         config.port);
    if (config.port && config.port != old->config.listen_port)
        return nullptr;
    return sip_interface_fits(*old, config) ? old : nullptr;
}

signaling* sip::create_voip_signaling(const signaling_config& wanted) {
    constexpr size_t max_domain = 511;
    note("sip::create_voip_signaling(%s) voip_options=0x%X ...", instance_name(),
         static_cast<uint32_t>(wanted.options));

    signaling_config config = wanted;
    if (sip_voip_type{config.voip_type} == sip_voip_type::registrar)
        config.addr = config.mask = {};
    if (config.gk_id)
        config.gk_id = str::copy(dns_idna_encode(config.gk_id, max_domain), max_domain);
    if (settings.ice_disabled)
        config.options |= option_bits(sip_option::ice_off);
    if (settings.dtls_disabled)
        config.options |= option_bits(sip_option::dtls_off);
    config.trace |= traces.event;

    if (sip_signaling* old = reusable_signaling(config)) {
        old->reuse(config);
        return old;
    }
    sip_signaling& made = adopt(std::make_unique<sip_signaling>(*this, config));
    if (config.user)
        made.bind(*config.user, config.context);
    return &made;
}

serial* sip::create_gatekeeper(const char* domain, serial& user, context_t context, const char*) {
    note("sip::create_gatekeeper() ...");
    if (!local_domain)
        local_domain_ = domain;
    sip_registrar& made = adopt(std::make_unique<sip_registrar>(*this, domain));
    made.bind(user, context);
    return &made;
}

// ---- The settings of an interface

void sip::set_proxy(signaling& of, const char* proxy, const char* alt1, const char* alt2,
                    const char* alt3) {
    if (sip_signaling* sig_app = find_signaling(&of))
        sig_app->set_proxy({proxy, alt1, alt2, alt3});
}

void sip::set_stun_server(signaling& of, const char* server) {
    sip_signaling* sig_app = find_signaling(&of);
    if (!sig_app || str::view(server).empty())
        return;
    note("sip::set_stun_server(%s.%u) stun_server=%s ...", of.name(), of.level(), server);
    sig_app->set_stun_server(server);
}

void sip::set_local_domain(signaling& of, const char* domain) {
    sip_signaling* sig_app = find_signaling(&of);
    if (!sig_app || str::view(domain).empty())
        return;
    note("sip::set_local_domain(%s.%u) local_domain=%s ...", of.name(), of.level(), domain);
    sig_app->set_local_domain(domain);
    if (!local_domain)
        local_domain_ = domain;
}

void sip::set_user_agent(signaling& of, const char* product) {
    if (sip_signaling* sig_app = find_signaling(&of))
        sig_app->set_user_agent(product);
}

void sip::set_reg_ttl(signaling& of, uint32_t seconds) {
    if (sip_signaling* sig_app = find_signaling(&of); sig_app && seconds)
        sig_app->set_reg_ttl(seconds);
}

void sip::set_voip_options(signaling& of, uint64_t options) {
    sip_signaling* sig_app = find_signaling(&of);
    if (!sig_app)
        return;
    note("sip::set_voip_options(%s.%u) %x -> %x", of.name(), of.level(), sig_app->config.options,
         options);
    sig_app->set_options(options);
}

void sip::set_peer_name(signaling& of, const char* certificate_name) {
    if (sip_signaling* sig_app = find_signaling(&of))
        sig_app->set_gk_cert(certificate_name);
}

octets sip::protect_password(const char* password) {
    // Forms show stored passwords as asterisks, so the user hasn't entered this one.
    if (str::view(password) == hidden_password)
        debug::printf("SIP: Password is out of order!");
    return octets(sip_password::protect(password).protected_bytes());
}

// ---- Ports, endpoints and calls

sip_port& sip::get_port(const sip_transport_config& config) {
    if (config.port)
        for (sip_port& port : ports_)
            if (port.local_port() == config.port)
                return port;
    return ports_.put_tail(std::make_unique<sip_port>(*this, config));
}

sip_client* sip::find_phone(context_t handle, const sip_signaling& at) const {
    for (const sip_port& port : ports_)
        if (!port.registrars.empty())
            return port.endpoints.find_registered(handle, &at);
    return nullptr;
}

void sip::retire_transport(sip_transport& closing) {
    if (std::unique_ptr<sip_port> port = ports_.remove(static_cast<sip_port&>(closing)))
        retired_ports_.put_tail(std::move(port));
}

void sip::delete_transport(sip_transport& closed) {
    retired_ports_.remove(static_cast<sip_port&>(closed));
}

} // namespace tarv_os
