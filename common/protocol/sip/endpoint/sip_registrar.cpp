#include "common/protocol/sip/endpoint/sip_registrar.h"

#include "common/protocol/inet/dns_idna.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_options_answer.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_registrar::sip_registrar(sip_provider& provider, const text& local_domain)
    : serial("SIP_RAS_APP", provider.level(), provider.trace, &provider), note(provider.note),
      provider(provider), local_domain(local_domain), local_port(provider.default_port()) {
    note("SIP-Registrar(%s.%u) local_domain=%s ...", name(), level(), local_domain);
}

sip_registrar::~sip_registrar() {
    note("SIP-Registrar(%s.%u) local_domain=%s deleting ...", name(), level(), local_domain);
    leave_port();
}

void sip_registrar::update() {
    trace = provider.trace;
    note = provider.note;
    note("sip_registrar::update(%s.%u) ...", name(), level());
}

bool sip_registrar::accepts_domain(str::view domain) const {
    const auto is_same = [&](str::view own) { return str::utf8_casecmp(own, domain) == 0; };
    // Phones write an international domain in ASCII.
    return local_domain.empty() || is_same(local_domain) || is_same(dns_idna_encode(local_domain));
}

context_t sip_registrar::queue_discovery(sip_registration& asking) {
    discoveries_.emplace(++last_context_, &asking);
    return last_context_;
}

template <class Answer, void (sip_registration::*Handler)(const Answer&)>
void sip_registrar::pass_on(Answer& answer) {
    if (const auto asking = discoveries_.find(answer.context); asking != discoveries_.end())
        (asking->second->*Handler)(answer);
}

void sip_registrar::serial_event(serial*, event& e) {
    using self = sip_registrar;
    using to = sip_registration;
    dispatch<&self::on_start, &self::on_stop, &self::on_set_id, &self::on_verify, &self::on_data,
             &self::on_command,
             &self::pass_on<ras_event_discovery_confirm, &to::discovery_confirmed>,
             &self::pass_on<ras_event_discovery_reject, &to::discovery_rejected>,
             &self::pass_on<ras_event_registration_confirm, &to::registration_confirmed>,
             &self::pass_on<ras_event_registration_reject, &to::registration_rejected>>(*this, e);
}

void sip_registrar::on_start(ras_event_start&) {
    note("sip_registrar::start() local_port: %u ...", local_port);
    if (port_)
        return;
    port_ = &provider.get_port({.port = local_port, .protocol = provider.protocol()});
    port_->registrars.put_tail(*this);
}

void sip_registrar::on_stop(ras_event_stop&) {
    note("sip_registrar::stop() ...");
    leave_port();
    send_bound(ras_event_stop_complete{});
    send(provider, serial_event_close{.closing = this});
}

void sip_registrar::leave_port() {
    if (!port_)
        return;
    for (sip_client& client : port_->endpoints.all())
        if (client.registration.registrar() == this)
            client.unregister();
    port_->registrars.remove(*this);
    std::exchange(port_, nullptr)->try_delete();
}

void sip_registrar::on_set_id(ras_event_set_gk_id& e) {
    local_domain = e.gk_id;
}

void sip_registrar::on_verify(ras_event_registration_verify& e) {
    if (!port_)
        return;
    for (sip_client* client : port_->endpoints.registered_at({e.addr, e.port}))
        client->registration.registration_verify(e);
}

void sip_registrar::on_data(ras_event_tarvelonics_data& e) {
    sip_client* client = port_ ? port_->endpoints.find_registered(e.reference) : nullptr;
    if (!client || ip_addr_is_any(client->remote().addr))
        return;
    const sip_dialog dialog{
        .request_uri = client->registration.contact(),
        .from = lib_string("<sip:%s>;tag=%u", client->domain, sip_next_sequence()),
        .to = lib_string("<%s>", client->aor),
        .call_id = sip_make_call_id(client->local().addr),
    };
    client->new_request().xmit_options_request(dialog, sip_own_data_body(e));
}

// SIP has no message for this event, so the answer is always empty.
void sip_registrar::on_command(ras_event_non_standard_info& e) {
    send_bound(ras_event_non_standard_info{.context = e.context});
}

} // namespace tarv_os
