#include "common/protocol/inet/core/socket_layer.h"

#include "common/lib/document/xml.h"
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/vars.h"

namespace tarv_os {

socket_layer::socket_layer(const char* name, uint8_t protocol, ip_api& api, serial& stack)
    : serial(stack, name, 0), api(api), is_ip6(api.is_ip6()), sockets_(is_ip6),
      nat_sockets_(is_ip6), protocol_(protocol) {
    bind(stack, 0);
}

// ---- Sockets

socket* socket_layer::keep(std::unique_ptr<ip_socket> socket) {
    ip_socket* kept = socket.get();
    owned_.emplace(kept, std::move(socket));
    return kept;
}

ip_socket* socket_layer::find_own(const serial* socket) const {
    const auto found = owned_.find(socket);
    return found == owned_.end() ? nullptr : found->second.get();
}

void socket_layer::close_socket(const serial* closing) {
    if (ip_socket* socket = find_own(closing); socket && socket->may_delete())
        delete_socket(*socket);
}

socket_table& socket_layer::table_for(const ip_socket& socket) {
    return socket.has_option(socket_option::nat) ? nat_sockets_ : sockets_;
}

void socket_layer::resign_catch_all(const ip_socket& socket) {
    if (catch_all == &socket)
        catch_all = nullptr;
}

packet socket_layer::list_sockets() const {
    packet list = packet::empty_packet();
    const auto add_line = [&](const char* label, const ip_socket& s) {
        list.put_tail(lib_string("%-25s %-2i %-45s %-45s\r\n",
                                 lib_string("%s(%s.%u)", label, s.name(), s.level()), s.if_num,
                                 lib_string("%#a:%u", s.local_addr, s.local_port),
                                 lib_string("%#a:%u", s.remote_addr, s.remote_port)));
    };
    for (const ip_socket* socket : sockets_.holders())
        add_line(name(), *socket);
    for (const ip_socket* socket : nat_sockets_.holders())
        add_line("NAT", *socket);
    if (catch_all)
        add_line("NAT", *catch_all);
    return list;
}

// ---- The packet trace

bool socket_layer::traces_packets_of(const ip_socket& socket) const {
    const bool carries_trace =
        protocol_ == ip_protocol::tcp && socket.has_option(socket_option::pcap);
    return (trace_all_packets_ || socket.traces_packets) && !carries_trace;
}

void socket_layer::trace_received(const socket_key& ends, const packet& bytes) const {
    debug::packet_trace({ends.remote_addr, ends.local_addr, protocol_, ends.remote_port,
                         ends.local_port, /*outgoing=*/false},
                        bytes);
}

// A packet to the device itself is traced when it arrives.
void socket_layer::trace_sent(const socket_key& ends, const packet& bytes) const {
    if (ends.local_addr != ends.remote_addr)
        debug::packet_trace({ends.local_addr, ends.remote_addr, protocol_, ends.local_port,
                             ends.remote_port, /*outgoing=*/true},
                            bytes);
}

// ---- Options

std::optional<uint32_t> socket_layer::number_option(arguments args, const char* name) {
    for (size_t value = args.size(); value-- > 1;)
        if (str::view(args[value - 1]) == name)
            return str::to_unsigned(args[value]);
    return {};
}

void socket_layer::report_range(ip_alarm alarm, const char* text, bool invalid, uint32_t base,
                                uint32_t size) {
    if (!invalid)
        return api.get_log().clear_alarm(0, alarm);
    xml_io details;
    const xml_io::index config = details.add_tag(xml_io::none, "config");
    details.add_attrib_unsigned(config, "base", base);
    details.add_attrib_unsigned(config, "range", size);
    api.get_log().raise_alarm(0, alarm, text, details.encode());
}

// Publishes the port range for the NAT service.
void socket_layer::publish_nat_range(const port_range& range) const {
    if (is_ip6 || !the_vars)
        return;
    const uint16_t ends[] = {static_cast<uint16_t>(range.low()),
                             static_cast<uint16_t>(range.high())};
    the_vars->create("IP0", lib_string("%s/NAT-RANGE", name()).c_str(), -1, {ends, sizeof ends},
                     vars_type::binary);
}

} // namespace tarv_os
