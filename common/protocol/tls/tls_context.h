// What the two ends of a TLS or DTLS connection agree on in a handshake.
#pragma once

#include "common/lib/crypto/md5.h"
#include "common/lib/crypto/sha.h"
#include "common/protocol/tls/certificate_manager.h"
#include "common/protocol/tls/tls_message.h"
#include "common/protocol/tls/tls_session.h"

#include <optional>
#include <vector>

namespace tarv_os {

using tls_secret = std::array<uint8_t, 48>;
using tls_random = std::array<uint8_t, 32>;
using tls_verify_data = std::array<uint8_t, 12>;
using tls_handshake_hash = std::array<uint8_t, 36>; // MD5, then SHA-1

// A session that may be resumed.
struct tls_saved_session {
    octets id; // empty: none
    tls_secret master_secret{};
};

struct tls_extension {
    static constexpr uint16_t use_srtp = 14;
    static constexpr uint16_t renegotiation_info = 0xff01;

    uint16_t type = 0;
    packet data;
};
using tls_extensions = std::vector<tls_extension>;

const packet* tls_extension_find(const tls_extensions& list, uint16_t type); // null for none

enum class tls_role : uint8_t { none, server, client };

enum class tls_mode : uint8_t {
    full = 1,
    full_with_client_certificate = 3,
    resumed = 4,
};

enum class tls_direction : uint8_t { read, write };

enum class tls_renegotiation : uint8_t {
    legacy, // the peer doesn't know of RFC 5746
    secure,
    failure, // somebody has put himself between two handshakes
};

// The state of a handshake, which the engine that runs it fills as the messages come and go; and
// the bodies of these messages, without their headers.
struct tls_context {
    MEM_CLASS(tls_context, "tls_context")

    enum class transport : uint8_t { stream, datagram };
    explicit tls_context(transport over, bool request_client_certificate = false);
    tls_context(const tls_context&) = delete;

    const bool dtls;
    tls_role role = tls_role::none;
    tls_mode mode = tls_mode::full;

    bool hello_seen = false; // the version is agreed on
    uint16_t version;
    uint16_t client_version = tls_version::tls_1_1; // what the client offers
    uint16_t suite = tls_suite::null;

    octets session_id;
    octets peer_session_id; // in the peer's hello
    octets cookie;
    tls_random server_random{};
    tls_random client_random{};
    tls_secret pre_master_secret{};
    tls_secret master_secret{};

    tls_handshake_hash stored_hash{}; // what the peer's CertificateVerify signs
    tls_verify_data verify_data{};    // the last Finished: ours, or what the peer's must be

    // Of the last handshake, for the next one on the same connection (RFC 5746).
    std::optional<tls_verify_data> server_verify_data;
    std::optional<tls_verify_data> client_verify_data;
    bool secure_renegotiation = false;
    bool renegotiation_scsv = false; // the client tells of it by a cipher suite

    bool client_certificate_requested;
    bool certificate_verified = false; // a CertificateVerify was sent, or received and found good

    text local_cert_name; // names the own certificate; none: the device's
    certificate_chain peer_certificates;
    certificate_info peer;
    bool peer_trusted = false; // its certificate was checked

    tls_extensions client_hello_extensions;
    tls_extensions server_hello_extensions;

    // ---- The running digests of all handshake messages
    void reset_handshake_hash();
    void hash_handshake_message(const packet& message);
    tls_handshake_hash handshake_hash() const; // of those so far

    // ---- Keys
    void create_pre_master_secret();
    // Until the client's secret is decrypted, and for good when it turns out malformed, another one
    // takes its place, which only the key's owner can compute. So a forged message fails no sooner
    // than the client's Finished, and nobody opens a captured secret by trial (RFC 4346, 7.4.7.1).
    void substitute_pre_master_secret(const packet& ciphertext, const rsa_private_key& key);
    void take_pre_master_secret(const packet& decrypted);
    // Decrypting more than a secret fills would let a stranger keep this side busy.
    static bool may_hold_secret(const packet& ciphertext, const rsa_private_key& key);
    bool derive_keys(); // false for a version that has other keys
    void compute_verify_data(const char* label);
    void export_keying_material(const char* label, std::span<uint8_t> out) const; // RFC 5705
    std::unique_ptr<tls_session> create_session(tls_direction direction) const;

    // ---- Messages. A reader that fails says so, or which alert to send.
    packet write_client_hello();
    tls_alert read_client_hello(const packet& body); // none: accepted
    bool read_hello_verify_request(const packet& body);
    packet write_server_hello();
    bool read_server_hello(const packet& body);
    packet write_certificate(const certificate_chain& chain) const;
    bool read_certificate(const packet& body);
    packet write_certificate_request() const;
    void read_certificate_request();
    packet write_finished();
    bool read_finished(const packet& body); // against verify_data

    // For TLS, which has its RSA work done at once. None and false without a key.
    packet write_client_key_exchange();
    bool read_client_key_exchange(packet body, const rsa_private_key& key);
    packet write_certificate_verify(const rsa_private_key& key);
    bool read_certificate_verify(packet body) const;

    // ---- Protection of renegotiations: the hello extensions of this side, and the check of those
    // of the peer
    void add_client_renegotiation_info();
    void add_server_renegotiation_info();
    tls_renegotiation check_client_renegotiation_info() const;
    tls_renegotiation check_server_renegotiation_info() const;

private:
    std::vector<uint8_t> key_block_;
    md5 md5_;
    sha1 sha1_;
};

// The pseudo-random function of TLS 1.0.
void tls_prf(byte_view secret, std::string_view label, byte_view seed, std::span<uint8_t> out);

} // namespace tarv_os
