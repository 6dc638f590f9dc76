// The transport protocols and addresses of SIP.
#pragma once

#include "common/lib/ip_addr.h"

#include <string_view>

namespace tarv_os {

enum class sip_protocol : uint32_t { udp, tcp, tls };

const char* sip_transport_name(sip_protocol protocol);       // returns "UDP", "TCP" or "TLS"
sip_protocol sip_transport_from_text(std::string_view text); // compares two letters; UDP if unknown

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

// Identifies a TCP or TLS connection; may be empty. It stays valid as an identifier after the
// connection has ended, because numbers are never reused.
struct tsip_conn_ref {
    uint64_t number = 0;

    explicit operator bool() const { return number != 0; }
    friend auto operator<=>(const tsip_conn_ref&, const tsip_conn_ref&) = default;
};

// Reason why a connection failed before its queued messages were sent.
enum sip_transport_error : unsigned {
    sip_no_transport_error = 0,
    sip_certificate_mismatch = 8, // the certificate names another server
    sip_connect_failed = 9,
};

// The destination of a message.
struct sip_destination {
    tsip_conn_ref connection; // preferred over the address while it exists
    ip_addr addr;
    uint16_t port = 0;
    uint16_t alt_port = 0; // another port at which a TLS connection from the peer may be found
    std::string_view name; // host name required in the certificate of a TLS peer; empty for any
};

} // namespace tarv_os
