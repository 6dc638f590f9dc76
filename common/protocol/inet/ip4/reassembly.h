// Reassembles datagrams from their fragments.
#pragma once

#include "common/protocol/inet/core/reassembly_list.h"
#include "common/protocol/inet/ip4/ip4_header.h"

#include <list>

namespace tarv_os {

struct ip_fq {
    MEM_CLASS(ip_fq, "ip_fq")
    // Fragments of one datagram share source, destination, protocol and identification (RFC 791,
    // section 3.2).
    using key = std::tuple<ip4_addr, ip4_addr, uint8_t, uint16_t>;
    struct piece {
        packet data;
    };
    key datagram;
    reassembly_list<int, piece> pieces;
    bool has_last = false;
    int seconds_left = 60;
};

class ip4_reassembly {
public:
    // The complete datagram's data; null if fragments are missing.
    packet add(const ip4_header& header, packet data);
    void every_second();

private:
    using queue_list = std::list<std::unique_ptr<ip_fq>>;
    queue_list::iterator queue_for(const ip4_header& header);

    queue_list queues_; // the oldest datagram first
};

} // namespace tarv_os
