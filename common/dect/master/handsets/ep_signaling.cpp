// What an endpoint registers with at the PBX.
#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/master_context.h"

namespace tarv_os {

// What SIP does differently for an endpoint: the upper half of a signaling's options.
enum sip_behaviour : uint32_t {
    hold_as_sendonly = 0x400,
    hold_without_address = 0x800,
    hold_before_transfer = 0x1000,
    calls_from_anywhere = 0x2000,
    aor_as_identity = 0x4000,
    kpml_dialling = 0x80000,
    remote_call_control = 0x400000,
};

static uint64_t signaling_options(const master_options& options) {
    uint64_t base = voip_option::send_facilities | voip_option::send_hlc;
    if (!options.redir_with_gk_id)
        base |= voip_option::redirect_without_gk_id;

    uint64_t sip = remote_call_control;
    switch (options.sip_hold) {
    case sip_hold_offer::inactive:
        break;
    case sip_hold_offer::sendonly:
        sip |= hold_as_sendonly;
        break;
    case sip_hold_offer::sendonly_noaddr:
        sip |= hold_without_address;
        break;
    }
    const std::pair<bool, uint32_t> switches[] = {{options.direct_sig, calls_from_anywhere},
                                                  {options.hold_before_xfer, hold_before_transfer},
                                                  {options.sip_kpml, kpml_dialling},
                                                  {options.sip_aor_as_id, aor_as_identity}};
    for (const auto& [on, bit] : switches)
        sip |= on ? bit : 0;
    return base | sip << 32;
}

// In trunk mode only trunks register.
bool dectmaster_ep::owns_signaling() const {
    return signaling_ && (what_ == serves::trunk || !master_.trunk_mode());
}

endpoint_addr dectmaster_ep::identity(const ep_registration_config& config) const {
    endpoint_addr own;
    if (config.name || config.number) {
        own.h323 = ucs2_text::from_utf8(config.name.view());
        own.set_e164(config.number.or_null());
    } else if (const dectuser_if* user = handset_ ? handset_->get_user() : nullptr) {
        own = user->address;
    }
    return own;
}

text dectmaster_ep::password(const text& given) const {
    if (master_.options.reg_system_password)
        return master_.users.admin_password();
    const dectuser_if* user = handset_ ? handset_->get_user() : nullptr;
    if (given || !user || user->password.empty())
        return given;
    return user->password;
}

static octets protect(voip_provider& provider, const text& password) {
    return password ? provider.protect_password(password.c_str()) : octets();
}

void dectmaster_ep::update_key(const text& own) {
    voip_provider* const provider = master_.neighbours.trunks;
    if (!provider || !owns_signaling())
        return;
    const text now = password(own);
    if (master_.trunk_mode() && master_.users.settings().uses_srtp())
        return provider->set_password(*signaling_.get(), now.c_str());
    const octets key = protect(*provider, now);
    master_.self.send(*signaling_.get(), ras_event_update_key{.key{byte_view(key)}});
}

// It registers under one alias. With "auth-name" that is the number, and the name authenticates.
static packet alias_of(const endpoint_addr& own, bool prefer_number) {
    packet alias;
    const bool has_number = own.number.digit_count() > 0;
    if (has_number && (prefer_number || own.h323.empty()))
        alias_list_put_e164(alias, own.number.digits());
    else if (!own.h323.empty())
        alias_list_put_h323(alias, own.h323.utf8());
    return alias;
}

void dectmaster_ep::create_signaling(const ep_registration_config& config) {
    constexpr uint16_t h323_port = 1720;
    voip_provider* const provider = master_.neighbours.trunks;
    if (!provider)
        return;
    const bool srtp_trunk = master_.trunk_mode() && master_.users.settings().uses_srtp();
    const trunk_settings& trunk = master_.trunk;
    const bool as_configured = ip_addr_is_any(config.gk);
    const bool auth_name = master_.options.auth_name;
    const endpoint_addr own = identity(config);
    const dectuser_if* user = handset_ ? handset_->get_user() : nullptr;

    signaling_config wanted{.addr = as_configured ? trunk.gk : config.gk,
                            .port = config.port == h323_port ? uint16_t{0} : config.port,
                            .voip_type = what_ == serves::trunk ? voip_type::gateway
                                                                : voip_type::reg_endpoint,
                            .gk_id = trunk.gk_id,
                            .alt_gk = as_configured ? trunk.alt_gk : ip_addr(),
                            .alias = alias_of(own, auth_name),
                            .authorization_name = user ? user->auth : text(),
                            .key = protect(*provider, password(config.password)),
                            .options = signaling_options(master_.options),
                            .user = &master_.self,
                            .context = context_,
                            .name = "MASTER_EP-SIG",
                            .trace = master_.self.trace};
    wanted.mask.bytes.fill(0xff);
    if (!wanted.authorization_name && auth_name && !own.h323.empty())
        wanted.authorization_name = own.h323.utf8();
    if (srtp_trunk)
        wanted.options |= voip_option::h235_srtp;
    signaling* const made = provider->create_voip_signaling(wanted);
    if (!made)
        return;
    signaling_ = {master_.self, *provider, *made};
    configure_signaling(*provider, config.gk_port);
    if (srtp_trunk)
        update_key(config.password);

    listener_ = made->create_call(master_.self, context_, master_.call_options, "MASTER_EP-LISTEN",
                                  master_.self.trace);
    if (listener_ && what_ == serves::trunk) {
        enter(ep_state::registered);
        registered_address_ = config.gk;
        master_.self.send(*listener_, sig_event_listen{});
    } else {
        master_.self.send(*made, ras_event_stop{});
    }
}

void dectmaster_ep::configure_signaling(voip_provider& provider, uint16_t gk_port) {
    const trunk_settings& trunk = master_.trunk;
    signaling& made = *signaling_.get();
    provider.mark_relay_signaling(made);
    if (trunk.proxy)
        provider.set_proxy(made, trunk.proxy.c_str(), trunk.alt_proxy.or_null(),
                           trunk.alt_proxy2.or_null(), trunk.alt_proxy3.or_null());
    if (trunk.stun_server)
        provider.set_stun_server(made, trunk.stun_server.c_str());
    if (trunk.reg_ttl)
        provider.set_reg_ttl(made, trunk.reg_ttl);
    if (!master_.trunk_mode())
        return provider.set_feature(made, true);
    constexpr uint32_t gateway_terminal = 50;
    provider.set_vendor_info(made, "KELTO Veltrane");
    provider.set_remote_port(made, gk_port);
    provider.set_terminal_type(made, gateway_terminal);
    if (master_.options.pbx_kind() == pbx_type::zuk)
        provider.set_rtd_timer(made, true);
}

} // namespace tarv_os
