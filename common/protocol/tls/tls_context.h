// The state of a TLS or DTLS handshake, and what both ends have agreed on.
#pragma once

#include "common/protocol/tls/tls_hello.h"
#include "common/protocol/tls/tls_renegotiation.h"
#include "common/protocol/tls/tls_transcript.h"

namespace tarv_os {

// A session that may be resumed.
struct tls_saved_session {
    octets id; // empty: none
    tls_secret master_secret{};
};

// The peer, as identified by its certificate.
struct tls_peer : certificate_info {
    bool trusted = false; // the certificate was verified
};

enum class tls_direction : uint8_t { read, write };

// Owns the parts of a handshake, and performs the steps that need several of them. The TLS or DTLS
// engine calls these.
class tls_context {
public:
    MEM_CLASS(tls_context, "tls_context")

    explicit tls_context(tls_transport over, tls_role role = tls_role::none);
    tls_context(const tls_context&) = delete;

    void start(tls_role role) { role_ = role; }
    tls_role role() const { return role_; }
    uint16_t version() const { return server_hello.version; } // version of the records

    // Hellos as received. In our own hello, the engine only sets the extensions.
    tls_client_hello client_hello;
    tls_server_hello server_hello;
    tls_transcript transcript;
    tls_secrets secrets;
    tls_renegotiation renegotiation;
    certificate_chain peer_certificates;
    tls_peer peer;
    text domain; // selects our certificate; null: that of the device

    // ---- The session: a new one, unless both hellos name the saved one

    void begin_handshake(); // call for each handshake, also in a renegotiation
    void set_saved_session(const tls_saved_session& session);
    bool resume(); // false if the hellos name no known session
    bool is_resumed() const { return resumed_; }
    void adopt_new_session(); // a client adopts the session that the server has created
    const octets& session_id() const { return session_id_; }

    // ---- Hellos. Readers return false, or the alert to send, on failure.

    packet write_client_hello();
    // Returns tls_alert::none if the hello is accepted.
    tls_alert read_client_hello(const packet& body);
    bool read_hello_verify_request(const packet& body);
    packet write_server_hello();
    bool read_server_hello(const packet& body);
    // True when the two sides have agreed on a suite and a version.
    bool has_agreed() const { return server_hello.suite != tls_suite::null; }

    // ---- Certificates

    static packet write_certificate(const certificate_chain& chain);
    // Reads the peer's certificate, after clearing the data about the previous one.
    bool read_certificate(const packet& body);
    packet write_certificate_request();
    void read_certificate_request();
    // True if the server has requested a client certificate.
    bool certificate_requested() const { return certificate_requested_; }

    // ---- Keys

    void set_pre_master_secret(const packet& decrypted);
    bool derive_keys(); // false for a version with another key derivation
    tls_randoms randoms() const { return {client_hello.random, server_hello.random}; }
    std::unique_ptr<tls_session> create_session(tls_direction direction) const;

    // These functions are only for TLS, whose RSA operations are synchronous. Without a key they
    // return null or false.
    packet write_client_key_exchange();
    bool read_client_key_exchange(packet body, const rsa_private_key& key);

    // ---- CertificateVerify and Finished, which authenticate all messages before them

    packet write_certificate_verify(const rsa_private_key& key) const; // only for TLS, not for DTLS
    bool read_certificate_verify(packet body, const tls_handshake_hash& before) const;
    packet write_finished();
    bool read_finished(const packet& body, const tls_handshake_hash& before);

private:
    tls_verify_data compute_verify_data(tls_role sender, const tls_handshake_hash& before) const;

    const tls_transport over_;
    tls_role role_;
    bool resumed_ = false;
    bool certificate_requested_ = false;
    octets session_id_;
};

} // namespace tarv_os
