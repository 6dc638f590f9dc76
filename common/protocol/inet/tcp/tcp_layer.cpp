#include "common/protocol/inet/tcp/tcp_layer.h"

#include "common/os/debug.h"
#include "common/protocol/inet/core/checksum.h"
#include "common/protocol/inet/core/packet_head.h"
#include "common/protocol/inet/core/tcp_event.h"
#include "common/protocol/inet/tcp/tcp_socket.h"

namespace tarv_os {

std::unique_ptr<ip_user> tcp_layer_create(ip_api& api, serial& stack) {
    return std::make_unique<tcp_layer>(api, stack);
}

tcp_layer::tcp_layer(ip_api& api, serial& stack)
    : socket_layer("TCP", ip_protocol::tcp, api, stack) {}

socket* tcp_layer::create_socket(socket_type, uint32_t options, const char* name, bool trace) {
    return keep(std::make_unique<tcp_socket>(*this, options, name, trace));
}

void tcp_layer::log(tcp_socket& socket, const char* what, const socket_key& ends) {
    if (settings_.logs_connections)
        api.get_log().connection(socket, what, ends);
}

// ---- Options

tcp_settings tcp_layer::read_settings(arguments args) {
    tcp_settings read{.logs_connections = str::args_value(args, "/tcp-log") != nullptr};
    if (const auto seconds = number_option(args, "/tcp-prio-keepalive"))
        read.signalling_keep_alive.ticks = std::clamp(*seconds, 1u, 1000u) * ticks_per_second;
    if (const auto misses = number_option(args, "/tcp-prio-missalive"))
        read.signalling_keep_alive.misses = std::clamp(*misses, 2u, 1000u);
    if (const auto size = number_option(args, "/tcp-bs"))
        read.buffer = read.nat_buffer = std::min<uint32_t>(*size, INT32_MAX / 2);
    for (const auto& [name, buffer] :
         {std::pair("/tcp-bs-small", &read.buffer), std::pair("/tcp-bs-large", &read.nat_buffer)})
        if (const auto size = number_option(args, name); size >= 2048u && size <= 131072u)
            *buffer = *size;
    if (const auto backlog = number_option(args, "/tcp-backlog"); backlog >= 20u)
        read.backlog = *backlog;
    return read;
}

void tcp_layer::configure_nat(uint32_t base, uint32_t size) {
    const bool valid = size >= 4 && size <= 4096 && base >= 2048 && base <= 65536 - size;
    nat_ports_ = valid ? port_range(base, base + size - 1) : port_range();
    report_range(ip_alarm::tcp_nat_range, "Invalid NAT port base/range", !valid && (base || size),
                 base, size);
    publish_nat_range(nat_ports_);
}

void tcp_layer::config(arguments args) {
    trace = str::args_value(args, "/tcp-trace");
    trace_all_packets_ = str::args_value(args, "/ip-trace");
    settings_ = read_settings(args);
    configure_nat(number_option(args, "/tcp-nat-base").value_or(0),
                  number_option(args, "/tcp-nat-range").value_or(0));
    debug::printf("tcp.%c - ports tcp %u..%u nat %u..%u", is_ip6 ? '6' : '4', ports_.low(),
                  ports_.high(), nat_ports_.low(), nat_ports_.high());
}

// ---- Tables

uint16_t tcp_layer::choose_port(const tcp_socket& socket) {
    const bool nat = socket.has_option(socket_option::nat) && !nat_ports_.empty();
    port_range& range = nat ? nat_ports_ : ports_;
    const socket_table& table = table_for(socket);
    socket_key key = socket.key();
    const bool connects_here = socket.local_addr == socket.remote_addr;
    const uint16_t port = range.next_free([&](uint16_t candidate) {
        key.local_port = candidate;
        const bool connects_to_itself = connects_here && candidate == socket.remote_port;
        return nat == nat_ports_.contains(candidate) && !connects_to_itself && !table.find(key);
    });
    if (!port)
        api.get_log().out_of_ports(nat ? ip_alarm::out_of_tcp_nat_ports
                                       : ip_alarm::out_of_tcp_ports,
                                   nat ? "TCP-NAT" : "TCP", range.low(), range.high());
    return port;
}

void tcp_layer::enter(tcp_socket& socket) {
    socket_table& table = table_for(socket);
    if (auto* holder = static_cast<tcp_socket*>(table.find(socket.key()))) {
        if (!holder->only_lingers())
            return api.get_log().bind_error(ip_alarm::tcp_bind_error, "TCP", socket, socket.user());
        delete_socket(*holder);
    }
    table.enter(socket);
}

// Limits lingering connections, because any peer can open and close them quickly.
void tcp_layer::add_lingering(tcp_socket& socket) {
    constexpr size_t most_lingering = 4096;
    lingering_.put_tail(socket);
    if (lingering_.count() > most_lingering)
        delete_socket(*lingering_.first());
}

void tcp_layer::address_removed(const ip_addr& address) {
    if (ip_addr_is_any(address))
        return;
    for (ip_socket* socket : sockets_.holders())
        if (socket->local_addr == address)
            static_cast<tcp_socket*>(socket)->abort(socket_event_shutdown::lost);
}

// ---- Incoming segments

tcp_socket* tcp_layer::connection_for(const ip_arrival& arrival, const socket_key& ends) const {
    socket_key on_interface = ends;
    on_interface.if_num = arrival.if_num;
    ip_socket* found = arrival.outside ? nat_sockets_.find_first({on_interface, ends}) : nullptr;
    return static_cast<tcp_socket*>(found ? found : sockets_.find_first({on_interface, ends}));
}

tcp_socket* tcp_layer::listener_for(const ip_arrival& arrival, uint16_t port) const {
    const bool is_for_device = !arrival.routed_if;
    ip_socket* found = nullptr;
    if (is_for_device) {
        const socket_key for_peer{.local_port = port, .remote_addr = arrival.src};
        const socket_key on_interface{.local_port = port, .if_num = arrival.if_num};
        found = sockets_.find_first({for_peer, on_interface, {port, arrival.dst}, {port}});
        if (!found && arrival.outside)
            found = nat_sockets_.find_first({on_interface, {port, arrival.dst}, {port}});
    }
    if (!found && (is_for_device || arrival.outside))
        found = catch_all;
    auto* socket = static_cast<tcp_socket*>(found);
    return socket && socket->listener().is_listening() ? socket : nullptr;
}

void tcp_layer::data_in(const ip_arrival& arrival, packet data) {
    mib_.count(tcp_mib::in_segments);
    tcp_segment segment;
    if (!look_header<tcp_header>(data, segment) ||
        ((segment.checksum || is_ip6) &&
         pseudo_header{is_ip6, arrival.src, arrival.dst, ip_protocol::tcp}.checksum(data)))
        return mib_.count(tcp_mib::in_errors);

    const socket_key ends{segment.dst_port, arrival.dst, 0, segment.src_port, arrival.src};
    tcp_socket* connection = connection_for(arrival, ends);
    if (connection && connection->may_be_replaced_by(segment))
        connection = nullptr;
    if (connection && traces_packets_of(*connection))
        trace_received(ends, data);
    data.drop_head(segment.length);
    segment.data = std::move(data);
    if (connection)
        return connection->input(std::move(segment));
    if (tcp_socket* socket = listener_for(arrival, ends.local_port))
        return socket->listener().queue({ends, !arrival.routed_if, std::move(segment)});
    trace("tcp no socket found");
    refuse(ends, segment);
}

// ---- Outgoing segments

packet tcp_layer::encode(const socket_key& ends, tcp_segment segment) const {
    segment.src_port = ends.local_port;
    segment.dst_port = ends.remote_port;
    packet bytes = std::move(segment.data);
    put_header<tcp_header>(bytes, segment, room_for_lower_headers);
    const pseudo_header pseudo{is_ip6, ends.local_addr, ends.remote_addr, ip_protocol::tcp};
    store_checksum(bytes, tcp_header::checksum_offset, pseudo.checksum(bytes));
    return bytes;
}

void tcp_layer::transmit(const tcp_socket& socket, tcp_segment segment) {
    packet bytes = encode(socket.key(), std::move(segment));
    if (traces_packets_of(socket))
        trace_sent(socket.key(), bytes);
    send_bound(tcp_event_out{static_cast<int16_t>(socket.if_num), socket.priority(),
                             socket.local_addr, socket.remote_addr, std::move(bytes)});
}

void tcp_layer::refuse(const socket_key& ends, const tcp_segment& segment) {
    if (segment.rst)
        return;
    mib_.count_reset();
    const int counted = segment.data.length() + (segment.syn || segment.fin);
    send_bound(tcp_event_out{.priority = ip_priority_top,
                             .src = ends.local_addr,
                             .dst = ends.remote_addr,
                             .data = encode(ends, tcp_reset_for(segment, counted))});
}

} // namespace tarv_os
