#include "common/protocol/sip/call/sip_call_route.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_address.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_headers_routing.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_name_lookup.h"

#include <cstdlib>

namespace tarv_os {

sip_call_route::sip_call_route(sip_call& call)
    : call_(call), first_proxy_(static_cast<unsigned>(std::rand())) {}

// ---- The endpoint

static std::string called_party_at(const sip_call& call, str::view host) {
    const sip_call_party& party = call.parties.called();
    sip_address address(host, party.number.digits().empty() ? party.id.utf8()
                                                            : sip_q931_to_text(party.number));
    address.transport = call.provider.transport_name();
    return address.to_uri();
}

sip_client& sip_call_route::make_endpoint(const text& aor, const sip_socket_addr& to,
                                          const text& host) {
    sip_client& client = call_.sig_app.port()->endpoints.make({.aor = aor});
    client.serve_at(&call_.sig_app);
    client.set_addr_port(to, host);
    return client;
}

sip_client* sip_call_route::find_endpoint(context_t reference) {
    sip_signaling& sig_app = call_.sig_app;
    call_.note_function("get_client");
    if (sig_app.config.federation)
        call_.parties.add_uri_scheme(call_.provider.settings.uri_scheme);
    if (!sig_app.port()) {
        failure_ = cause_channel_unavailable;
        return nullptr;
    }

    switch (sig_app.config.voip_type) {
    case sip_voip_type::gateway:
    case sip_voip_type::enum_gateway:
        return find_direct_endpoint();
    case sip_voip_type::registrar:
        if (sip_client* phone = call_.provider.find_phone(reference, sig_app)) {
            call_.note_function("get_client", "Call to SIP client that's registered here ...");
            kind_ = sip_route_kind::registered_client;
            return phone;
        }
        break;
    case sip_voip_type::reg_endpoint:
    case sip_voip_type::reg_gateway:
        if (const sip_reg* reg = sig_app.registrations.current();
            reg && !ip_addr_is_any(reg->server.addr().addr)) {
            call_.note_function("get_client", "Call to SIP server where we're registered at ...");
            kind_ = sip_route_kind::registrar;
            const std::string domain = reg->identity.domain.empty()
                                           ? lib_string("%#a", reg->server.addr().addr)
                                           : reg->identity.domain.c_str();
            return &make_endpoint(called_party_at(call_, domain), reg->server.addr(),
                                  reg->server.name());
        }
        failure_ = cause_channel_unavailable;
        break;
    }
    if (reference)
        call_.note_function("get_client", "Could not find referenced endpoint 0x%X!", reference);
    return nullptr;
}

// Returns the proxy's host as written in URIs. Empty if none is configured.
static std::string proxy_text(const sip_host& host) {
    const str::ip_text numeric = str::to_ip(host.name);
    if (!host.name.empty() && !(numeric && numeric.end == host.name.size()))
        return host.name;
    const ip_addr addr = host.addr_count() ? host.get_addr().addr : numeric.address;
    return ip_addr_is_any(addr) ? "" : lib_string("%#a", addr);
}

// Each call begins with a random proxy, to spread the load. The addresses of a proxy keep their
// order. Proxies without a known address are skipped.
std::vector<sip_call_route::proxy_addr> sip_call_route::proxy_addrs() const {
    std::vector<const sip_host*> known;
    for (const sip_host& host : call_.sig_app.hosts.proxies())
        if (host.addr_count())
            known.push_back(&host);
    std::vector<proxy_addr> addrs;
    for (size_t n = 0; n < known.size(); ++n) {
        const sip_host& host = *known[(first_proxy_ + n) % known.size()];
        for (size_t index = 0; index < host.addr_count(); ++index)
            addrs.push_back({&host, host.get_addr(index), host.is_failed(index)});
    }
    return addrs;
}

// Skips the addresses that have failed. Returns null after the last one.
sip_client* sip_call_route::make_endpoint_at_next(const std::vector<proxy_addr>& proxies,
                                                  const text& aor) {
    while (proxy_retries_ < proxies.size() && proxies[proxy_retries_].failed)
        ++proxy_retries_;
    if (proxy_retries_ == proxies.size()) {
        failure_ = cause_channel_unavailable;
        return nullptr;
    }
    const proxy_addr& proxy = proxies[proxy_retries_];
    return &make_direct_endpoint(aor, proxy.addr, proxy.host->name);
}

// A gateway's calls go to its proxies or, without a proxy, to the host in the dialled URI.
sip_client* sip_call_route::find_direct_endpoint() {
    const sip_signaling& sig_app = call_.sig_app;
    const sip_call_party& called = call_.parties.called();
    sip_target_uri next_hop;
    for (const sip_host& host : sig_app.hosts.proxies())
        if (next_hop.host.empty())
            next_hop = {.host = proxy_text(host), .port = host.fixed_port};

    const bool by_uri = called.number.digits().empty() && sip_is_sip_uri(called.id);
    if (!by_uri && next_hop.host.empty())
        return nullptr;
    const std::string aor =
        by_uri ? sip_uri_from_ucs2(called.id) : called_party_at(call_, next_hop.host);
    const sip_target_uri destination = sip_parse_target_uri(aor);
    if (sig_app.config.federation && str::casecmp(destination.host, sip_own_domain(sig_app)) == 0) {
        call_.note_function("get_client",
                            "Destination domain is our local domain - Routing error?");
        return nullptr;
    }

    if (const std::vector<proxy_addr> proxies = proxy_addrs(); !proxies.empty())
        return make_endpoint_at_next(proxies, aor);
    if (next_hop.host.empty())
        next_hop = destination;
    else
        next_hop.addr = str::to_ip(next_hop.host).address;
    if (!ip_addr_is_any(next_hop.addr))
        return &make_direct_endpoint(aor, {next_hop.addr, next_hop.port}, next_hop.host);

    if (!next_hop.is_null_address() && look_up(next_hop)) {
        call_.note_function("get_client", "Wait for DNS result for '%s' ...", next_hop.host);
        awaited_aor_ = aor;
    }
    return nullptr;
}

sip_client& sip_call_route::make_direct_endpoint(const text& aor, sip_socket_addr to,
                                                 const text& host) {
    if (!to.port)
        to.port = call_.provider.default_port();
    call_.note_function("get_client", "Call to %s at %#a:%u ...", aor, to.addr, to.port);
    kind_ = sip_route_kind::direct;
    call_.sig_app.addresses.use_local(call_.provider.get_local_addr(to.addr).addr);
    return make_endpoint(aor, to, host);
}

sip_client& sip_call_route::make_awaited_endpoint(const sip_socket_addr& found, const text& host) {
    return make_direct_endpoint(std::exchange(awaited_aor_, {}), found, host);
}

// ---- Alternatives after a refusal

bool sip_call_route::switch_to_next_proxy() {
    const std::vector<proxy_addr> known = proxy_addrs();
    if (call_.sig_app.config.voip_type != sip_voip_type::gateway ||
        proxy_retries_ + 1 >= known.size())
        return false;
    const proxy_addr& next = known[++proxy_retries_];
    const bool named = !str::to_ip(next.host->name);
    call_.client()->set_addr_port(next.addr, named ? text(next.host->name) : text());
    return true;
}

bool sip_call_route::switch_to_fallback() {
    sip_client& client = *call_.client();
    const ip_addr& fallback = call_.sig_app.config.alt_addr;
    if (call_.sig_app.config.voip_type != sip_voip_type::gateway || ip_addr_is_any(fallback) ||
        fallback == client.remote().addr)
        return false;
    client.set_addr_port({fallback, client.remote().port});
    return true;
}

bool sip_call_route::count_redirect() {
    constexpr unsigned most = 3;
    if (redirects_ == most)
        return false;
    ++redirects_;
    return true;
}

bool sip_call_route::await_redirect(const sip_target_uri& target) {
    if (kind_ == sip_route_kind::registered_client || !target.has_host() || !look_up(target))
        return false;
    redirected_to_ = target.host;
    return true;
}

bool sip_call_route::take_redirect_to(str::view host) {
    if (!awaits_redirect() || redirected_to_ != host)
        return false;
    redirected_to_ = {};
    return true;
}

// ---- The requests of the dialog

static const char* routing_name(sip_routing routing) {
    return routing == sip_routing::strict  ? "Strict"
           : routing == sip_routing::loose ? "Loose"
                                           : "No";
}

static std::vector<ip_addr> hosts_passed_by(const SIPMessage& request) {
    std::vector<ip_addr> hosts;
    for (size_t i = 0; i < request.count_header(sip_header::via); ++i) {
        const SIP_Via via(request, i);
        hosts.push_back(str::to_ip(via.host).address);
        hosts.push_back(via.received);
    }
    return hosts;
}

bool sip_call_route::comes_from(const ip_addr& source) const {
    const auto is_there = [&](str::view uri) {
        const sip_target_uri named = sip_parse_target_uri(sip_get_uri_with_params(uri));
        return named.addr == source || sip_host_cache::instance().has(named.host, source);
    };
    return source == last_source_ || std::ranges::count(passed_hosts_, source) ||
           is_there(call_.dialog.target()) || std::ranges::any_of(call_.dialog.routes(), is_there);
}

void sip_call_route::follow(const SIPMessage& message, const sip_transaction& came_by) {
    last_source_ = came_by.source_addr();
    if (message.is_request())
        passed_hosts_ = hosts_passed_by(message);
    const sip_call_dialog& dialog = call_.dialog;
    const sip_routing routing = call_.dialog.read_routes(message);
    if (routing == sip_routing::unknown)
        return;
    call_.note_function("process_routing", "%s routing; remote_target_uri=%s",
                        routing_name(routing), dialog.target());

    const sip_route_set& routes = dialog.routes();
    if (call_.client())
        send_to_first_hop(routing == sip_routing::loose ? sip_get_uri_with_params(routes.front())
                                                        : dialog.target().view(),
                          came_by);
    for (size_t i = 0; i < routes.size(); ++i)
        call_.note_function("process_routing", "[%u] %s", i, routes[i]);
}

void sip_call_route::follow_move(const SIPMessage& reinvite, const sip_transaction& came_by) {
    const bool has_new_target = call_.dialog.update_target(reinvite, call_.provider.default_port());
    if (!call_.dialog.routes().empty())
        return;
    sip_client& client = *call_.client();
    const ip_addr& source = came_by.source_addr();
    const bool has_new_source =
        source != client.remote().addr && source != client.registration.source().addr;
    // A GRUU remains the same when the phone moves.
    const bool has_gruu = is_gruu(call_.dialog.target());
    const bool has_moved = has_gruu ? has_new_source : has_new_target;
    if (!has_moved)
        return;
    client.registration.moved();
    // The peer may have moved from the office to a network behind a NAT.
    const ip_addr sent_by = str::to_ip(SIP_Via(reinvite).host).address;
    client.behind_nat |= !ip_addr_is_any(sent_by) && sent_by != source;
    // The old connection leads to the peer's former address.
    if (client.get_connection())
        client.keep_connection(came_by.connection());
    if (has_gruu)
        client.set_addr_port({source, came_by.source_port()});
    else
        send_to_first_hop(call_.dialog.target(), came_by);
}

// True if the URI is a GRUU. A GRUU identifies the phone, but its host part is this system.
bool sip_call_route::is_gruu(str::view uri) const {
    const sip_client& client = *call_.client();
    return client.registered() && !uri.empty() && client.registration.gruu().view() == uri;
}

void sip_call_route::send_to_first_hop(str::view first_hop, const sip_transaction& came_by) {
    sip_client& client = *call_.client();
    if (!client.registered() || !client.behind_nat)
        return send_to_uri(first_hop);
    call_.note_function("process_routing", "Registered client behind NAT: %#a:%u",
                        came_by.source_addr(), came_by.source_port());
    client.set_addr_port({came_by.source_addr(), came_by.source_port()});
}

void sip_call_route::send_to_uri(str::view uri) {
    sip_client& client = *call_.client();
    const sip_target_uri target = sip_parse_target_uri(uri);
    if (target.protocol && target.protocol != call_.provider.protocol())
        call_.note_function("process_routing", "Unsupported transport protocol: %s", uri);

    const auto port_or_present = [&](uint16_t port) { return port ? port : client.remote().port; };
    const bool leads_here = is_gruu(uri);
    if (!ip_addr_is_any(target.addr)) {
        if (leads_here)
            return;
        call_.note_function("process_routing", "Updated remote target: %#a:%u", target.addr,
                            target.port);
        return client.set_addr_port({target.addr, port_or_present(target.port)});
    }
    if (!target.has_host())
        return;
    const sip_host_cache::entry* known = sip_host_cache::instance().find_addr(target.host);
    if (!known) {
        look_up(target);
        return;
    }
    if (leads_here)
        return;
    const sip_socket_addr found{known->addr,
                                port_or_present(target.port ? target.port : known->port)};
    call_.note_function("process_routing", "Updated remote target: %s:%u (%a)", target.host,
                        found.port, found.addr);
    client.set_addr_port(found, target.host);
}

bool sip_call_route::look_up(const sip_target_uri& target) {
    named_port_ = target.port;
    return sip_begin_lookup(call_.provider, call_, target.host,
                            !call_.sig_app.has(sip_option::closed_federation));
}

std::optional<sip_socket_addr>
sip_call_route::on_lookup_result(const dns_event_query_result& answer,
                                 const sip_dns_query_context& query) {
    sip_signaling& sig_app = call_.sig_app;
    const bool closed = call_.sig_app.has(sip_option::closed_federation);
    std::optional<sip_socket_addr> found =
        sip_continue_lookup(call_.provider, answer, query,
                            {.second = sip_lookup_rules::second_service::after_name_error,
                             .federation = sig_app.config.federation,
                             .recursion = !closed});
    if (!found)
        return {};
    if (ip_addr_is_any(found->addr) && !closed)
        call_.trace("sip_call::dns_result() Failed to resolve '%s'", query.name);
    sig_app.calls.lookup_ended(query.name, answer.result);
    if (named_port_)
        found->port = named_port_;
    return found;
}

void sip_call_route::switch_to(const sip_socket_addr& found, const text& host) {
    sip_client* client = call_.client();
    if (ip_addr_is_any(found.addr) || !client || client->registered())
        return;
    call_.note_function("dns_result", "Updated remote target: %#a:%u", found.addr, found.port);
    client->set_addr_port({found.addr, found.port ? found.port : client->remote().port}, host);
}

// ---- Our addresses

ip_addr sip_call_route::local_addr() {
    const sip_client* client = call_.client();
    const bool known = client && !ip_addr_is_any(client->local().addr);
    return known ? client->local().addr : call_.sig_app.addresses.local();
}

ip_addr sip_call_route::local_media_addr() {
    const sip_client* client = call_.client();
    const ip_addr& fixed = call_.provider.settings.fixed_media_addr;
    const ip_addr& peer = client ? client->remote().addr : call_.sig_app.addresses.server().addr;
    const ip_addr local = ip_addr_is_any(fixed) ? call_.provider.get_local_addr(peer).addr : fixed;
    call_.note("sip_call::get_local_media_addr() fixed_media_addr=%a local_media_addr=%a", fixed,
               local);
    return local;
}

} // namespace tarv_os
