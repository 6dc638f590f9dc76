#include "common/protocol/inet/ip6/nd/nd_link.h"

#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

static void trace_sent(const nd_message& message, const mac_addr& mac, bool as_proxy) {
    const std::string text = message.str(), own = lib_string("%m", mac);
    if (message.type == icmp6_type::router_solicitation)
        debug::printf("ip6:snd .nd %s source=%s packet%x", text, own, 0);
    else if (message.type == icmp6_type::router_advertisement)
        debug::printf("ip6:snd .nd %s mtu=%i packet=%x", text, message.mtu.value_or(0), 0);
    else if (message.type == icmp6_type::neighbour_solicitation)
        debug::printf("ip6:snd .nd %s target=%s packet=%x", text, own, 0);
    else if (message.type == icmp6_type::neighbour_advertisement)
        debug::printf("ip6:snd .nd %s %s target=%s packet=%x", as_proxy ? " proxy" : "", text, own,
                      0);
    else
        debug::printf("ip6:snd .nd rd %x", 0);
    for (size_t i = 0; i < message.prefixes.size(); ++i)
        debug::printf("ip6:snd .nd =%i.%s", i, message.prefixes[i].str());
}

void nd_link::send_nd(const ip_addr& src, const ip_addr& dst, nd_message message, bool as_proxy) {
    if (message.type == icmp6_type::neighbour_advertisement)
        message.target_mac = mac();
    else if (message.type != icmp6_type::redirect && !ip_addr_is_unspecified(src))
        message.source_mac = mac();
    if (the_ip6_trace.lines)
        trace_sent(message, mac(), as_proxy);
    send_icmp6(stack, {.if_num = index, .src = src, .dst = dst, .ttl = icmp6_hop_limit},
               message.header(), message.body(), ip6_mark::of_discovery);
}

// ---- Time

uint64_t nd_clock::ms() {
    static uint64_t last_stamp = 0; // the kernel's time stamp, with 64 bits so that it doesn't wrap
    if (!ms_) {
        last_stamp += static_cast<uint32_t>(kernel::get_timestamp() - last_stamp);
        ms_ = last_stamp / 8;
    }
    return *ms_;
}

uint32_t nd_clock::uptime() {
    if (!uptime_)
        uptime_ = kernel::get_uptime();
    return *uptime_;
}

uint32_t nd_clock::uptime_after(uint32_t seconds) {
    return uptime() + std::min(seconds, nd_forever - uptime());
}

std::string nd_duration_text(uint32_t seconds) {
    std::string text;
    for (const auto& [count, unit] :
         {std::pair(seconds / 3600, 'h'), std::pair(seconds / 60 % 60, 'm'),
          std::pair(seconds % 60, 's')})
        if (count)
            text += lib_string("%i%c", count, unit);
    return text;
}

} // namespace tarv_os
