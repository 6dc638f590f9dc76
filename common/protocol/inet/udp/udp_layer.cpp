#include "common/protocol/inet/udp/udp_layer.h"

#include "common/lib/document/xml.h"
#include "common/os/debug.h"
#include "common/protocol/inet/core/checksum.h"
#include "common/protocol/inet/core/packet_head.h"
#include "common/protocol/inet/udp/udp_socket.h"

namespace tarv_os {

namespace {

struct udp_header {
    static constexpr int size = 8;
    static constexpr int checksum_offset = 6;
    uint16_t src_port = 0;
    uint16_t dst_port = 0;
    uint16_t length = 0;   // length including the header
    uint16_t checksum = 0; // 0 if the sender computed no checksum

    bool read(byte_reader& in) {
        return in.u16(src_port) && in.u16(dst_port) && in.u16(length) && in.u16(checksum);
    }
    void write(byte_writer& out) const {
        out.u16(src_port).u16(dst_port).u16(length).u16(checksum);
    }
};

} // namespace

std::unique_ptr<ip_user> udp_layer_create(ip_api& api, serial& stack) {
    return std::make_unique<udp_layer>(api, stack);
}

udp_layer::udp_layer(ip_api& api, serial& stack)
    : socket_layer("UDP", ip_protocol::udp, api, stack) {}

socket* udp_layer::create_socket(socket_type type, uint32_t options, const char* name, bool trace) {
    return keep(std::make_unique<udp_socket>(*this, type, options, name, trace));
}

// ---- Ports

void udp_layer::config(arguments args) {
    const auto number = [&](const char* name) { return number_option(args, name).value_or(0); };
    trace = str::args_value(args, "/udp-trace");
    trace_all_packets_ = str::args_value(args, "/ip-trace");
    ports_ = {lowest_port, highest_port};
    configure_rtp(number_option(args, "/rtp-base").value_or(lowest_rtp_port), number("/rtp-range"));
    configure_nat(number("/udp-nat-base"), number("/udp-nat-range"));
    publish_nat_range(nat_ports_);
    debug::printf("udp.%c - ports udp %i..%i rtp %i..%i nat %i..%i", is_ip6 ? '6' : '4',
                  ports_.low(), ports_.high(), rtp_ports_.low(), rtp_ports_.high(),
                  nat_ports_.low(), nat_ports_.high());
}

void udp_layer::configure_rtp(uint32_t base, uint32_t size) {
    const size_t low = rounded_up(base, 2), even_size = rounded_up(size, 2);
    const bool valid = low >= lowest_port && low + even_size <= highest_port && even_size >= 128 &&
                       even_size <= 16384;
    rtp_ports_ =
        valid ? port_range(low, low + even_size) : port_range(lowest_rtp_port, highest_rtp_port);
    rtp_error_ = !valid && size;
    report_range(ip_alarm::rtp_range, "Invalid UDP-RTP port base/range", rtp_error_, base, size);
}

void udp_layer::configure_nat(uint32_t base, uint32_t size) {
    const uint64_t high = uint64_t{base} + size;
    const bool valid = base >= lowest_port && high <= highest_port &&
                       (high < rtp_ports_.low() || base > rtp_ports_.high());
    nat_ports_ = valid ? port_range(base, high) : port_range();
    nat_error_ = !valid && size;
    report_range(ip_alarm::udp_nat_range, "Invalid UDP-NAT port base/range", nat_error_, base,
                 size);
}

uint16_t udp_layer::choose_port(const udp_socket& socket) {
    const socket_table& table = table_for(socket);
    const auto is_free = [&](uint16_t port) {
        return !nat_ports_.contains(port) && !table.has_local_port(port);
    };
    if (socket.is_rtp) {
        if (const uint16_t port = rtp_ports_.next_free(is_free, 2))
            return port;
        api.get_log().out_of_ports(ip_alarm::out_of_rtp_ports, "UDP-RTP", rtp_ports_.low(),
                                   rtp_ports_.high());
    }
    const uint16_t port = ports_.next_free([&](uint16_t port) {
        return !rtp_ports_.contains(port) && !(socket.is_rtp && port % 2) && is_free(port);
    });
    if (!port)
        api.get_log().out_of_ports(ip_alarm::out_of_udp_ports, "UDP", ports_.low(), ports_.high());
    return port;
}

// ---- Datagrams

void udp_layer::send_datagram(const udp_socket& socket, socket_key ends, packet data) {
    const int length = udp_header::size + data.length();
    if (ip_addr_is_any(ends.remote_addr) || length > ip_max_length)
        return;
    if (ip_addr_is_any(ends.local_addr) && !socket.if_num) {
        const auto route = api.rt_info(ends.remote_addr, route_query::source);
        if (!route)
            return;
        ends.local_addr = route->local_addr;
    }
    put_header(data, udp_header{ends.local_port, ends.remote_port, static_cast<uint16_t>(length)},
               room_for_lower_headers);
    if (is_ip6 || !socket.has_option(socket_option::no_chksum)) {
        const uint16_t checksum =
            pseudo_header{is_ip6, ends.local_addr, ends.remote_addr, ip_protocol::udp}.checksum(
                data);
        store_checksum(data, udp_header::checksum_offset, checksum ? checksum : 0xffff);
    }
    if (traces_packets_of(socket))
        trace_sent(ends, data);
    api.send({.if_num = socket.if_num,
              .src = ends.local_addr,
              .dst = ends.remote_addr,
              .protocol = ip_protocol::udp,
              .priority = socket.priority()},
             std::move(data));
    ++counters_[out_datagrams];
}

// Checks length and checksum, and cuts off bytes after the length.
bool udp_layer::check_and_trim(const ip_arrival& arrival, uint16_t length, uint16_t checksum,
                               packet& data) {
    if (length < udp_header::size || length > data.length())
        return false;
    data.drop_tail(data.length() - length);
    return !checksum ||
           !pseudo_header{is_ip6, arrival.src, arrival.dst, ip_protocol::udp}.checksum(data);
}

udp_socket* udp_layer::receiver_of(const ip_arrival& arrival, const socket_key& ends) const {
    if (arrival.routed_if)
        return static_cast<udp_socket*>(arrival.outside ? catch_all : nullptr);
    const uint16_t port = ends.local_port;
    const socket_key connected{port, ends.local_addr, 0, ends.remote_port, ends.remote_addr};
    auto* found = static_cast<udp_socket*>(
        sockets_.find_first({{port},
                             {port, ends.local_addr},
                             connected,
                             {.local_port = port, .if_num = arrival.if_num}}));
    if (found && found->is_listening())
        if (ip_socket* accepted = sockets_.find(connected))
            found = static_cast<udp_socket*>(accepted);
    if (found && !(arrival.outside && found->has_option(socket_option::no_nat_datagrams)))
        return found;
    ip_socket* translated = arrival.outside ? nat_sockets_.find({port}) : nullptr;
    return static_cast<udp_socket*>(translated ? translated : catch_all);
}

void udp_layer::data_in(const ip_arrival& as_routed, packet data) {
    ip_arrival arrival = as_routed;
    if (arrival.dst == ip_addr::v4(255, 255, 255, 255) || ip_addr_is_multicast(arrival.dst))
        arrival.outside = false;
    udp_header header;
    if (!look_header(data, header) ||
        !check_and_trim(arrival, header.length, header.checksum, data)) {
        ++counters_[in_errors];
        return;
    }
    const socket_key ends{header.dst_port, arrival.dst, arrival.if_num, header.src_port,
                          arrival.src};
    udp_socket* receiver = receiver_of(arrival, ends);
    if (receiver ? traces_packets_of(*receiver) : trace_all_packets_)
        trace_received(ends, data);
    if (!receiver) {
        trace("udp no socket found: %u->%u %#a:%u->%#a:%u %s", arrival.if_num, arrival.routed_if,
              arrival.src, header.src_port, arrival.dst, header.dst_port,
              arrival.outside ? "do_nat" : "");
        ++counters_[no_ports];
        return;
    }
    data.drop_head(udp_header::size);
    udp_data datagram{ends, std::move(data), !arrival.routed_if, arrival.outside};
    for (ip_socket* sharer : table_for(*receiver).sharers_of(*receiver))
        static_cast<udp_socket*>(sharer)->receive(datagram);
    receiver->receive(std::move(datagram));
    ++counters_[in_datagrams];
}

// ---- Administration

void udp_layer::xml_info(xml_io& xml, int32_t parent) const {
    const xml_io::index ports = xml.add_tag(parent, "udp-ports");
    xml.add_attrib_unsigned(ports, "udp-low", ports_.low());
    xml.add_attrib_unsigned(ports, "udp-high", ports_.high());
    xml.add_attrib_unsigned(ports, "rtp-low", rtp_ports_.low());
    xml.add_attrib_unsigned(ports, "rtp-high", rtp_ports_.high());
    xml.add_attrib_unsigned(ports, "nat-low", nat_ports_.low());
    xml.add_attrib_unsigned(ports, "nat-high", nat_ports_.high());
    if (rtp_error_)
        xml.add_attrib(ports, "rtp-error", "Invalid RTP port range!");
    if (nat_error_)
        xml.add_attrib(ports, "nat-error", "Invalid NAT port range!");
}

std::optional<mib_binding> udp_layer::mib_lookup(const mib_request& request) const {
    return request.code == counters_.code() ? counters_.lookup(request) : std::nullopt;
}

} // namespace tarv_os
