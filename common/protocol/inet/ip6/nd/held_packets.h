// Packets that can't be sent yet.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

#include <list>
#include <memory>

namespace tarv_os {

// An empty object, which each held packet with a tentative source address owns. Scripts count these
// packets by the objects of this memory class.
struct pqladst {
    MEM_CLASS(pqladst, "pqladst")
};

struct held_packet {
    // The reason for holding a packet: its source is still tentative, or the MAC of the next hop is
    // unknown.
    enum class waits_for : uint8_t { source, neighbour };

    waits_for reason;
    ip_addr src;
    ip_addr next_hop;
    packet whole;
    uint8_t marks;
    std::unique_ptr<pqladst> of_tentative_source = {};
};

// The held packets of one interface, at most 33. A further one replaces the oldest.
class held_packets {
public:
    explicit held_packets(int if_num) : if_num_(if_num) {}

    void hold(held_packet waiting);
    bool has(held_packet::waits_for reason, const ip_addr& address) const;
    std::list<held_packet> take(held_packet::waits_for reason, const ip_addr& address);
    void drop(held_packet::waits_for reason, const ip_addr& address);
    static void report_loss();

private:
    const int if_num_;
    std::list<held_packet> packets_;
};

} // namespace tarv_os
