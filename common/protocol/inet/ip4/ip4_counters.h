// The scalars of the groups "ip" and "icmp" of MIB-II (RFC 1213).
#pragma once

#include "common/protocol/inet/core/mib2.h"
#include "common/protocol/inet/ip4/ip4_header.h"

namespace tarv_os {

struct ip4_counters {
    enum : uint8_t {
        in_receives = 3,
        in_header_errors = 4,
        forwarded = 6,
        in_delivers = 9,
        out_requests = 10,
        out_no_routes = 12,
    };
    // Each direction counts its messages, its errors, and then eleven types.
    enum : uint8_t { icmp_in = 1, icmp_in_errors = 2, icmp_out = 14 };

    mib2_scalars ip{mib2_group::ip,
                    1,
                    19,
                    {{1, mib_type::integer, 1}, // ipForwarding: the device forwards packets
                     {2, mib_type::integer, ip4_default_ttl},
                     {13, mib_type::integer}}};
    mib2_scalars icmp{mib2_group::icmp, 1, 26};
};

} // namespace tarv_os
