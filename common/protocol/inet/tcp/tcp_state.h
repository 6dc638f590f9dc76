// The states of a connection (RFC 793), numbered as in tcpConnState (RFC 1213).
#pragma once

#include <cstdint>

namespace tarv_os {

// A bound or listening socket stays in init, which the MIB reports as listen.
enum class tcp_state : uint8_t {
    init,
    closed,
    listen,
    syn_sent,
    syn_received,
    established,
    fin_wait1,
    fin_wait2,
    close_wait,
    last_ack,
    closing,
    time_wait,
};

} // namespace tarv_os
