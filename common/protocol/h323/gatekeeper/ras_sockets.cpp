#include "common/protocol/h323/gatekeeper/ras_sockets.h"

#include "common/protocol/h323/h225/q931.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_socket.h"
#include "common/protocol/h323/ras/ras_discovery.h"

namespace tarv_os {

ras_sockets::~ras_sockets() {
    for (const opened& each : all_)
        owner_.send(each.ip.get(), serial_event_close{.closing = each.datagrams});
}

void ras_sockets::open() {
    const h323_options& options = provider_.options();
    socket_provider* ip4 = provider_.sockets(h323_transport::tcp);
    socket_provider* ip6 = provider_.sockets(h323_transport::tcp6);
    transport_address discovery6 = ras_discovery_address;
    discovery6.ip.bytes[10] = discovery6.ip.bytes[11] = 0; // IPv4-compatible

    open(ip4, "RAS-D", ras_discovery_address);
    open(ip6, "RAS-D", discovery6);
    ras_ = open(ip4, "RAS", {.port = options.ras_port});
    ras6_ = open(ip6, "RAS", {.port = h323_ras_port});
    if (options.ras_port_alt)
        open(ip4, "RAS-ALT", {.port = options.ras_port_alt});
}

socket* ras_sockets::open(socket_provider* ip, const char* name, const transport_address& at) {
    socket* made = ip ? ip->create_socket(socket_type::datagram, socket_option::priority1, owner_,
                                          0, name, owner_.trace)
                      : nullptr;
    if (!made)
        return nullptr;
    all_.push_back({made, ip});
    owner_.send(*made, socket_event_bind{.addr = at.ip, .port = at.port});
    owner_.send(*made, socket_event_connect{});
    return made;
}

void ras_sockets::receive_next(const serial* from) {
    for (const opened& each : all_)
        if (each.datagrams == from)
            owner_.send(*each.datagrams, socket_event_recv{});
}

packet ras_sockets::encode(uint16_t number, const ras_body& body,
                           const h235_credentials& credentials) const {
    return ras_encode(number, body, credentials, owner_.trace);
}

void ras_sockets::send(const ras_path& path, packet message) {
    if (!message)
        return;
    if (!path.connection)
        return send_datagram(path, std::move(message));
    if (h323_socket* connection = provider_.find_connection(path.connection))
        connection->send_tpkt(q931_with_ras(std::move(message), provider_.options().h225_trace));
}

ip_addr ras_sockets::own_address(const ip_addr& peer) const {
    socket_provider* ip = provider_.sockets(h323_transport_to(peer));
    return ip ? owner_.ask(*ip, socket_event_get_local_addr{.remote_addr = peer}).addr : ip_addr{};
}

void ras_sockets::send_datagram(const ras_path& path, packet message) {
    const auto& [remote, local, connection] = path;
    socket* from = ip_addr_is_v4_mapped(remote.ip) ? ras_ : ras6_;
    if (local.port)
        owner_.send(from, socket_event_sendfromto{local.ip, remote.ip, local.port, remote.port,
                                                  std::move(message)});
    else
        owner_.send(from, socket_event_sendto{remote.ip, remote.port, std::move(message)});
}

} // namespace tarv_os
