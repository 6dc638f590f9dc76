// The two hellos that open a handshake, and their extensions (RFC 2246, section 7.4.1; RFC 4347,
// section 4.2.1).
#pragma once

#include "common/protocol/tls/tls_message.h"
#include "common/protocol/tls/tls_secrets.h"

namespace tarv_os {

enum class tls_transport : uint8_t { stream, datagram }; // TLS, DTLS

struct tls_extension {
    static constexpr uint16_t use_srtp = 14;
    static constexpr uint16_t renegotiation_info = 0xff01;

    uint16_t type = 0;
    packet data;
};
using tls_extensions = std::vector<tls_extension>;

const packet* tls_extension_find(const tls_extensions& list, uint16_t type); // null if missing

struct tls_client_hello {
    uint16_t version = tls_version::tls_1_1; // the highest that the client supports
    tls_random random{};
    octets session_id;                // id of a session to resume
    octets cookie;                    // only in DTLS
    uint16_t suite = 0;               // the best suite of a received hello that this side supports
    bool renegotiation_suite = false; // the hello has the suite that stands for renegotiation_info
    tls_extensions extensions;

    packet write(tls_transport over) const; // offers all suites that this side supports
    // Returns tls_alert::none if the hello is accepted.
    tls_alert read(const packet& body, tls_transport over);
};

// Determines the version and the suite of the connection.
struct tls_server_hello {
    uint16_t version = 0;
    tls_random random{};
    octets session_id;
    uint16_t suite = tls_suite::null;
    tls_extensions extensions;

    packet write() const;
    bool read(const packet& body, tls_transport over);
};

} // namespace tarv_os
