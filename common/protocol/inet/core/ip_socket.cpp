#include "common/protocol/inet/core/ip_socket.h"

#include "common/protocol/inet/core/socket_layer.h"

namespace tarv_os {

ip_socket::ip_socket(socket_layer& layer, uint32_t options, const char* name, bool traces_packets)
    : socket(name, mem_stamp_of_block(this), layer.trace, layer.owner()),
      traces_packets(traces_packets), layer_(layer) {
    this->options = options;
}

ip_socket::~ip_socket() {
    layer_.resign_catch_all(*this);
}

void ip_socket::set_ends(const socket_key& ends) {
    local_addr = ends.local_addr;
    local_port = ends.local_port;
    remote_addr = ends.remote_addr;
    remote_port = ends.remote_port;
}

bool ip_socket::binds_by_route(const socket_event_bind& e) const {
    return std::ranges::all_of(e.addr.bytes, [](uint8_t byte) { return byte == 0xff; }) &&
           !if_num && !ip_addr_is_any(e.peer_addr);
}

void ip_socket::use_source_towards(const ip_addr& peer) {
    if (const auto route = layer_.api.rt_info(peer, route_query::source))
        local_addr = route->local_addr;
}

socket_event_bind_if_result ip_socket::bind_to_interface(const socket_event_bind_if& e) {
    const std::string_view wanted = interface_name(e.if_name);
    const ip_if_info found = layer_.api.get_if(wanted, e.addr);
    if_num = found.if_num;
    if (if_num && !wanted.empty())
        local_addr = found.addr;
    return {.if_num = if_num, .addr = found.addr};
}

} // namespace tarv_os
