// The MACs of the neighbours, and whether the neighbours are still reachable (RFC 4861, sections
// 7.2 and 7.3).
#pragma once

#include "common/protocol/inet/ip6/nd/held_packets.h"
#include "common/protocol/inet/ip6/nd/nd_link.h"

namespace tarv_os {

enum class nd_state : uint8_t { incomplete = 1, reachable, stale, delay, probe };

struct ip6_nde {
    MEM_CLASS(ip6_nde, "ip6_nde")
    nd_state state;
    ip_addr address;
    mac_addr mac{};
    // Time stamp by state: the end of "reachable" or "delay", the start of "stale", or else the
    // last solicitation.
    uint64_t time = 0;
    uint32_t solicitations_left = 0;
    bool is_router = false;
};

class neighbour_cache {
public:
    neighbour_cache(nd_link& link, held_packets& held) : link_(link), held_(held) {}

    bool output(held_packet leaving); // false if the packet is dropped

    // Stores the MAC of the sender of a solicitation or a router advertisement.
    void learn(const ip_addr& address, const std::optional<mac_addr>& mac, nd_clock& now);
    void on_advertisement(const nd_message& message, nd_clock& now);
    void confirm_reachable(const ip_addr& address, nd_clock& now);
    void step(nd_clock& now);

    void add(const ip_addr& address, const mac_addr& mac, nd_state state, nd_clock& now);
    bool remove(const ip_addr& address); // false if there is no such entry
    void remove_all();

    std::string text(nd_clock& now) const;
    std::string xml() const;

private:
    using entry_list = std::list<std::unique_ptr<ip6_nde>>;

    ip6_nde* find(const ip_addr& address) const;
    ip6_nde& insert(ip6_nde entry);
    void change(ip6_nde& entry, const char* transition, nd_state state, nd_clock& now);
    uint64_t time_for(nd_state state, nd_clock& now) const;
    bool is_due(const ip6_nde& entry, nd_clock& now) const;
    bool advance(ip6_nde& entry, nd_clock& now); // false if the entry has expired
    void solicit(ip6_nde& entry, nd_clock& now);
    void release(const ip6_nde& entry); // sends the packets that wait for the neighbour's MAC

    nd_link& link_;
    held_packets& held_;
    entry_list entries_; // the oldest entry first
    std::map<ip_addr, entry_list::iterator> by_address_;
};

} // namespace tarv_os
