// Reassembles packets from their fragments (RFC 8200, section 4.5).
#pragma once

#include "common/protocol/inet/ip6/ip6_netif.h"

#include <list>
#include <map>

namespace tarv_os {

struct ip6_fragment_header {
    static constexpr int size = 8;
    static constexpr uint8_t protocol = 44;

    uint8_t next_header = 0;
    int offset = 0; // offset of the fragment in bytes
    bool more = false;
    uint32_t identification = 0;

    bool read(byte_reader& in);
    void write(byte_writer& out) const;
};

// A received packet.
struct ip6_packet {
    ip6_netif* from;
    ip6_header header;
    packet data;
};

struct ip6_packet_fragment {
    MEM_CLASS(ip6_packet_fragment, "ip6_packet_fragment")
    ip6_netif* from;   // interface and header of the fragment that arrived first
    ip6_header header; // its "next header" comes from the fragment header
    uint32_t identification = 0;
    uint32_t received = 0;           // time stamp of the first fragment
    std::map<int, packet> fragments; // the fragments by their offset
    bool has_last = false;
};

class ip6_fragments {
public:
    // Returns the whole packet if this was the last missing fragment.
    std::optional<ip6_packet> add(ip6_packet fragment, const ip6_fragment_header& place);
    void expire();
    void dump() const;

private:
    using entry_list = std::list<std::unique_ptr<ip6_packet_fragment>>;
    entry_list::iterator entry_for(const ip6_packet& fragment, const ip6_fragment_header& place);

    entry_list entries_; // the oldest packet first
};

} // namespace tarv_os
