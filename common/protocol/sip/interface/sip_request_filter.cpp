#include "common/protocol/sip/interface/sip_request_filter.h"

#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// True if `passes` accepts the address of the server, or an address of the proxy or its first
// alternative. A server that DNS no longer names counts while the interface is registered there: a
// provider may leave it running.
template <class Test>
static bool any_server_address(const sip_signaling& sig_app, Test passes) {
    if (passes(sig_app.addresses.server().addr))
        return true;
    for (const sip_reg* reg : sig_app.registrations.all())
        if (reg->is_served() && passes(reg->server.addr().addr))
            return true;
    for (const sip_host& host : std::span(sig_app.hosts.proxies()).first(2))
        for (const sip_socket_addr& proxy : host.addrs())
            if (passes(proxy.addr))
                return true;
    return false;
}

static bool is_near_server(const sip_signaling& sig_app, const ip_addr& peer) {
    return any_server_address(sig_app, [&](const ip_addr& addr) {
        return ip_addr_match_mask(peer, addr, sig_app.config.mask);
    });
}

bool sip_is_server(const sip_signaling& sig_app, const ip_addr& peer) {
    if (sig_app.config.voip_type == sip_voip_type::gateway && !ip_addr_is_any(sig_app.config.mask))
        return is_near_server(sig_app, peer);
    return any_server_address(sig_app, [&](const ip_addr& addr) { return addr == peer; }) ||
           (sig_app.config.registers() && sig_app.provider.is_local_addr(peer) &&
            sig_app.provider.is_local_addr(sig_app.addresses.server().addr));
}

bool sip_bypasses_server(const sip_signaling& sig_app, const ip_addr& peer) {
    return sig_app.config.registers() && sig_app.has(sip_option::direct_sig) &&
           !sip_is_server(sig_app, peer);
}

bool sip_accepts_sender(const sip_signaling& sig_app, const ip_addr& sender) {
    if (sig_app.config.registers())
        return sig_app.has(sip_option::direct_sig) || sip_is_server(sig_app, sender);
    if (sig_app.config.voip_type == sip_voip_type::gateway)
        return sig_app.config.federation || is_near_server(sig_app, sender);
    return sig_app.config.voip_type == sip_voip_type::enum_gateway;
}

// True if the domain begins with the host part of the URI. It need not be equal.
static bool is_for_domain(std::string_view request_uri, std::string_view domain) {
    const size_t at = request_uri.find('@');
    std::string_view host = at == request_uri.npos ? "" : request_uri.substr(at + 1);
    host = host.substr(0, host.find(':'));
    return str::utf8_casecmp(host, domain.substr(0, host.size())) == 0;
}

static bool gateway_accepts(const sip_signaling& gateway, const ip_addr& sender,
                            std::string_view request_uri) {
    gateway.provider.note("find_sig_app [%s.%u] federation=%u remote_filter:%a/%a sender=%a",
                          gateway.name(), gateway.level(), gateway.config.federation,
                          gateway.addresses.server().addr, gateway.config.mask, sender);
    if (gateway.calls.listeners().empty())
        return false;
    if (!gateway.config.federation && gateway.has(sip_option::local_domain_as_filter) &&
        !gateway.config.local_domain.empty() &&
        !is_for_domain(request_uri, gateway.config.local_domain))
        return false;
    return sip_accepts_sender(gateway, sender);
}

// Compares without parameters, because peers drop or reorder them.
static bool is_own_uri(const sip_signaling& sig_app, std::string_view uri) {
    const auto occurs = [&](std::string_view own) {
        return !own.empty() && str::contains(uri, own.substr(0, own.find(';')));
    };
    const sip_reg* reg = sig_app.registrations.current();
    return reg && (occurs(reg->identity.contact) || occurs(reg->identity.gruu));
}

static bool registration_accepts(sip_signaling& sig_app, const ip_addr& sender,
                                 std::string_view request_uri, sip_method method) {
    const sip_reg* primary = sig_app.registrations.primary();
    if (!sig_app.registrations.up() && !(primary && primary->is_served()))
        return false;
    sig_app.provider.note("find_sig_app [%s.%u] request_uri=%s contact_uri=%s", sig_app.name(),
                          sig_app.level(), request_uri, sig_app.addresses.contact());
    // The sender must be checked first: this may ask the IP stack, and scripts expect the question.
    if (sip_accepts_sender(sig_app, sender) &&
        (sig_app.config.voip_type == sip_voip_type::reg_gateway ||
         is_own_uri(sig_app, request_uri.substr(0, request_uri.find(';')))))
        return true;
    return method == sip_method::subscribe;
}

bool sip_accepts_request(sip_signaling& sig_app, const ip_addr& sender,
                         std::string_view request_uri, sip_method method) {
    if (sig_app.config.registers())
        return registration_accepts(sig_app, sender, request_uri, method);
    if (sig_app.config.voip_type == sip_voip_type::gateway)
        return gateway_accepts(sig_app, sender, request_uri);
    return sig_app.config.voip_type == sip_voip_type::enum_gateway;
}

} // namespace tarv_os
