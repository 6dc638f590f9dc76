#include "common/protocol/h323/call/call_route.h"

#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

// A gatekeeper accepts calls on any open connection to it, whatever its port.
static call_route route_to(h323_signaling& from, const transport_address& destination) {
    const h323_settings& settings = from.settings();
    call_route route{destination, settings.uses_tls()};
    if (!settings.keeps_connections() || settings.type == voip_type::registrar)
        return route;
    const bool to_gatekeeper = from.ras() && destination.ip == from.ras()->link().gatekeeper().ip;
    const auto to_host = [&](const h323_socket& each) { return each.peer().ip == destination.ip; };
    route.connection = from.connections().find(h323_socket::direction::out, [&](auto& each) {
        return to_gatekeeper ? each.is_kept() || to_host(each) : each.peer() == destination;
    });
    if (!route.connection && settings.policy == connection_policy::keep)
        route.connection = from.connections().find(h323_socket::direction::in, to_host);
    return route;
}

std::optional<call_route> call_route::direct(h323_signaling& from, const transport_address& named,
                                             context_t endpoint, call_data& call) {
    const h323_settings& settings = from.settings();
    const uint16_t usual_port = settings.peer_port ? settings.peer_port : h323_call_port;
    if (!ip_addr_is_any(named.ip))
        return route_to(from, {named.ip, named.port ? named.port : usual_port});

    h323_ras* gatekeeper = from.provider().gatekeeper();
    if (settings.type == voip_type::registrar && gatekeeper) {
        if (std::optional<gk_peer> peer = gatekeeper->calls().peer(from, endpoint)) {
            call.endpoint = endpoint;
            call.same_vendor = peer->same_vendor;
            call.peer_version = peer->version;
            call.credentials = std::move(peer->credentials);
            return call_route{peer->address, peer->tls, peer->connection};
        }
    }
    if (ip_addr_is_any(settings.address))
        return {};
    return route_to(from, {settings.address, usual_port});
}

std::optional<call_route> call_route::by_gatekeeper(h323_signaling& from, call_data& call) {
    ras_endpoint& ras = *from.ras();
    if (!ras.is_registered())
        return {};
    call.credentials = ras.call_credentials();
    call_route route = route_to(from, ras.link().gatekeeper());
    route.destination = ras.call_destination();
    return route;
}

} // namespace tarv_os
