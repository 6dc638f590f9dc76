// Datagrams of which some fragments have come.
#pragma once

#include "common/protocol/inet/core/piece_list.h"
#include "common/protocol/inet/ip4/ip4_header.h"

namespace tarv_os {

struct ip_fq {
    MEM_CLASS(ip_fq, "ip_fq")
    struct piece {
        packet data;
    };
    piece_list<int, piece> pieces;
    bool has_last = false;
    int seconds_left = 60;
};

class ip4_reassembly {
public:
    packet add(const ip4_header& header, packet data); // all data of the datagram, or none yet
    void second_passes();

private:
    // Source, destination, protocol and identification (RFC 791, section 3.2).
    using key = std::tuple<ip4_addr, ip4_addr, uint8_t, uint16_t>;
    std::map<key, std::unique_ptr<ip_fq>> queues_;
};

} // namespace tarv_os
