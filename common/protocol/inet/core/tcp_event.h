// The event with which the TCP layer sends a segment to its stack.
#pragma once

#include "common/lib/format.h"
#include "common/protocol/inet/core/ip_api.h"

namespace tarv_os {

struct tcp_event_out {
    static constexpr event_type type{0xa0a, "TCP_OUT"};
    int16_t ifnum = 0;
    uint8_t priority = 0;
    ip_addr src;
    ip_addr dst;
    packet data; // a segment with its header

    ip_envelope envelope() const {
        return {.if_num = ifnum,
                .src = src,
                .dst = dst,
                .protocol = ip_protocol::tcp,
                .priority = priority};
    }
    void trace(trace_text& out) const { out.print("TCP_OUT %a->%a", src, dst); }
};

} // namespace tarv_os
