#include "test/unit/protocol/inet/frames.h"

#include "common/protocol/inet/core/checksum.h"
#include "common/protocol/inet/ip4/ethernet/arp.h"
#include "common/protocol/inet/ip6/ip6_fragments.h"

namespace tarv_os {

// ---- Building frames

static bool has_ip6_ends(const frame_ends& ends) {
    return str::contains(ends.src, ":");
}

static std::string framed(const ethernet_header& header, packet data) {
    put_header(data, header);
    return data.str();
}

std::string ip4_frame(const ip4_header& header, std::string_view payload) {
    return framed({frame_ends{}.to, neighbour_mac, ether_type::ip4},
                  header.before(packet(payload)));
}

std::string ip_frame(const frame_ends& ends, uint8_t protocol, std::string_view payload) {
    if (has_ip6_ends(ends))
        return framed(
            {ends.to, ends.from, ether_type::ip6},
            ip6_header{0, 0, 0, protocol, ends.ttl, addr_of(ends.src), addr_of(ends.dst)}.before(
                packet(payload)));
    const ip4_header header{.ttl = ends.ttl,
                            .protocol = protocol,
                            .src = ip4_addr::parse(ends.src),
                            .dst = ip4_addr::parse(ends.dst)};
    return framed({ends.to, ends.from, ether_type::ip4}, header.before(packet(payload)));
}

std::string checksummed_frame(const frame_ends& ends, uint8_t protocol, packet message,
                              int offset) {
    const ip_addr src = addr_of(ends.src), dst = addr_of(ends.dst);
    store_checksum(message, offset,
                   protocol == ip_protocol::icmp
                       ? internet_checksum(message)
                       : pseudo_header{has_ip6_ends(ends), src, dst, protocol}.checksum(message));
    return ip_frame(ends, protocol, message.str());
}

std::string udp_frame(const frame_ends& ends, uint16_t src_port, uint16_t dst_port,
                      std::string_view data) {
    std::vector<uint8_t> bytes;
    byte_writer(bytes).u16(src_port).u16(dst_port).u16(8 + data.size()).u16(0).bytes(data);
    return checksummed_frame(ends, ip_protocol::udp, packet(bytes), 6);
}

std::string tcp_frame(const frame_ends& ends, const tcp_header& header, std::string_view data) {
    packet segment(data);
    put_header(segment, header);
    return checksummed_frame(ends, ip_protocol::tcp, segment, tcp_header::checksum_offset);
}

std::string icmp_frame(const frame_ends& ends, const icmp_header& header, std::string_view body) {
    packet message(body);
    put_header(message, header);
    return checksummed_frame(ends, has_ip6_ends(ends) ? ip_protocol::icmp6 : ip_protocol::icmp,
                             message, icmp_header::checksum_offset);
}

std::string nd_frame(const char* src, const char* dst, const nd_message& message) {
    return icmp_frame({src, dst, icmp6_hop_limit}, message.header(), message.body().str());
}

std::string arp_frame(uint16_t operation, const char* sender, const char* target,
                      const mac_addr& from) {
    packet message;
    put_header(message,
               arp_message{operation, from, ip4_addr::parse(sender), {}, ip4_addr::parse(target)});
    return framed({mac_broadcast, from, ether_type::arp}, message);
}

// ---- Describing frames

static std::string text_of_transport(uint8_t protocol, packet data) {
    icmp_header icmp;
    transport_ports ports;
    tcp_header tcp;
    if ((protocol == ip_protocol::icmp || protocol == ip_protocol::icmp6) &&
        look_header(data, icmp))
        return lib_string("icmp %u/%u%s", icmp.type, icmp.code,
                          icmp.parameter ? lib_string(" %x", icmp.parameter) : "");
    if (protocol == ip_protocol::igmp && look_header(data, icmp))
        return lib_string("igmp %x", icmp.type);
    if (protocol == ip_protocol::udp && look_header(data, ports))
        return lib_string("udp %u>%u", ports.src, ports.dst);
    if (protocol == ip_protocol::tcp && look_header(data, tcp))
        return lib_string("tcp %s%s%s%s seq %u ack %u len %u", tcp.syn ? "S" : "",
                          tcp.fin ? "F" : "", tcp.rst ? "R" : "", tcp.ack ? "." : "", tcp.seq.value,
                          tcp.ack_seq.value, data.length() - tcp.length);
    return lib_string("protocol %u", protocol);
}

static std::string text_of_arp(const ethernet_header& link, const packet& data) {
    arp_message arp;
    look_header(data, arp);
    return (arp.operation == arp.request ? "who has " + arp.target.str()
                                         : arp.sender.str() + " is here") +
           (link.dst == mac_broadcast ? " to all" : "");
}

static std::string text_of_ip4(packet data) {
    ip4_header ip;
    look_header(data, ip);
    data.drop_head(ip.length());
    return ip.src.str() + ">" + ip.dst.str() + " " +
           (ip.is_fragment()
                ? lib_string("%u@%u%s", data.length(), ip.offset, ip.more_fragments ? "+" : "")
                : text_of_transport(ip.protocol, data));
}

static std::string text_of_ip6(packet data) {
    ip6_header ip;
    take_header(data, ip);
    const std::string ends = lib_string("%a>%a ", ip.src, ip.dst);
    if (ip6_fragment_header place; ip.next_header == place.protocol && take_header(data, place))
        return ends + lib_string("%u@%u%s", data.length(), place.offset, place.more ? "+" : "");
    const std::string bytes = data.str();
    byte_reader in(bytes);
    icmp_header icmp;
    nd_message nd;
    if (ip.next_header != ip_protocol::icmp6 || !icmp.read(in) ||
        icmp.type < icmp6_type::router_solicitation)
        return ends + text_of_transport(ip.next_header, data);
    if (!has_icmp6_checksum(ip, data) || !nd.read_fixed(icmp, in) || nd.read_options(in))
        return ends + "malformed";
    std::string text = ends + nd.str();
    for (const nd_prefix& prefix : nd.prefixes)
        text += lib_string(" %a/%u", prefix.prefix, prefix.length);
    return text;
}

std::string sent_on(wired_port& port) {
    std::string text;
    for (const std::string& frame : port.take()) {
        packet data(frame);
        ethernet_header link;
        take_header(data, link);
        text += text.empty() ? "" : ", ";
        text += link.type == ether_type::arp   ? text_of_arp(link, data)
                : link.type == ether_type::ip4 ? text_of_ip4(data)
                                               : text_of_ip6(data);
    }
    return text;
}

} // namespace tarv_os
