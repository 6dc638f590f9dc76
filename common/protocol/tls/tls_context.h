// What the two ends of a TLS or DTLS connection agree on in a handshake.
#pragma once

#include "common/lib/crypto/md5.h"
#include "common/lib/crypto/sha.h"
#include "common/protocol/tls/tls_message.h"
#include "common/protocol/tls/tls_renegotiation.h"

namespace tarv_os {

// A session that may be resumed.
struct tls_saved_session {
    octets id; // empty: none
    tls_secret master_secret{};
};

enum class tls_role : uint8_t { none, server, client };

enum class tls_mode : uint8_t {
    full = 1,
    full_with_client_certificate = 3,
    resumed = 4,
};

enum class tls_direction : uint8_t { read, write };

// The running digests of all handshake messages.
class tls_transcript {
public:
    void restart();
    void add(const packet& message);
    tls_handshake_hash hash() const; // of those so far

private:
    md5 md5_;
    sha1 sha1_;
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
    tls_randoms randoms;

    tls_transcript transcript;
    tls_secrets secrets;
    tls_renegotiation renegotiation;
    tls_handshake_hash stored_hash{}; // what the peer's CertificateVerify signs

    bool client_certificate_requested;
    bool certificate_verified = false; // a CertificateVerify was sent, or received and found good

    text local_cert_name; // names the own certificate; none: the device's
    certificate_chain peer_certificates;
    certificate_info peer;
    bool peer_trusted = false; // its certificate was checked

    tls_extensions client_hello_extensions;
    tls_extensions server_hello_extensions;

    // ---- Keys
    void take_pre_master_secret(const packet& decrypted);
    bool derive_keys();                          // false for a version that has other keys
    void compute_verify_data(const char* label); // of the next Finished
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
    bool read_finished(const packet& body); // against what was computed last

    // For TLS, which has its RSA work done at once. None and false without a key.
    packet write_client_key_exchange();
    bool read_client_key_exchange(packet body, const rsa_private_key& key);
    packet write_certificate_verify(const rsa_private_key& key);
    bool read_certificate_verify(packet body) const;

private:
    tls_verify_data verify_data_{}; // the last Finished: ours, or what the peer's must be
};

} // namespace tarv_os
