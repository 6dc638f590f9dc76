// The interface and the clock for the parts of neighbour discovery.
#pragma once

#include "common/protocol/inet/ip6/nd/icmp6_message.h"

namespace tarv_os {

class nd_link : public ip6_netif {
public:
    explicit nd_link(ip6_api& stack) : stack(stack) { stack.attach_netif(*this); }

    virtual void set_multicast(const mac_addr& group, bool receive) = 0;
    virtual bool xmit(const mac_addr& dst, packet whole) = 0; // false while the link is down
    virtual const mac_addr& mac() const = 0;

    // Sends a message on this link. Solicitations and router advertisements include our MAC, unless
    // the source is unspecified.
    void send_nd(const ip_addr& src, const ip_addr& dst, nd_message message, bool as_proxy = false);
    void send_nd(const ip_addr& dst, nd_message message) {
        send_nd(address(0), dst, std::move(message));
    }

    ip6_api& stack;
};

// The time of one operation. It is read from the kernel once, when it is first needed.
class nd_clock {
public:
    uint64_t ms();
    uint32_t uptime(); // uptime in seconds, for lifetimes

    uint32_t uptime_after(uint32_t seconds); // nd_forever if the sum exceeds 32 bits

private:
    std::optional<uint64_t> ms_;
    std::optional<uint32_t> uptime_;
};

std::string nd_duration_text(uint32_t seconds); // returns a text like "1h5s"

} // namespace tarv_os
