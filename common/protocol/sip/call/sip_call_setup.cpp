// From the call layer's SIG_SETUP to the endpoint through which the call goes.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/call/sip_to_peer.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_name_lookup.h"

namespace tarv_os {

// ---- What the SIG_SETUP says

static sip_call_party party_of_diversion(const fty_party& party, const text& display_name) {
    return {.number = party.number,
            .name = ucs2_text::from_utf8(display_name),
            .id = party.name ? party.name : ucs2_text::from_utf8(party.id),
            .restricted = party.number.is_restricted()};
}

static void take_setup_facility(sip_call_setup& setup, const event& facility) {
    if (const auto* diverted = facility.as<fty_event_diverting_leg2>()) {
        setup.diverting = party_of_diversion(diverted->diverting, diverted->redirecting_info);
        setup.first_called =
            party_of_diversion(diverted->original_called, diverted->original_called_info);
        setup.diversion_reason = diverted->reason;
        setup.first_diversion_reason = diverted->original_reason;
    } else if (const auto* control = facility.as<fty_event_tarvelonics_remote_control>()) {
        setup.answer_mode = control->control;
    } else if (const auto* transferred = facility.as<fty_event_ct_setup>()) {
        if (const auto asked = sip_call_transfer::take(transferred->id)) {
            setup.referred_by = asked->referrer;
            setup.refer_to = asked->refer_to;
            setup.raw_headers = asked->raw_headers;
        }
    }
}

void sip_call::sig_setup(event& e) {
    const sig_event_setup& asked = *e.as<sig_event_setup>();
    note("sip_call::sig_setup(0x%X) cgpn=%n event.source_email=%.*S cdpn=%n event.dest_email=%.*S",
         call_number, asked.cgpn, asked.source_email.size(), asked.source_email.view(), asked.cdpn,
         asked.dest_email.size(), asked.dest_email.view());
    calling = {
        .number = asked.cgpn, .id = asked.source_email, .restricted = asked.cgpn.is_restricted()};
    called = {.number = asked.cdpn, .id = asked.dest_email};
    setup.user_user = asked.user_user;
    setup.hops = asked.hops;
    dialling.take_complete(asked.sending_complete);

    const std::vector<event> facilities = fty_packets_to_events(asked.facilities);
    for (const event& facility : facilities)
        take_setup_facility(setup, facility);
    if (!facilities.empty() && sip_control_services::has(facilities.front()))
        service.begin(facilities.front().number());
    recv_facility(facilities);
    if (state_ != sip_call_state::waiting)
        return;
    if (channel() && channel()->media_failed()) {
        disconnect_cause = cause_no_circuit;
        return call_user_->media_config_failed();
    }
    if (sip_client* client = get_client(asked.reference))
        begin_dialog(*client, e);
    else if (pending_setup_)
        pending_setup_->setup = std::move(e);
    else
        give_release(sig_event_rel{.cause = cause_ie::of(cause_invalid_number)});
}

void sip_call::begin_dialog(sip_client& client, const event& e) {
    if (service)
        client.calls.bind_control(*this);
    else
        client.calls.bind(*this);
    make_call_id();
    init_from();
    init_to();
    init_request_uri();
    init_contact();
    init_identity();
    sip_send_event(*this, e, fty_packets_to_events(e.as<sig_event_setup>()->facilities));
}

// ---- The endpoint

static void add_uri_scheme(ucs2_text& address, const text& scheme) {
    const std::u16string_view units = address;
    if (units.find(u'@') != units.npos && units.find(u':') == units.npos)
        address = ucs2_text(str::utf8_to_ucs2(scheme) + u":" + std::u16string(units));
}

static std::string called_party_at(const sip_call& call, str::view host) {
    const sip_call_party& party = call.called;
    sip_address address(host, party.number.digits().empty() ? party.id.utf8()
                                                            : sip_q931_to_text(party.number));
    address.transport = call.provider.transport_name();
    return address.to_uri();
}

static sip_client& new_peer(sip_call& call, const text& aor, const sip_socket_addr& to,
                            const text& host) {
    sip_client& client = call.sig_app.port()->make_client({.aor = aor});
    client.serve_at(&call.sig_app);
    client.set_addr_port(to, host);
    return client;
}

sip_client* sip_call::get_client(context_t reference) {
    note("sip_call::get_client(0x%X) ...", call_number);
    if (sig_app.config.federation) {
        add_uri_scheme(called.id, provider.settings.uri_scheme);
        add_uri_scheme(calling.id, provider.settings.uri_scheme);
    }
    if (!sig_app.port())
        return nullptr;

    switch (sig_app.config.voip_type) {
    case sip_voip_type::gateway:
    case sip_voip_type::enum_gateway:
        return get_direct_client();
    case sip_voip_type::registrar:
        if (sip_client* phone = sig_app.port()->find_registered(reference, &sig_app)) {
            note("sip_call::get_client(0x%X) Call to SIP client that's registered here ...",
                 call_number);
            route_kind = sip_route_kind::registered_client;
            return phone;
        }
        break;
    case sip_voip_type::reg_endpoint:
    case sip_voip_type::reg_gateway:
        if (const sip_reg* reg = sig_app.current_reg(); reg && !ip_addr_is_any(reg->proxy().addr)) {
            note("sip_call::get_client(0x%X) Call to SIP server where we're registered at ...",
                 call_number);
            route_kind = sip_route_kind::registrar;
            const std::string domain = reg->domain().empty() ? lib_string("%#a", reg->proxy().addr)
                                                             : reg->domain().c_str();
            return &new_peer(*this, called_party_at(*this, domain), reg->proxy(),
                             reg->proxy_name());
        }
        break;
    }
    if (reference)
        note("sip_call::get_client(0x%X) Could not find referenced endpoint 0x%X!", call_number,
             reference);
    return nullptr;
}

// As URIs name it; empty for a proxy that isn't configured.
static std::string proxy_text(const sip_host& host) {
    const str::ip_text numeric = str::to_ip(host.name);
    if (!host.name.empty() && !(numeric && numeric.end == host.name.size()))
        return host.name;
    const ip_addr addr = host.addr_count() ? host.get_addr().addr : numeric.address;
    return ip_addr_is_any(addr) ? "" : lib_string("%#a", addr);
}

// Each call begins with another one of the proxies whose address is known. Null when all have
// failed.
static const sip_host* next_usable_proxy(sip_call& call, std::span<const sip_host* const> known) {
    for (; call.proxy_retries < known.size(); ++call.proxy_retries) {
        const sip_host* host = known[(call.first_proxy + call.proxy_retries) % known.size()];
        if (!host->is_failed(0))
            return host;
    }
    return nullptr;
}

sip_client* sip_call::get_direct_client() {
    sip_target_uri next_hop;
    std::vector<const sip_host*> known;
    for (const sip_host& host : sig_app.hosts().proxies()) {
        if (next_hop.host.empty())
            next_hop = {.host = proxy_text(host), .port = host.fixed_port};
        if (host.addr_count())
            known.push_back(&host);
    }

    const bool by_uri = called.number.digits().empty() && sip_is_sip_uri(called.id);
    if (!by_uri && next_hop.host.empty())
        return nullptr;
    const std::string aor =
        by_uri ? sip_uri_from_ucs2(called.id) : called_party_at(*this, next_hop.host);
    const sip_target_uri destination = sip_parse_target_uri(aor);
    if (sig_app.config.federation && str::casecmp(destination.host, own_domain()) == 0) {
        note("sip_call::get_client(0x%X) Destination domain is our local domain - Routing error?",
             call_number);
        return nullptr;
    }

    if (!known.empty()) {
        const sip_host* proxy = next_usable_proxy(*this, known);
        if (!proxy)
            return nullptr;
        const sip_socket_addr first = proxy->get_addr();
        return &new_direct_client(
            aor, {first.addr, proxy->fixed_port ? proxy->fixed_port : first.port}, proxy->name);
    }
    if (next_hop.host.empty())
        next_hop = destination;
    else
        next_hop.addr = str::to_ip(next_hop.host).address;
    if (!ip_addr_is_any(next_hop.addr))
        return &new_direct_client(aor, {next_hop.addr, next_hop.port}, next_hop.host);

    if (!next_hop.leads_nowhere() && look_up(next_hop)) {
        note("sip_call::get_client(0x%X) Wait for DNS result for '%s' ...", call_number,
             next_hop.host);
        pending_setup_ = std::make_unique<pending_setup>(pending_setup{.aor = aor});
    }
    return nullptr;
}

sip_client& sip_call::new_direct_client(const text& aor, sip_socket_addr to, const text& host) {
    if (!to.port)
        to.port = provider.default_port();
    note("sip_call::get_client(0x%X) Call to %s at %#a:%u ...", call_number, aor, to.addr, to.port);
    route_kind = sip_route_kind::direct;
    sig_app.set_local_addr(provider.get_local_addr(to.addr).addr);
    return new_peer(*this, aor, to, host);
}

// The lookup has ended; without success when the address is unspecified.
void sip_call::resume_setup(const sip_socket_addr& found, const text& host) {
    const std::unique_ptr<pending_setup> pending = std::move(pending_setup_);
    if (state_ != sip_call_state::waiting) {
        note("sip_call::serial_event(DNS_QUERY_RESULT) Giving postponed SIG_REL to sig_app ...");
        return give_release(sig_event_rel{});
    }
    if (ip_addr_is_any(found.addr) || !sig_app.port())
        return give_release(sig_event_rel{.cause = cause_ie::of(cause_temporary_failure)});

    begin_dialog(new_direct_client(pending->aor, found, host), pending->setup);
    for (event& later : pending->later)
        process_app_event(std::move(later));
}

} // namespace tarv_os
