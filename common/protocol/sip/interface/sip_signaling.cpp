// What an interface is made of, and what it tells of itself.
#include "common/protocol/sip/interface/sip_signaling.h"

#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <cstdlib>

namespace tarv_os {

std::string sip_own_from(str::view aor, str::view endpoint_id) {
    return lib_string("<%s>;tag=%u%s%s", aor, sip_next_sequence(),
                      endpoint_id.empty() ? "" : ";epid=", endpoint_id);
}

sip_signaling::sip_signaling(sip_provider& provider, const signaling_config& given)
    : signaling(given.name, provider.level(), given.trace, &provider),
      sip_debug(provider.debug_trace), provider(provider),
      cseq_(static_cast<uint16_t>(std::rand())), config_(provider, given) {
    if (trace)
        debug::printf("SIP-Signaling(%s.%u) ...", name(), level());
    note("sip_signaling::sip_signaling(%s.%u) voip_type=%u listen_port=%u domain=%s addr=%a/%a "
         "mask=%a key_len=%u ...",
         name(), level(), config.voip_type, config.listen_port, config.domain, config.addr,
         config.alt_addr, config.mask, given.key.size());

    hosts.set_default_proxy();
    config_.find_names(provider.settings);
    if (!registers())
        server_ = {config.addr, provider.default_port()};
    calls.begin();

    // The call layer goes on to set proxy, STUN server and domain, and sends no RAS_START.
    life.start_soon();
}

sip_signaling::~sip_signaling() {
    if (trace)
        debug::printf("SIP-Signaling(%s.%u) %s deleting (caller=%x) ...", name(), level(),
                      registrations.aor(), 0);
    life.end(); // the calls that end now must not register it again

    calls.end_users();
    subscriptions.clear();
    calls.end_calls();
    registrations.clear();

    if (sip_port* used = port()) {
        used->interfaces.remove(*this);
        used->forget_user(*this);
        used->try_delete();
    }
}

// ---- Events

void sip_signaling::serial_event(serial* sender, event& e) {
    note("sip_signaling::serial_event(%s) reg_up=%u ras_stop_pending=%u ...", e.type()->name,
         reg_up(), life.stop_postponed());
    dispatch<&sip_signaling::on_close, &sip_signaling::on_start, &sip_signaling::on_stop,
             &sip_signaling::on_unregister, &sip_signaling::on_registration_up,
             &sip_signaling::on_registration_down, &sip_signaling::on_update_key,
             &sip_signaling::on_own_data>(*this, e, sender);
}

void sip_signaling::serial_timeout(context_t timer) {
    switch (static_cast<timer_id>(timer)) {
    case proxy_check_timer_id:
        return proxy_check.run();
    case life_timer_id:
        return send(*this, ras_event_start{});
    case hosts_timer_id:
        return hosts.refresh();
    case nat_timer_id:
        return nat_keepalive.send();
    }
    if (!subscriptions.on_timer(timer))
        note("sip_signaling::serial_timeout() Unknown subscription 0x%X", timer);
}

void sip_signaling::on_registration_up(ras_event_registration_up& up, serial* sender) {
    registrations.on_up(up, sender);
}

void sip_signaling::on_registration_down(ras_event_registration_down& down, serial* sender) {
    registrations.on_down(down, sender);
    life.confirm_unregister();
}

void sip_signaling::on_update_key(ras_event_update_key& e, serial*) {
    config_.account.password = sip_password::from_protected(e.key.view());
    auth_ = {};
    for (sip_reg* reg : registrations.all())
        reg->set_password(config.account.password);
}

// ---- Calls

call* sip_signaling::create_call(serial& user, context_t context, uint32_t call_flags,
                                 const char* call_name, bool traced) {
    note("sip_signaling::create_call(%s.%u) ...", name(), level());
    call& made = calls.create_user(call_flags, call_name, trace || traced);
    made.bind(user, context);
    return &made;
}

void sip_signaling::on_close(serial_event_close& e, serial*) {
    calls.close_user(e.closing);
}

std::unique_ptr<facility_entity>
sip_signaling::create_facility_entity(serial& user, context_t context, uint16_t entity_level,
                                      const char* entity_name, bool traced) {
    return signaling::create_facility_entity(user, context, entity_level, entity_name,
                                             trace || traced);
}

sip_call* sip_signaling::find_call_by_call_id(const sip_dialog_key& dialog) const {
    return port() ? port()->find_call(dialog) : nullptr;
}

// ---- Configuration

bool sip_signaling::compare_config(const signaling_config& wanted) const {
    note("sip_signaling::compare_config(%s.%u) ...", name(), level());
    note("sip_signaling::compare_config(%s.%u) Checking addr=%a mask=%a addr2=%a ...", name(),
         level(), wanted.addr, wanted.mask, wanted.alt_gk);
    if (wanted.addr != config.addr || wanted.mask != config.mask ||
        wanted.alt_gk != config.alt_addr)
        return false;

    note("sip_signaling::compare_config(%s.%u) Checking domain=%s config.domain=%s...", name(),
         level(), wanted.gk_id, config.domain);
    if (wanted.gk_id != config.domain ||
        sip_asks_for_federation(provider, wanted) != config.federation)
        return false;

    note("sip_signaling::compare_config(%s.%u) Checking alias list 0x%X and 0x%X ...", name(),
         level(), wanted.alias.length(), config.aliases.length());
    if (wanted.alias.empty() ? !config.aliases.empty()
                             : !sip_alias_list_covers(wanted.alias, config.aliases))
        return false;

    note("sip_signaling::compare_config(%s.%u) Checking auth key ...", name(), level());
    return wanted.authorization_name.view() == config.authorization_name.view() &&
           sip_password::from_protected(wanted.key) == config.account.password;
}

void sip_signaling::reuse(const signaling_config& wanted) {
    hosts.set_stun_server({});
    unbind();
    if (wanted.user)
        bind(*wanted.user, wanted.context);
    config_.options = wanted.options;
    registrations.report_again();
}

void sip_signaling::set_proxy(const std::array<str::view, 4>& names) {
    note("sip_signaling::set_proxy(%s.%u) proxy='%s' alt1='%s' alt2='%s' alt3='%s' mask=%a ...",
         name(), level(), names[0], names[1], names[2], names[3],
         registers() ? ip_addr() : config.mask);
    hosts.set_proxies(names);
    life.proxies_configured();
}

void sip_signaling::set_stun_server(str::view server_name) {
    hosts.set_stun_server(server_name);
    life.stun_server_configured();
}

void sip_signaling::set_user_agent(const text& product) {
    config_.user_agent = product;
    for (sip_reg* reg : registrations.all())
        reg->set_user_agent(product);
}

void sip_signaling::set_reg_ttl(uint32_t seconds) {
    config_.reg_ttl = std::min(seconds, sip_max_interval);
    for (sip_reg* reg : registrations.all())
        reg->set_ttl(config.reg_ttl);
}

void sip_signaling::set_gk_cert(const text& certificate_name) {
    note("sip_signaling::set_gk_cert(%s.%u) %s -> %s", name(), level(), config.server_certificate,
         certificate_name);
    config_.server_certificate = certificate_name;
}

void sip_signaling::update() {
    trace = provider.traces.event;
    debug_trace = provider.debug_trace;
    for (sip_reg* reg : registrations.all()) {
        reg->trace = trace;
        reg->debug_trace = debug_trace;
    }
}

// ---- Addresses

const ip_addr& sip_signaling::find_local_addr(const ip_addr& towards) {
    if (ip_addr_is_any(local_addr_))
        local_addr_ = provider.get_local_addr(towards).addr;
    return local_addr_;
}

std::string sip_signaling::get_local_addr_text() {
    return lib_string("%#a", get_local_addr());
}

uint16_t sip_signaling::get_local_port() {
    if (const sip_reg* active = registrations.active(); active && active->local().port)
        return active->local().port;
    return config.listen_port || !port() ? config.listen_port : port()->local_port();
}

std::string sip_signaling::local_uri() {
    if (!registers())
        return lib_string("sip:%#a:%u;transport=%s", get_local_addr(), config.listen_port,
                          provider.transport_name());
    const sip_reg* active = registrations.active();
    if (!active)
        return {};
    const bool by_gruu = provider.settings.microsoft_stuff && !active->gruu().empty();
    return (by_gruu ? active->gruu() : active->contact()).c_str();
}

} // namespace tarv_os
