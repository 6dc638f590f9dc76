#include "common/protocol/inet/ip6/icmp_socket.h"

#include "common/protocol/inet/ip6/nd/icmp6_message.h"

namespace tarv_os {

static uint16_t last_icmp_identifier = 0;

icmp_socket::icmp_socket(ip6_api& stack, const char* name, module_entity* owner, bool traced)
    : socket(name, 0, false, owner), stack_(stack), trace_(traced),
      identifier_(++last_icmp_identifier) {
    trace_("ip6:new icmp-socket (%i,%i)", identifier_, sequence_);
}

void icmp_socket::serial_event(serial*, event& e) {
    dispatch<&icmp_socket::on_connect, &icmp_socket::on_echo>(*this, e);
}

void icmp_socket::on_connect(socket_event_connect& e) {
    if (ip_addr_is_any(e.addr))
        return;
    remote_addr = e.addr;
    if (const auto route = stack_.rt_info(remote_addr, route_query::source))
        local_addr = route->local_addr;
}

void icmp_socket::on_echo(icmp_socket_event_echo& e) {
    ++sequence_;
    trace_("ip6:snd .icmp6 echoreq (%i,%i) packet=%x", identifier_, sequence_, 0);
    send_icmp6(stack_, {.src = local_addr, .dst = remote_addr, .ttl = e.ttl},
               icmp_header::echo(icmp6_type::echo, identifier_, sequence_),
               e.data.copy_head(ip_max_length - icmp_header::size), ip6_mark::of_icmp);
}

bool icmp_socket::asked(const icmp_header& echo) const {
    return echo.identifier() == identifier_ && echo.sequence() == sequence_;
}

void icmp_socket::on_reply(const icmp_header& echo, packet data) {
    trace_("ip6:rcv ..icmp6 echo reply sock (%i,%i)", echo.identifier(), echo.sequence());
    send_bound(icmp_socket_echo_resp{std::move(data)});
}

void icmp_socket::on_time_exceeded(const icmp_header& echo, const ip_addr& router) {
    trace_("ip6:rcv ..icmp6 err timex sock (%i,%i)", echo.identifier(), echo.sequence());
    send_bound(icmp_socket_ttl_ex{router});
}

socket& icmp_layer::create_socket(ip6_api& stack, const char* name, module_entity* owner,
                                  bool traced) {
    return *sockets_.emplace_back(std::make_unique<icmp_socket>(stack, name, owner, traced));
}

void icmp_layer::close_socket(const serial* closing) {
    sockets_.remove_if([&](const auto& socket) { return socket.get() == closing; });
}

void icmp_layer::receive(const ip6_header& header, packet message) {
    icmp_header echo;
    if (sockets_.empty() || !has_icmp6_checksum(header, message) || !take_header(message, echo))
        return;
    const bool is_reply = echo.type == icmp6_type::echo_reply;
    if (!is_reply) { // an error contains the packet that caused it
        message.drop_head(ip6_header::size);
        if (echo.type != icmp6_type::time_exceeded || !look_header(message, echo) ||
            echo.type != icmp6_type::echo)
            return;
    }
    for (const auto& socket : sockets_) {
        if (socket->asked(echo) && !is_reply)
            return socket->on_time_exceeded(echo, header.src);
        if (socket->asked(echo) && socket->remote_addr == header.src)
            return socket->on_reply(echo, std::move(message));
    }
}

} // namespace tarv_os
