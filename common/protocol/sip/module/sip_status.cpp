#include "common/protocol/sip/module/sip_status.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_registrar.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/module/sip_module.h"
#include "common/protocol/sip/subscription/sip_outbound_subscription.h"

namespace tarv_os {

namespace {

constexpr enum_words<sip_voip_type> voip_type_names{"Without Registration", "Registrar Signaling",
                                                    "Register as Endpoint", "Register as Gateway",
                                                    "Enum Gateway"};

std::string address_list(const sip_host& host) {
    std::string list;
    for (const auto& [addr, port] : host.addrs())
        list += lib_string("%#a:%u ", addr, port);
    return list;
}

class status_report {
public:
    std::string of(sip& provider);

private:
    template <class... Values>
    void line(format_for<Values...> format, const Values&... values) {
        text_ += lib_string(format, values...) + "\r\n";
    }
    void heading(const serial& object) { line("\t [%s.%u]", object.name(), object.level()); }
    void address(const char* label, const sip_socket_addr& at) {
        line("\t\t %s: %#a:%u", label, at.addr, at.port);
    }

    void interface(sip_signaling& sig_app);
    void gateway(sip_signaling& sig_app);
    void registrar_side(sip_signaling& sig_app);
    void registration(sip_signaling& sig_app);
    void port_addresses(const sip_port& port);
    void proxies(const sip_signaling& sig_app);
    void stun_and_subscriptions(const sip_signaling& sig_app);
    void subscription(sip_subscription& each);
    void endpoint(sip_client& client);
    void name_cache();

    std::string text_;
};

std::string status_report::of(sip& provider) {
    const sip_message_allocations& messages = SIPMessage::allocations();
    line("General:");
    line("\t Allocations: %u/%u (Bytes)", messages.alloc_size, messages.alloc_size_max);

    line("Interfaces:");
    for (const sip_port& port : provider.ports())
        for (sip_signaling& sig_app : port.interfaces)
            interface(sig_app);

    line("Registrars:");
    for (const sip_port& port : provider.ports()) {
        for (const sip_registrar& registrar : port.registrars) {
            heading(registrar);
            line("\t\t Domain: %s", registrar.local_domain);
            line("\t\t Port: %u", registrar.local_port);
        }
    }

    line("Clients:");
    for (const sip_port& port : provider.ports())
        for (sip_client& client : port.endpoints.all())
            endpoint(client);

    name_cache();
    return std::move(text_);
}

void status_report::interface(sip_signaling& sig_app) {
    heading(sig_app);
    line("\t\t Type: %s", voip_type_names[sig_app.config.voip_type]);
    if (sig_app.config.registers())
        registration(sig_app);
    else if (sig_app.config.voip_type == sip_voip_type::registrar)
        registrar_side(sig_app);
    else
        gateway(sig_app);
}

void status_report::gateway(sip_signaling& sig_app) {
    line("\t\t Federation: %u", sig_app.config.federation);
    line("\t\t Local-Domain: %s", sig_app.config.local_domain);
    address("STUN", sig_app.hosts.stun_server().get_addr());
    port_addresses(*sig_app.port());
    proxies(sig_app);
    line("\t\t Filter: %a/%a", sig_app.addresses.server().addr, sig_app.config.mask);
    stun_and_subscriptions(sig_app);
}

void status_report::registrar_side(sip_signaling& sig_app) {
    address("STUN", sig_app.hosts.stun_server().get_addr());
    port_addresses(*sig_app.port());
    if (const sip_registrar* registrar = sig_app.port()->registrars.first())
        line("\t\t Domain: %s", registrar->local_domain);
}

void status_report::registration(sip_signaling& sig_app) {
    line("\t\t init_state: %u(%u)", sig_app.lifecycle.state(),
         sig_app.lifecycle.seconds_to_next_try());
    const sip_reg* reg = sig_app.registrations.current();
    if (!reg)
        return line("\t\t State: Disabled");

    line("\t\t State: %s", reg->state_name());
    line("\t\t AOR: %s", reg->identity.aor);
    line("\t\t Contact: %s", reg->identity.contact);
    port_addresses(*sig_app.port());
    line("\t\t Remote: %#a:%u (%s%s)", reg->server.addr().addr, reg->server.addr().port,
         reg == sig_app.registrations.primary() ? "Primary" : "Secondary",
         reg->state() == sip_reg::state_id::redirected ? "/Redirected" : "");
    proxies(sig_app);
    stun_and_subscriptions(sig_app);

    if (!sig_app.subscriptions.ending().empty())
        line("\t\t Terminated Subscriptions:");
    for (const sip_subscription& each : sig_app.subscriptions.ending()) {
        line("\t\t\t [%s]", sip_event_package_name(each.package));
        line("\t\t\t\t Call-ID:    %s ", each.dialog().call_id);
    }
}

void status_report::port_addresses(const sip_port& port) {
    address("Local", port.local_ip4());
    address("Mapped", port.nat.mapped());
}

void status_report::proxies(const sip_signaling& sig_app) {
    unsigned index = 0;
    for (const sip_host& host : sig_app.hosts.proxies())
        line("\t\t Proxy[%u]: %s (%s) [%08x]", index++, host.name, address_list(host),
             host.failed_mask);
}

void status_report::stun_and_subscriptions(const sip_signaling& sig_app) {
    line("\t\t STUN: %s (%s)", sig_app.hosts.stun_server().name,
         address_list(sig_app.hosts.stun_server()));
    line("\t\t Outbound Subscriptions:");
    for (sip_subscription& each : sig_app.subscriptions.all())
        subscription(each);
}

void status_report::subscription(sip_subscription& each) {
    line("\t\t\t [%s]", sip_event_package_name(each.package));
    line("\t\t\t\t Local-URI:  %s ", each.dialog().from);
    line("\t\t\t\t Remote-URI: %s ", each.dialog().to);
    line("\t\t\t\t Call-ID:    %s ", each.dialog().call_id);
    line("\t\t\t\t Call:       %x ", each.call() ? each.call()->call_number : 0);
    line("\t\t\t\t Eventlist:  %u ", each.eventlist);
    line("\t\t\t\t Timer:      %i/%i", each.remaining(), each.timer_interval());
}

void status_report::endpoint(sip_client& client) {
    heading(client);
    line("\t\t AOR: %s", client.aor);
    line("\t\t Contact: %s", client.registration.contact());
    address("Local", client.local());
    address("Remote", client.remote());
    line("\t\t Product: %s / %s", client.registration.product(), client.registration.version());
    line("\t\t State: %s", client.registered() ? "Registered" : "Unregistered");
    if (sys_timer& timer = client.expiry_timer(); timer.running())
        line("\t\t Timer: %i/%i", timer.expiry() - kernel::get_uptime(), timer.interval());
    else
        line("\t\t Timer: off");
    line("\t\t Inbound Subscriptions:");
    for (sip_subscription& each : client.subscriptions.all())
        subscription(each);
}

void status_report::name_cache() {
    const auto& entries = sip_host_cache::instance().entries();
    line("DNS Cache: %u entries", entries.size());
    for (const sip_host_cache::entry& each : entries) {
        if (each.target.empty())
            line("\t%s = %#a:%u", each.name, each.addr, each.port);
        else
            line("\t%s = %s:%u", each.name, each.target, each.port);
    }
}

} // namespace

std::string sip_status_report(sip& provider) {
    return status_report().of(provider);
}

} // namespace tarv_os
