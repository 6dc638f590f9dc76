// The transport protocols and addresses of SIP.
#pragma once

#include "common/lib/ip_addr.h"

#include <string_view>

namespace tarv_os {

enum class sip_protocol : uint32_t { udp, tcp, tls };

const char* sip_transport_name(sip_protocol protocol);       // "UDP", "TCP", "TLS"
sip_protocol sip_transport_from_text(std::string_view text); // by the first two letters; else UDP

constexpr uint16_t sip_default_port(sip_protocol protocol = sip_protocol::udp) {
    return protocol == sip_protocol::tls ? 5061 : 5060;
}

constexpr ip_addr sip_multicast_addr = ip_addr::v4(224, 0, 1, 75); // RFC 3261, section 10.2.6
constexpr std::string_view sip_multicast_host = "sip.mcast.net";
constexpr ip_addr sip_loopback_addr{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}}; // ::1

struct sip_socket_addr {
    ip_addr addr;
    uint16_t port = 0;

    friend auto operator<=>(const sip_socket_addr&, const sip_socket_addr&) = default;
};

// Refers to a TCP or TLS connection, or to none. Safe to keep: numbers are never used again.
struct tsip_conn_ref {
    uint64_t number = 0;

    explicit operator bool() const { return number != 0; }
    friend auto operator<=>(const tsip_conn_ref&, const tsip_conn_ref&) = default;
};

// Why the messages that waited for a connection were never sent.
enum sip_transport_error : unsigned {
    sip_no_transport_error = 0,
    sip_certificate_mismatch = 8, // the server has another name
    sip_connect_failed = 9,
};

// Where a message goes.
struct sip_destination {
    tsip_conn_ref connection; // used as long as it exists, whatever the address
    ip_addr addr;
    uint16_t port = 0;
    uint16_t alt_port = 0; // alternative port, for a TLS connection that the other side opened
    std::string_view name; // that the certificate of a TLS peer must have; empty: any
};

} // namespace tarv_os
