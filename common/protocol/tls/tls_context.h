// What the two ends of a TLS or DTLS connection agree on in a handshake.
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

// The other side, as its certificate names it.
struct tls_peer : certificate_info {
    bool trusted = false; // the certificate was checked
};

enum class tls_direction : uint8_t { read, write };

// Owns the parts of a handshake, and takes the steps that need several of them when the engine that
// runs it says so.
class tls_context {
public:
    MEM_CLASS(tls_context, "tls_context")

    explicit tls_context(tls_transport over, tls_role role = tls_role::none);
    tls_context(const tls_context&) = delete;

    void start(tls_role role) { role_ = role; }
    tls_role role() const { return role_; }
    uint16_t version() const { return server_hello.version; } // of the records

    // Hellos as received; of its own the engine sets only the extensions.
    tls_client_hello client_hello;
    tls_server_hello server_hello;
    tls_transcript transcript;
    tls_secrets secrets;
    tls_renegotiation renegotiation;
    certificate_chain peer_certificates;
    tls_peer peer;
    text domain; // whose certificate this side shows; none: the device's

    // ---- The session: a new one, unless both hellos name the one that was taken up

    void begin_handshake(); // perhaps not the first of the connection
    void take_up(const tls_saved_session& session);
    bool resume(); // false: they don't
    bool is_resumed() const { return resumed_; }
    void take_new_session(); // a client's, from the server
    const octets& session_id() const { return session_id_; }

    // ---- Hellos. A reader that fails says so, or which alert to send.

    packet write_client_hello();
    tls_alert read_client_hello(const packet& body); // none: accepted
    bool read_hello_verify_request(const packet& body);
    packet write_server_hello();
    bool read_server_hello(const packet& body);
    bool has_agreed() const { return server_hello.suite != tls_suite::null; } // on a version, too

    // ---- Certificates

    static packet write_certificate(const certificate_chain& chain);
    bool read_certificate(const packet& body); // the peer is who it names, or nobody
    packet write_certificate_request();
    void read_certificate_request();
    bool certificate_requested() const { return certificate_requested_; } // by the server

    // ---- Keys

    void take_pre_master_secret(const packet& decrypted);
    bool derive_keys(); // false for a version that has other keys
    tls_randoms randoms() const { return {client_hello.random, server_hello.random}; }
    std::unique_ptr<tls_session> create_session(tls_direction direction) const;

    // For TLS, which has its RSA work done at once. None and false without a key.
    packet write_client_key_exchange();
    bool read_client_key_exchange(packet body, const rsa_private_key& key);

    // ---- What vouches for all messages before it, by their digests

    packet write_certificate_verify(const rsa_private_key& key) const; // for TLS, too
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
