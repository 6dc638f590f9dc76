#include "common/dect/master/handsets/pbx_link.h"

#include "common/dect/dectuser_if.h"
#include "common/dect/master/context/master_context.h"
#include "common/voip/ras_event.h"
#include "common/voip/sip_option.h"

namespace tarv_os {

static uint64_t signaling_options(const master_options& options) {
    using enum sip_option;
    const std::pair<bool, uint64_t> switches[] = {
        {!options.redir_with_gk_id, voip_option::redirect_without_gk_id},
        {options.sip_hold == sip_hold_offer::sendonly, option_bits(hold_as_sendonly)},
        {options.sip_hold == sip_hold_offer::sendonly_noaddr, option_bits(hold_with_zero_addr)},
        {options.direct_sig, option_bits(direct_sig)},
        {options.hold_before_xfer, option_bits(hold_before_transfer)},
        {options.sip_kpml, option_bits(kpml_dialing)},
        {options.sip_aor_as_id, option_bits(registered_identity)}};
    uint64_t bits = voip_option::send_facilities | voip_option::send_hlc | option_bits(remote_cc);
    for (const auto& [on, option] : switches)
        bits |= on ? option : 0;
    return bits;
}

// ---- Identity and password

static endpoint_addr identity(const ep_registration_config& config, const dectuser_if* user) {
    endpoint_addr own;
    if (config.name || config.number) {
        own.h323 = ucs2_text::from_utf8(config.name.view());
        own.set_e164(config.number.or_null());
    } else if (user) {
        own = user->address;
    }
    return own;
}

// The password for the registration; null if there is none.
static text password(const master_context& master, const text& own, const dectuser_if* user) {
    if (master.options.reg_system_password)
        return master.users.admin_password();
    return own || !user || user->password.empty() ? own : text(user->password);
}

static octets protect(voip_provider& provider, const text& password) {
    return password ? provider.protect_password(password.c_str()) : octets();
}

// Registers under one alias. With the option "auth-name" that is the number, and the name is only
// for authentication.
static packet alias_of(const endpoint_addr& own, bool prefer_number) {
    packet alias;
    const bool has_number = own.number.digit_count() > 0;
    if (has_number && (prefer_number || own.h323.empty()))
        alias_list_put_e164(alias, own.number.digits());
    else if (!own.h323.empty())
        alias_list_put_h323(alias, own.h323.utf8());
    return alias;
}

// ---- The signaling

void pbx_link::open(context_t context, const ep_registration_config& config,
                    const dectuser_if* user) {
    constexpr uint16_t h323_port = 1720;
    voip_provider* const provider = master_.neighbours.trunks;
    if (!provider)
        return;
    const bool is_trunk = master_.trunk_mode();
    const bool srtp_trunk = is_trunk && master_.users.settings().uses_srtp();
    const trunk_settings& trunk = master_.trunk;
    const bool as_configured = ip_addr_is_any(config.gk);
    const bool auth_name = master_.options.auth_name;
    const endpoint_addr own = identity(config, user);

    signaling_config wanted{.addr = as_configured ? trunk.gk : config.gk,
                            .port = config.port == h323_port ? uint16_t{0} : config.port,
                            .voip_type = is_trunk ? voip_type::gateway : voip_type::reg_endpoint,
                            .gk_id = trunk.gk_id,
                            .alt_gk = as_configured ? trunk.alt_gk : ip_addr(),
                            .alias = alias_of(own, auth_name),
                            .authorization_name = user ? user->auth : text(),
                            .key = protect(*provider, password(master_, config.password, user)),
                            .options = signaling_options(master_.options),
                            .user = &master_.self,
                            .context = context,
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
    is_own_ = true;
    signaling_ = {master_.self, *provider, *made};
    configure(*provider, config.gk_port);
    if (srtp_trunk)
        update_key(user, config.password);
    listener_ = made->create_call(master_.self, context, master_.call_options, "MASTER_EP-LISTEN",
                                  master_.self.trace);
}

void pbx_link::configure(voip_provider& provider, uint16_t gk_port) {
    const trunk_settings& trunk = master_.trunk;
    signaling& made = *signaling_.get();
    provider.tune(made, {.user_flags = 1});
    if (trunk.proxy)
        provider.set_proxy(made, trunk.proxy.c_str(), trunk.alt_proxy.or_null(),
                           trunk.alt_proxy2.or_null(), trunk.alt_proxy3.or_null());
    if (trunk.stun_server)
        provider.set_stun_server(made, trunk.stun_server.c_str());
    if (trunk.reg_ttl)
        provider.set_reg_ttl(made, trunk.reg_ttl);
    if (!master_.trunk_mode())
        return provider.tune(made, {.user_flags = 3});
    provider.tune(made, {.product = "KELTO Veltrane",
                         .remote_port = gk_port,
                         .terminal_type = 50, // a gateway
                         .round_trip_delay = master_.options.pbx_kind() == pbx_type::zuk});
}

void pbx_link::update_key(const dectuser_if* user, const text& own) {
    voip_provider* const provider = master_.neighbours.trunks;
    if (!provider || !owns_stack())
        return;
    const text now = password(master_, own, user);
    if (master_.trunk_mode() && master_.users.settings().uses_srtp())
        return provider->set_password(*stack(), now.c_str());
    const octets key = protect(*provider, now);
    master_.self.send(*stack(), ras_event_update_key{.key{byte_view(key)}});
}

// ---- Its registration

bool pbx_link::listen() {
    if (listener_)
        master_.self.send(*listener_, sig_event_listen{});
    return listener_;
}

bool pbx_link::register_there() {
    if (!owns_stack() || !listen())
        return false;
    master_.self.send(*stack(), ras_event_start{});
    return true;
}

void pbx_link::unregister() {
    if (owns_stack())
        master_.self.send(*stack(), ras_event_stop{});
}

// ---- Closing

// After close() there is no listener left, and the master may already be gone.
pbx_link::~pbx_link() {
    if (listener_ && owns_stack())
        master_.self.send(*stack(), serial_event_close{.closing = listener_});
}

void pbx_link::close() {
    if (!owns_stack()) // the stack belongs to a trunk, which keeps listening
        return;
    if (listener_)
        master_.self.send(*listener_, sig_event_listen_cancel{});
    else
        signaling_.unregister();
}

bool pbx_link::closing_event(serial* sender, event& e) {
    if (e.is<ras_event_unregister_confirm>()) {
        listener_ = {};
        return true;
    }
    if (e.is<sig_event_setup>()) {
        master_.self.send(sender, sig_event_accept{});
    } else if (e.is<sig_event_listen_cancel_complete>() && signaling_) {
        if (call* listener = listener_.take())
            master_.self.send(*stack(), serial_event_close{.closing = listener});
        signaling_.unregister();
    }
    return false;
}

// ---- Dummy calls

const serial* pbx_link::add_dummy_call() {
    return dummy_calls_
        .emplace_back(std::make_unique<dectmaster_gk_dummy_call>(master_.self, signaling_,
                                                                 master_.call_options))
        .get();
}

void pbx_link::dummy_call_ended(const serial* call) {
    std::erase_if(dummy_calls_, [&](const auto& each) { return each.get() == call; });
}

} // namespace tarv_os
