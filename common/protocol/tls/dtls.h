// The DTLS 1.0 engine of one UDP flow of a media channel (RFC 4347), which also negotiates the keys
// of SRTP (RFC 5764).
#pragma once

#include "common/protocol/tls/dtls/dtls_buffer.h"
#include "common/protocol/tls/dtls/dtls_srtp.h"
#include "common/protocol/tls/dtls/dtls_writer.h"

namespace tarv_os {

enum class dtls_error : uint8_t {
    none,        // closed by either side
    timeout,     // the peer doesn't answer
    alert,       // the peer has sent a fatal alert
    handshake,   // a handshake message can't be read or verified
    fingerprint, // the peer's certificate doesn't have the announced fingerprint
    use_srtp,    // the server has chosen an SRTP profile that wasn't offered
};

namespace dtls_option {
enum : uint32_t {
    no_cookie = 1,             // a server trusts the first sender address
    no_client_certificate = 2, // a server doesn't request a certificate
    use_srtp = 4,
};
}

// The owner of DTLS engines. It sends datagrams, starts timers and computes RSA for them. Each
// function, except those about sessions, begins with the context that the owner gave the engine.
// When notified of a connection, a result or data, the owner may use the engine, but must not
// destroy it.
class dtls_user {
public:
    // An owner sets this to turn DTLS off. An engine without a certificate sets it, too.
    bool dtls_disabled = false;

    // SHA-256 fingerprint of our certificate, to be signalled to the peer. Empty if DTLS is
    // unavailable.
    virtual void initialized(context_t context, byte_view fingerprint) = 0;
    virtual void connected(context_t context) = 0;
    virtual void connection_closed(context_t context, dtls_error error) = 0;
    virtual void send(context_t context, packet datagram) = 0;
    virtual void recv_application_data(context_t context, packet data) = 0;

    // A single timer, which calls dtls::timeout(). Starting it again restarts it.
    virtual void timer_start(context_t context, uint32_t ticks) = 0;
    virtual void timer_stop(context_t context) = 0;

    // The keys with which this side and the peer send. Both are null if there are none.
    virtual void use_srtp_result(context_t context, const srtp_key* local,
                                 const srtp_key* remote) = 0;

    // The owner answers each request once, by calling the engine's function for the result. It must
    // not do so before the request has returned.
    virtual void rsa_encrypt(context_t context, packet message, rsa_public_key key) = 0;
    virtual void rsa_decrypt(context_t context, packet ciphertext, rsa_private_key key) = 0;
    virtual void rsa_sign(context_t context, packet hash, rsa_private_key key) = 0;
    virtual void rsa_verify(context_t context, packet hash, packet signature,
                            rsa_public_key key) = 0;

    // The storage of sessions that may be resumed.
    virtual tls_saved_session get_session() = 0; // returns a session that a client can offer
    virtual void save_session(const tls_saved_session& session) = 0;
    virtual std::optional<tls_secret> resume_session(byte_view id) = 0; // none if the id is unknown

protected:
    ~dtls_user() = default;
};

class dtls {
public:
    MEM_CLASS(dtls, "dtls")

    // The owner must outlive the engine. The constructor doesn't call the owner yet.
    dtls(dtls_user& user, context_t context, const char* name, uint16_t id, bool trace);
    dtls(const dtls&) = delete;
    ~dtls();

    // Reports our fingerprint. `certificates` may be null, and must outlive the engine.
    void initialize(certificate_manager* certificates);

    enum class start : uint8_t { at_once, paused };
    // Drops any existing association, and starts a new one. If a fingerprint is given, the peer's
    // certificate must have it. The length of the fingerprint determines the digest.
    void connect(tls_role role, uint32_t options, byte_view peer_fingerprint,
                 start when = start::at_once);
    void unpause();
    void abort_connect(); // doesn't notify the owner
    void close();

    enum class source : uint8_t { expected, other };
    // True if the datagram belonged to the DTLS association. If not, it may be for another
    // protocol. The handshake may begin from an address other than the expected one; an alert from
    // there is ignored until the peer's address is known.
    bool recv(const packet& datagram, const ip_addr& peer_addr, uint16_t peer_port,
              source is = source::expected);
    static bool is_client_hello(const packet& datagram);
    // Answers a ClientHello that arrived before connect(). The client then sends another one.
    void request_hello(const ip_addr& client_addr, uint16_t client_port);
    // True if the datagram shows that both sides have the same DTLS role, and that this side must
    // change its own. The owner then connects again, and passes the datagram to recv().
    bool must_change_role(const packet& datagram, const ip_addr& peer_addr, uint16_t peer_port);
    void send_application_data(packet data);
    void timeout();

    void rsa_encrypt_result(packet ciphertext);
    void rsa_decrypt_result(packet message);
    void rsa_sign_result(packet signature);
    void rsa_verify_result(bool good);

private:
    enum class state : uint8_t {
        idle,
        client_hello_sent,
        client_encrypting, // the owner encrypts the pre-master secret
        client_signing,    // the owner signs the CertificateVerify
        client_finishing,
        client_resuming,
        server_listening,
        server_hello_sent,
        server_decrypting, // the owner decrypts the pre-master secret
        server_verifying,  // the owner verifies the CertificateVerify
        server_finishing,
        server_resuming,
        connected,
    };
    struct sender {
        ip_addr addr;
        uint16_t port = 0;
        friend bool operator==(const sender&, const sender&) = default;
    };

    void begin();
    void reset();
    void close(dtls_error error);
    void refuse(const char* why); // ends a failed handshake

    // ---- Receiving (dtls_receive.cpp)
    bool read_record(packet& datagram, const sender& from);
    void recv_change_cipher_spec(const packet& body);
    void recv_alert(const packet& body);
    void recv_application_data(packet data);
    void recv_fragment(packet fragment, const sender& from);

    // ---- The handshake: shared by client and server (dtls_handshake.cpp)
    bool has(uint32_t slot, tls_message type) const;
    packet take(uint32_t slot); // also adds the message to the digests
    void advance(uint32_t messages) { buffers_->reset(buffers_->next() + messages); }
    void continue_handshake(const sender& from);
    bool expects_finished() const;
    void process_change_cipher_spec();
    bool read_certificate(uint32_t slot); // false: the association is closed
    bool read_use_srtp_answer();          // false: the association is closed
    void send_flight();
    void write_finished();
    void read_finished();
    void report_use_srtp();
    rsa_private_key own_key() const;

    // ---- The client (dtls_client.cpp)
    void start_client();
    void write_client_hello();
    void read_server_flight(const sender& from);
    bool read_server_hello(); // false: the association is closed
    void resume_as_client();

    // ---- The server (dtls_server.cpp)
    void read_client_hello(const sender& from);
    std::array<uint8_t, sha256::size> cookie_for(const sender& client) const;
    void write_hello_verify_request(packet cookie);
    void resume_as_server(const tls_secret& master_secret);
    void write_server_flight();
    void read_client_flight();
    void expect_client_finished();

    const labelled_trace trace_;
    dtls_user& user_;
    const context_t user_context_;
    certificate_manager* certificates_ = nullptr;
    certificate_chain own_certificates_;

    // The association. It exists while there is a handshake context.
    std::unique_ptr<tls_context> context_;
    state state_ = state::idle;
    uint32_t options_ = 0;
    bool paused_ = false;
    uint32_t cookie_secret_ = 0;
    octets peer_fingerprint_;
    // Address of the peer; once known, records from elsewhere are ignored.
    std::optional<sender> peer_;

    std::optional<dtls_writer> writer_;
    struct {
        std::unique_ptr<tls_session> session;
        uint16_t epoch = 0;
        bool change_cipher_spec = false; // the message arrived before the handshake can use it
        packet next_epoch;               // handshake records that wait for the new keys
    } read_;
    std::unique_ptr<dtls_buffers> buffers_;
    std::optional<dtls_srtp> srtp_; // exists while the owner waits for the SRTP keys
};

} // namespace tarv_os
