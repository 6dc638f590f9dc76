#include "common/protocol/inet/ip4/icmp.h"

#include "common/os/debug.h"
#include "common/protocol/inet/core/checksum.h"
#include "common/protocol/inet/core/packet_head.h"

namespace tarv_os {

// ---- Sockets

static uint16_t next_echo_identifier() {
    static uint16_t last = 0;
    return last = last == 0xffff ? 1 : last + 1;
}

ip4_icmp_socket::ip4_icmp_socket(ip4_icmp& icmp, const char* name, module_entity* owner)
    : socket(name, 0, false, owner), icmp_(icmp), identifier_(next_echo_identifier()),
      sequence_(static_cast<uint16_t>(kernel::get_random())) {}

void ip4_icmp_socket::serial_event(serial*, event& e) {
    using s = ip4_icmp_socket;
    dispatch<&s::on_connect, &s::on_echo, &s::on_send, &s::on_default_answer>(*this, e);
}

void ip4_icmp_socket::on_connect(socket_event_connect& e) {
    remote_addr = ip4_addr::of(e.addr).mapped();
    if (!ip_addr_is_any(remote_addr))
        return;
    if (icmp_.recv_any_ && icmp_.recv_any_ != this)
        debug::printf("ASSERT: %s", "icmp_recv_any in use");
    icmp_.recv_any_ = this;
}

void ip4_icmp_socket::on_echo(icmp_socket_event_echo& e) {
    const ip4_addr dst = ip4_addr::of(remote_addr);
    if (dst && icmp_.routes_.lookup(dst))
        icmp_.send(icmp_header::echo(icmp_type::echo, identifier_, ++sequence_), {}, dst, e.ttl,
                   std::move(e.data));
}

void ip4_icmp_socket::on_send(icmp_socket_event_send& e) {
    icmp_.send_whole(ip4_addr::of(e.src_addr), ip4_addr::of(e.dst_addr), e.ttl, std::move(e.data));
}

void ip4_icmp_socket::on_default_answer(icmp_socket_event_default_answer& e) {
    icmp_.treat_by_default(ip4_addr::of(e.src_addr), ip4_addr::of(e.dst_addr), std::move(e.data));
}

socket& ip4_icmp::create_socket(const char* name, module_entity* owner) {
    auto made = std::make_unique<ip4_icmp_socket>(*this, name, owner);
    const uint16_t identifier = made->identifier_;
    return *sockets_.emplace(identifier, std::move(made))->second;
}

void ip4_icmp::close_socket(const serial* closing) {
    if (closing == recv_any_)
        recv_any_ = nullptr;
    std::erase_if(sockets_, [&](const auto& entry) { return entry.second.get() == closing; });
}

// ---- Incoming messages

bool ip4_icmp::count_type(uint8_t direction, uint8_t type) {
    static constexpr uint8_t counted[] = {3, 11, 12, 4, 5, 8, 0, 13, 14, 17, 18};
    const auto found = std::ranges::find(counted, type);
    if (found == std::end(counted))
        return false;
    ++counters_.icmp[static_cast<uint8_t>(direction + 2 + (found - counted))];
    return true;
}

// The socket whose last request the message answers.
ip4_icmp_socket* ip4_icmp::asker_of(const icmp_header& header, const ip_addr& src,
                                    const packet& message) const {
    icmp_header echo = header;
    if (header.type == icmp_type::time_exceeded) {
        packet quoted = message;
        quoted.drop_head(icmp_header::size + ip4_header::plain_size);
        if (!look_header(quoted, echo) || echo.type != icmp_type::echo)
            return nullptr;
    }
    for (auto [at, end] = sockets_.equal_range(echo.identifier()); at != end; ++at)
        if (ip4_icmp_socket& socket = *at->second;
            &socket != recv_any_ && socket.sequence_ == echo.sequence() &&
            (header.type != icmp_type::echo_reply || socket.remote_addr == src))
            return &socket;
    return nullptr;
}

void ip4_icmp::data_in(const ip_arrival& arrival, uint8_t ttl, packet message) {
    if (internet_checksum(message))
        return debug::printf("ipproc: icmp chksum failed");
    ++counters_.icmp[ip4_counters::icmp_in];
    icmp_header header;
    const bool about_echo =
        look_header(message, header) &&
        (header.type == icmp_type::echo_reply || header.type == icmp_type::echo ||
         header.type == icmp_type::time_exceeded);
    ip4_icmp_socket* asker = about_echo ? asker_of(header, arrival.src, message) : nullptr;
    if (asker && header.type == icmp_type::echo_reply) {
        message.drop_head(icmp_header::size);
        asker->send_bound(icmp_socket_echo_resp{std::move(message), ttl});
    } else if (asker && header.type == icmp_type::time_exceeded) {
        asker->send_bound(icmp_socket_ttl_ex{arrival.src});
    } else if (about_echo && !asker && arrival.outside && recv_any_) {
        recv_any_->send_bound(icmp_socket_event_packet{arrival.routed_if != 0, arrival.src,
                                                       arrival.dst, ttl, std::move(message)});
    } else {
        treat_by_default(ip4_addr::of(arrival.src), specific_destination(arrival),
                         std::move(message));
    }
}

// The source address of an answer. A broadcast, even one of another link's subnet, is answered from
// the interface that has received it (RFC 1122, section 3.2.2.6).
ip4_addr ip4_icmp::specific_destination(const ip_arrival& arrival) const {
    const ip4_addr dst = ip4_addr::of(arrival.dst);
    const netif* from = interfaces_.at(arrival.if_num);
    const auto has_as_broadcast = [&](const netif* interface) {
        return interface->ip.is_subnet_broadcast(dst);
    };
    const bool to_all =
        dst.is_broadcast() ||
        (!interfaces_.has_address(dst) && std::ranges::any_of(interfaces_.all(), has_as_broadcast));
    return from && to_all ? from->ip.addr() : dst;
}

void ip4_icmp::treat_by_default(ip4_addr src, ip4_addr dst, packet message) {
    icmp_header header;
    if (!take_header(message, header) || !count_type(ip4_counters::icmp_in, header.type))
        ++counters_.icmp[ip4_counters::icmp_in_errors];
    else if (header.type == icmp_type::echo)
        send({icmp_type::echo_reply, 0, header.parameter}, dst, src, 0, std::move(message));
}

// ---- Outgoing messages

void ip4_icmp::send_error(const icmp_header& error, ip4_addr from, ip4_header about, packet data) {
    about.options.clear();
    send(error, from, about.src, 0, about.before(std::move(data)));
}

void ip4_icmp::send(const icmp_header& header, ip4_addr src, ip4_addr dst, uint8_t ttl,
                    packet data) {
    if (dst.is_multicast() || src.is_multicast())
        return;
    put_header(data, header);
    store_checksum(data, icmp_header::checksum_offset, internet_checksum(data));
    ++counters_.icmp[ip4_counters::icmp_out];
    count_type(ip4_counters::icmp_out, header.type);
    if (const route_table::match route = routes_.lookup(dst); route && !src)
        src = dst.is_loopback() ? dst : interfaces_.source_for(route->if_num);
    output_.send({0, src.mapped(), dst.mapped(), ip_protocol::icmp, ttl, ip_priority_top},
                 std::move(data));
}

void ip4_icmp::send_whole(ip4_addr src, ip4_addr dst, uint8_t ttl, packet message) {
    if (const route_table::match route = routes_.lookup(dst))
        output_.send({route->if_num, (src ? src : interfaces_.source_for(route->if_num)).mapped(),
                      dst.mapped(), ip_protocol::icmp, ttl, ip_priority_top},
                     std::move(message));
}

} // namespace tarv_os
