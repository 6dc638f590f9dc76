#include "common/protocol/inet/ip6/ip6_localif.h"

#include "common/protocol/inet/ip6/ip6_addr.h"
#include "common/protocol/inet/ip6/ip6_trace.h"
#include "common/protocol/inet/ip6/nd/icmp6_message.h"

namespace tarv_os {

constexpr int longest_local_echo = 1280;

ip6_localif::ip6_localif(ip6_api& stack) : stack_(stack) {
    stack_.attach_netif(*this);
    IP6_TRACE("ip6:ini ethif if=0 LOCALIF mac=00-00-00-00-00-00");
    stack_.routes().add({ip6_loopback, 128});
}

ip_addr ip6_localif::address(int slot) const {
    return slot ? ip_addr{} : ip6_loopback;
}

bool ip6_localif::output(const ip_addr&, const ip_addr&, packet whole, uint8_t) {
    stack_.packet_in(std::move(whole), *this, false);
    return true;
}

void ip6_localif::icmp_in(const ip6_header& header, packet message) {
    icmp_header request;
    if ((!parameters.ignore_checksum && !has_icmp6_checksum(header, message)) ||
        !take_header(message, request) || request.type != icmp6_type::echo)
        return;
    IP6_TRACE("ip6:rcv .icmp6 echo request local");
    IP6_TRACE("ip6:snd .icmp6 echo reply local");
    send_icmp6(stack_, {.src = header.dst, .dst = header.src, .ttl = icmp6_hop_limit},
               {icmp6_type::echo_reply, 0, request.parameter},
               message.copy_head(longest_local_echo), ip6_mark::of_icmp);
}

void ip6_localif::send_error(const icmp_header&, const ip6_header&, packet) {
    ip6_trace_failure("ip6_localif", 53);
}

} // namespace tarv_os
