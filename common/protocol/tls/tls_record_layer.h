// The records and handshakes of one TLS connection: TLS 1.0 and 1.1, RSA key exchange, resumption,
// renegotiation (RFC 2246, 4346, 5746).
#pragma once

#include "common/protocol/tls/tls_context.h"

namespace tarv_os {

class tls_socket;
class tls_socket_provider;

// Belongs to a socket. A fatal alert on either side fails the socket and leaves the record layer
// idle.
class tls_record_layer {
public:
    MEM_CLASS(tls_record_layer, "tls_record_layer")

    // The certificates may be null.
    tls_record_layer(tls_socket_provider& provider, certificate_manager* certificates,
                     tls_socket& socket, tls_context& context);

    // A client waits for the ServerHello, a server for the ClientHello.
    void start(tls_role role);
    void send_client_hello();
    bool is_started() const { return state_ != state::idle; }
    bool takes_application_data() const { return application_data_allowed_; }

    void recv_record(packet record); // a whole one
    // Makes a TLS record of a ClientHello in the format of SSL 2.0; false when it is malformed.
    bool convert_sslv2_hello(packet& record);
    void forget_sslv2_hello() { sslv2_hello_ = {}; }

    void send_application_data(packet data);
    void close_notify();
    void fail(); // the TCP connection is of no more use

private:
    enum class state : uint8_t {
        idle,
        server_listening,
        server_full, // handshake
        server_resuming,
        server_connected,
        client_hello_sent,
        client_resuming,
        client_finishing,
        client_connected,
    };
    enum class flush : uint8_t { now, later };

    void write_records(packet data, tls_content type, flush when = flush::now);
    void write_handshake(packet body, tls_message type, flush when = flush::later);
    void change_write_cipher();
    void send_alert(tls_alert alert);

    tls_socket_provider& provider_;
    certificate_manager* certificates_;
    tls_socket& socket_;
    tls_context& context_;

    std::unique_ptr<tls_session> write_session_;
    std::unique_ptr<tls_session> read_session_;
    packet outgoing_;    // protected records for the next flush
    packet handshake_;   // bytes of messages that are not complete
    packet sslv2_hello_; // as received, for the digests

    state state_ = state::idle;
    uint8_t step_ = 0; // messages received in this state
    bool application_data_allowed_ = false;
};

} // namespace tarv_os
