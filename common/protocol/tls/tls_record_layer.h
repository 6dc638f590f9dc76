// The records and handshakes of one TLS connection: TLS 1.0 and 1.1, RSA key exchange, resumption,
// renegotiation (RFC 2246, 4346, 5746).
#pragma once

#include "common/protocol/tls/tls_context.h"

namespace tarv_os {

class tls_socket;
class tls_socket_provider;

// The reason for which this side has ended a connection.
enum class tls_close_reason : uint8_t {
    connection, // TCP has ended, or the peer has sent a fatal alert or no TLS records
    unknown_ca,
    alert, // this side has sent an alert other than unknown_ca
};

// Belongs to a socket. A fatal alert from either side fails the socket, and leaves the record layer
// idle.
class tls_record_layer {
public:
    MEM_CLASS(tls_record_layer, "tls_record_layer")

    tls_record_layer(tls_socket_provider& provider, tls_socket& socket, tls_context& context);

    void use_certificate(const text& domain); // the certificate for this domain, not the device's
    void start(tls_role role);                // waits for the peer's hello
    void send_client_hello();
    bool accepts_application_data() const { return application_data_allowed_; }

    void recv_record(packet record); // the record must be complete
    int buffered() const { return handshake_.length(); }
    void recv_sslv2_hello(const packet& record);

    void send_application_data(packet data);
    void close_notify();
    void fail(tls_close_reason reason);

private:
    // The message that the peer must send next.
    enum class awaited : uint8_t {
        nothing, // no handshake has begun, or the connection has failed
        hello,
        certificate,        // the server's certificate
        hello_done,         // the server's hello done; a CertificateRequest may precede it
        key_exchange,       // the client's key exchange; its certificate precedes it if requested
        change_cipher_spec, // a CertificateVerify may precede it
        finished,
        renegotiation, // the connection is up, and the peer may renegotiate
    };
    enum class flush : uint8_t { now, later };

    void write_records(packet data, tls_content type, flush when);
    void change_write_cipher();
    void send_alert(tls_alert alert);
    bool count_idle_message(); // false if the peer has sent too many

    void recv_change_cipher_spec(const packet& body);
    void recv_alert(const packet& body);
    void recv_application_data(packet data);
    void recv_handshake(packet data);

    // ---- The handshake (tls_record_layer_handshake.cpp)
    void write_handshake(packet body, tls_message type, flush when = flush::later);
    void finish();

    void recv_message(tls_message type, packet message);
    void recv_hello_request();
    void recv_client_hello(const packet& body);
    void recv_server_hello(const packet& body);
    void recv_certificate(const packet& body);
    void recv_server_hello_done(const packet& body);
    void recv_client_key_exchange(packet body);
    void recv_certificate_verify(packet body, const tls_handshake_hash& before);
    void recv_finished(const packet& body, const tls_handshake_hash& before);

    void begin_handshake();
    bool renegotiates() const;
    bool expects_client_hello() const;
    x509_result verify_peer_certificate();
    certificate_chain own_certificates();
    rsa_private_key own_key();
    bool is_server() const { return context_.role() == tls_role::server; }
    bool has_option(uint32_t option) const;

    tls_socket_provider& provider_;
    tls_socket& socket_;
    tls_context& context_;

    std::unique_ptr<tls_session> write_session_;
    std::unique_ptr<tls_session> read_session_;
    packet outgoing_;    // protected records for the next flush
    packet handshake_;   // bytes of messages that are not complete
    packet sslv2_hello_; // the ClientHello of SSL 2.0 as received, for the digests

    awaited awaited_ = awaited::nothing;
    // The client has proved in this handshake that it owns its certificate.
    bool certificate_verified_ = false;
    bool application_data_allowed_ = false;
    rsa_public_key known_server_; // the server's key in the first handshake
    int idle_messages_ = 0;       // warnings and handshakes since the peer's last data
};

} // namespace tarv_os
