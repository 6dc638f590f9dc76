// The start line of an H.323 module:
//     h323 NAME 0 TCP TLS TCP6 TLS6 LOG CMD /options
#pragma once

#include "common/lib/command_line.h"
#include "common/os/kernel.h"

namespace tarv_os {

constexpr uint16_t h323_call_port = 1720;
constexpr uint16_t h323_ras_port = 1719;

struct ras_timing {
    bool operator==(const ras_timing&) const = default;

    uint32_t time_to_live = 1000; // in seconds; the other times are in ticks
    uint32_t retry_count = 19;
    uint32_t request_timeout = ticks_per_second;
    uint32_t restart_timeout = 30 * ticks_per_second;
};

// Options that a running module can't change: open sockets and existing signalings use them.
struct h323_lasting_options {
    bool operator==(const h323_lasting_options&) const = default;

    uint32_t fix = 1; // 0: generic data have the layout of older firmware
    uint16_t ras_port = h323_ras_port;
    uint16_t ras_port_alt = 0;
    uint16_t sig_port_tcp = h323_call_port;
    uint16_t sig_port_tls = 1300;
    ras_timing ras;
};

struct h323_options : h323_lasting_options {
    static h323_options parse(arguments start_line);

    bool trace = false; // also sets the traces below
    bool h225_trace = false;
    bool h245_trace = false;
    bool ras_trace = false;
    bool t38_trace = false;
    bool t30_trace = false;
    bool ice_trace = false;
    bool dtls_trace = false;

    bool log = false;
    bool pcap = false;
    bool ice_disabled = false;
    bool dtls_disabled = false;
    uint8_t h225_version = 5;
};

} // namespace tarv_os
