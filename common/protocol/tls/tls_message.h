// Types and headers of TLS and DTLS, and the messages that don't depend on the rest of a handshake.
#pragma once

#include "common/lib/crypto/tls_role.h"
#include "common/lib/packet.h"

#include <cstdint>
#include <string>

namespace tarv_os {

enum class tls_content : uint8_t {
    change_cipher_spec = 20,
    alert = 21,
    handshake = 22,
    application_data = 23,
};

enum class tls_message : uint8_t {
    hello_request = 0,
    client_hello = 1,
    server_hello = 2,
    hello_verify_request = 3, // only in DTLS
    certificate = 11,
    certificate_request = 13,
    server_hello_done = 14,
    certificate_verify = 15,
    client_key_exchange = 16,
    finished = 20,
};

enum class tls_alert : uint8_t {
    close_notify = 0,
    unexpected_message = 10,
    bad_record_mac = 20,
    decryption_failed = 21,
    record_overflow = 22,
    decompression_failure = 30,
    handshake_failure = 40,
    bad_certificate = 42,
    unsupported_certificate = 43,
    certificate_revoked = 44,
    certificate_expired = 45,
    illegal_parameter = 47,
    unknown_ca = 48,
    access_denied = 49,
    decode_error = 50,
    export_restriction = 60,
    protocol_version = 70,
    insufficient_security = 71,
    internal_error = 80,
    user_cancelled = 90,
    no_renegotiation = 100,
    none = 255, // no error
};

// The headers of TLS records, and of handshake messages in them. Those of DTLS have more fields.
struct tls_record_header {
    static constexpr int size = 5;

    tls_content type{};
    uint16_t version = 0;
    uint16_t length = 0; // length of the record's contents

    bool look(const packet& record);
    void put_head(packet& body) const;
};

struct tls_handshake_header {
    static constexpr int size = 4;

    tls_message type{};
    uint32_t length = 0; // 24 bits

    bool look(const packet& message);
    void put_head(packet& body) const;
};

enum class tls_alert_severity : uint8_t { warning = 1, fatal = 2 };

tls_alert_severity tls_alert_level(tls_alert alert);
std::string tls_alert_text(tls_alert alert);

packet tls_write_alert(tls_alert alert);
bool tls_read_alert(const packet& body, tls_alert& alert, tls_alert_severity& level);

packet tls_write_change_cipher_spec();
bool tls_read_change_cipher_spec(const packet& body);

packet tls_write_server_hello_done();
bool tls_read_server_hello_done(const packet& body);

packet tls_write_hello_verify_request(uint16_t version, packet cookie);

// For messages that consist of a length of 16 bits and one value: ClientKeyExchange and
// CertificateVerify.
packet tls_write_value(packet value);
bool tls_read_value(packet& body); // removes the length, and leaves the value

} // namespace tarv_os
