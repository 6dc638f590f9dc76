// Starts interfaces: opens their signaling and listener.
#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/sha.h"
#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/os/vars.h"
#include "common/relay/interface/gk_interface_table.h"

#include <cstring>

namespace tarv_os {

void gk_interface_table::add(interface_line line) {
    const interface_kind kind = line.own.kind;
    signaling* port_line = nullptr;
    if (kind == interface_kind::phys) {
        port_line = modman::find_interface<signaling>(lib_string("%I", line.own.id).c_str());
        if (!port_line)
            return;
    }
    gk_interface* const made = make(std::move(line.own));
    if (!made)
        return;
    if (port_line)
        start_port(*made, *port_line);
    else if (kind == interface_kind::sip)
        start_sip(*made);
    else if (!made->settings().disabled)
        start_gateway(*made);

    gk_interface* const registration =
        line.registration ? make(std::move(*line.registration)) : nullptr;
    if (!registration)
        return;
    made->registration_ = registration->weak_from_this();
    start_registration(*registration, *made);
}

gk_interface* gk_interface_table::make(interface_settings settings) {
    if (find(settings.id) || interfaces_.size() == slots)
        return nullptr;
    voip_provider* provider =
        settings.kind == interface_kind::phys ? nullptr : provider_for(settings.protocol);
    const auto slot = static_cast<unsigned>(interfaces_.size());
    return interfaces_.emplace_back(new gk_interface(std::move(settings), slot, provider)).get();
}

serial_ptr<call> gk_interface_table::listen(gk_interface& interface, uint32_t options,
                                            const char* name, bool trace) {
    call* made =
        interface.sig_->create_call(user_.call_serial(), interface.context(), options, name, trace);
    if (made)
        gk_.send(*made, sig_event_listen{});
    return made;
}

void gk_interface_table::start_port(gk_interface& port, signaling& line) {
    // "!p" is only shown in listings. The word holds at most 15 characters.
    if (kernel::get_mode("", "PCM_SWITCH") && port.settings_.flags.size() + strlen("!p") < 16)
        port.settings_.flags += "!p";
    port.sig_ = line;
    port.listen_ = listen(port, 0, "R_LISTEN");
    if (!port.is_isdn())
        return;
    port.cei_listen_ = listen(port, call_option::call_independent, "R_CEI_LISTEN", gk_.trace);
    port.cei_facilities_ =
        line.create_facility_entity(user_.call_serial(), port.context(), 0, "CEI-FTY", false);
}

// Returns the aliases for a registration. If none are configured, returns the name of the device.
static packet registration_aliases(const interface_settings& settings, const id8& id) {
    packet list;
    for (const interface_alias& alias : settings.aliases)
        alias.put(list);
    if (list.empty())
        alias_list_put_h323(list, str::copy(lib_string("%s-%s-%I", kernel::get_product_short(),
                                                       kernel::get_serial_short(), id),
                                            interface_alias::max_name));
    return list;
}

std::optional<vars_record> gk_interface_table::read_password(gk_interface& interface) {
    interface_settings& wanted = interface.settings_;
    std::optional<vars_record> password;
    if (wanted.has_pwd && the_vars)
        password = the_vars->read(lib_string("%I", wanted.id).c_str(), "AUTH");
    if (password && !password->str().empty())
        interface.password_ = octets(digest_of<sha256>(password->str()));
    if (wanted.kind == interface_kind::sip)
        wanted.has_pwd = password.has_value();
    return password;
}

// True for changes that a running signaling can't apply: SIP can't return to the default proxy,
// port or domain, and stays registered at the default proxy's alternative. Registrations read some
// settings only at their start.
static bool needs_new_signaling(voip_protocol protocol, const interface_settings& before,
                                const interface_settings& wanted) {
    if (!is_sip(protocol))
        return wanted.registers() && before.remote_port != wanted.remote_port;
    return (before.proxy && !wanted.proxy) || (before.local_domain && !wanted.local_domain) ||
           (before.port && !wanted.port) ||
           (wanted.registers() &&
            ((before.reg_ttl && !wanted.reg_ttl) || before.stun_srv != wanted.stun_srv ||
             (!before.proxy && wanted.proxy && !ip_addr_is_any(wanted.alt_gk))));
}

bool gk_interface_table::open_signaling(gk_interface& interface, const char* name,
                                        const id8& alias_id, bool trace,
                                        const std::optional<vars_record>& password) {
    const interface_settings& wanted = interface.settings();
    voip_provider* const provider = interface.provider();
    if (!provider)
        return false;
    gk_interface* old = predecessor_of(interface);
    if (old && (old->provider() != provider ||
                needs_new_signaling(interface.protocol(), old->settings(), wanted)))
        old = nullptr;
    end_former_registrations(wanted);
    signaling* const made = provider->create_voip_signaling({
        .existing = old ? old->sig_.get() : nullptr,
        .addr = wanted.has_addr ? wanted.addr : ip_addr::v4(0, 0, 0, 0),
        .mask = wanted.mask,
        .port = wanted.port,
        .voip_type = wanted.type,
        .gk_id = wanted.gk_id,
        .alt_gk = wanted.alt_gk,
        .alias = wanted.registers() || wanted.kind == interface_kind::sip
                     ? registration_aliases(wanted, alias_id)
                     : packet(),
        .authorization_name = wanted.auth_name,
        .key =
            password ? provider->protect_password(std::string(password->str()).c_str()) : octets(),
        .options = wanted.options,
        .user = &gk_,
        .context = interface.slot(),
        .name = name,
        .trace = trace,
    });
    if (!made)
        return false;
    interface.owns_sig_ = true;
    if (!old || made != old->sig_.get()) {
        interface.sig_ = shared_signaling(gk_, *provider, *made);
        return true;
    }
    // The stack has kept the signaling. It will report again that it is registered, but not that it
    // isn't. So keep the alarm and the registration.
    old->owns_sig_ = false;
    interface.sig_ = old->sig_;
    interface.alarm_ = std::exchange(old->alarm_, 0);
    if (wanted.registers())
        interface.static_reg_ = std::move(old->static_reg_);
    return true;
}

void gk_interface_table::start_gatekeeper(const voip_provider& provider) {
    for (provider_entry& entry : providers_) {
        if (entry.provider != &provider || entry.gatekeeper.get())
            continue;
        entry.gatekeeper = entry.provider->create_gatekeeper(gk_id_.c_str(), gk_, 0, nullptr);
        gk_.send(entry.gatekeeper, ras_event_start{});
    }
}

void gk_interface_table::start_gateway(gk_interface& gateway) {
    const interface_settings& wanted = gateway.settings();
    if (!gateway.provider() || (!wanted.has_addr && wanted.type == voip_type::gateway))
        return;
    voip_provider& provider = *gateway.provider();
    if (wanted.type == voip_type::registrar)
        start_gatekeeper(provider);
    if (wanted.type == voip_type::gateway)
        gateway.static_reg_.reset(
            new gk_registration{.is = gk_registration::kind_of_peer(wanted.addr),
                                .addr = wanted.addr,
                                .proxy = wanted.proxy});
    if (!open_signaling(gateway, "T_VOIP_SIG", wanted.id, wanted.trace, read_password(gateway)))
        return;
    signaling& sig = *gateway.sig_.get();
    if (wanted.proxy)
        provider.set_proxy(sig, wanted.proxy.c_str(), nullptr, nullptr, nullptr);
    if (wanted.local_domain)
        provider.set_local_domain(sig, wanted.local_domain.c_str());
    if (wanted.stun_srv)
        provider.set_stun_server(sig, wanted.stun_srv.c_str());
    if (wanted.reg_ttl)
        provider.set_reg_ttl(sig, wanted.reg_ttl);
    provider.tune(sig, {.remote_port = wanted.remote_port, .user_flags = 1});
    gateway.listen_ = listen(gateway, wanted.call_options, "R_LISTEN");
}

void gk_interface_table::start_sip(gk_interface& trunk) {
    const interface_settings& wanted = trunk.settings();
    const auto password = read_password(trunk);
    const bool has_peer = wanted.has_addr || wanted.gk_id || wanted.is_federation();
    if (wanted.disabled || !has_peer)
        return;
    if (!open_signaling(trunk, "SIP_SIG", wanted.id, false, password))
        return;
    voip_provider& provider = *trunk.provider();
    signaling& sig = *trunk.sig_.get();
    if (wanted.local_domain)
        provider.set_local_domain(sig, wanted.local_domain.c_str());
    if (wanted.proxy)
        provider.set_proxy(sig, wanted.proxy.c_str(), nullptr, nullptr, nullptr);
    if (wanted.stun_srv)
        provider.set_stun_server(sig, wanted.stun_srv.c_str());
    if (wanted.reg_ttl)
        provider.set_reg_ttl(sig, wanted.reg_ttl);
    trunk.listen_ = listen(trunk, 0, "R_LISTEN");
}

void gk_interface_table::start_registration(gk_interface& registration, const gk_interface& owner) {
    const interface_settings& wanted = registration.settings();
    const auto password = read_password(registration);
    gk_interface* const old = predecessor_of(registration);
    if (owner.settings().disabled)
        return;
    if (!open_signaling(registration, "T_VOIP_SIG", owner.id(), gk_.trace, password))
        return;
    registration.provider()->tune(*registration.sig_.get(), {.user_flags = 1});
    registration.listen_ = listen(registration, wanted.call_options, "R_LISTEN");
    if (!wanted.features)
        return;
    const bool takes_over = old && old->features_ && old->provider() == registration.provider();
    registration.features_ =
        takes_over ? std::move(old->features_) : user_.new_fty_endpoint(registration);
    if (registration.features_)
        registration.features_->configure(
            {wanted.group, wanted.hotline, wanted.hotline_delay, wanted.lock_exceptions});
}

} // namespace tarv_os
