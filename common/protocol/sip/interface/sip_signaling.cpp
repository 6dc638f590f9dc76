// Construction, events and configuration of an interface.
#include "common/protocol/sip/interface/sip_signaling.h"

#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_options_answer.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

std::string sip_own_from(str::view aor, str::view endpoint_id) {
    return lib_string("<%s>;tag=%u%s%s", aor, sip_next_sequence(),
                      endpoint_id.empty() ? "" : ";epid=", endpoint_id);
}

sip_signaling::sip_signaling(sip_provider& provider, const signaling_config& given)
    : signaling(given.name, provider.level(), given.trace, &provider), note(provider.note),
      provider(provider), config_(provider, given) {
    trace("SIP-Signaling(%s.%u) ...", name(), level());
    note("sip_signaling::sip_signaling(%s.%u) voip_type=%u listen_port=%u domain=%s addr=%a/%a "
         "mask=%a key_len=%u ...",
         name(), level(), config.voip_type, config.listen_port, config.domain, config.addr,
         config.alt_addr, config.mask, given.key.size());

    hosts.set_default_proxy();
    config_.find_names(provider.settings);
    if (!config.registers())
        addresses.use_server({config.addr, provider.default_port()});
    calls.begin();

    // After creating the interface, the call layer sets proxy, STUN server and domain, but sends no
    // RAS_START. So the interface starts automatically.
    lifecycle.start_soon();
}

sip_signaling::~sip_signaling() {
    trace("SIP-Signaling(%s.%u) %s deleting (caller=%x) ...", name(), level(), registrations.aor(),
          0);
    lifecycle.end(); // calls that end now must not start a registration

    calls.end_users();
    subscriptions.clear();
    calls.end_calls();
    registrations.clear();

    if (sip_port* used = port()) {
        used->interfaces.remove(*this);
        used->forget_user(requests);
        used->try_delete();
    }
}

// ---- Events

void sip_signaling::serial_event(serial* sender, event& e) {
    note("sip_signaling::serial_event(%s) reg_up=%u ras_stop_pending=%u ...", e.type()->name,
         registrations.up(), lifecycle.stop_postponed());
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

void sip_signaling::on_own_data(ras_event_tarvelonics_data& e, serial*) {
    if (const sip_reg* active = registrations.active())
        requests.send_options(active->destination(), sip_own_data_body(e));
}

void sip_signaling::on_registration_up(ras_event_registration_up& up, serial* sender) {
    registrations.on_up(up, sender);
}

void sip_signaling::on_registration_down(ras_event_registration_down& down, serial* sender) {
    registrations.on_down(down, sender);
    lifecycle.confirm_unregister();
}

void sip_signaling::on_update_key(ras_event_update_key& e, serial*) {
    config_.account.password = sip_password::from_protected(e.key.view());
    for (sip_reg* reg : registrations.all())
        reg->login.set_password(config.account.password);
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
         config.registers() ? ip_addr() : config.mask);
    hosts.set_proxies(names);
    lifecycle.proxies_configured();
}

void sip_signaling::set_stun_server(str::view server_name) {
    hosts.set_stun_server(server_name);
    lifecycle.stun_server_configured();
}

void sip_signaling::set_user_agent(const text& product) {
    config_.user_agent = product ? product : text("");
}

const text& sip_signaling::user_agent() const {
    return config.user_agent ? config.user_agent : provider.settings.product_id;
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
    note = provider.note;
    for (sip_reg* reg : registrations.all()) {
        reg->trace = trace;
        reg->note = note;
    }
}

} // namespace tarv_os
