// A stream socket that uses TLS over a TCP socket.
#pragma once

#include "common/protocol/inet/socket.h"
#include "common/protocol/inet/unauthenticated_peers.h"
#include "common/protocol/tls/tls_record_layer.h"

namespace tarv_os {

// Owns its TCP socket, and returns it to the IP provider when the TCP connection has closed.
class tls_socket final : public socket, public unauthenticated_peer {
public:
    static void describe(const void* object, packet& into);
    MEM_CLASS_DESCRIBED(tls_socket, "tls_socket", describe)

    tls_socket(tls_socket_provider& provider, uint32_t options, const char* name, bool trace);
    ~tls_socket() override;

    void serial_event(serial* sender, event& e) override;
    bool is_closed() const { return state_ == state::closed; } // a closed socket may be deleted
    void drop() { records_->fail(tls_close_reason::connection); }
    void abandon(); // the user is gone: the socket closes automatically, then asks to be deleted

    // ---- For its record layer

    void send_tcp(packet records);
    void recv_application_data(packet data);
    void recv_close_notify();
    void handshake_started(); // records are read even if the user requests no data
    void handshake_done();    // notifies the user after the first handshake
    void fail(tls_close_reason reason);

    enum class way : uint8_t { sent, received };
    void report_error(way which, tls_alert alert);

private:
    enum class state : uint8_t { // dumps show the numbers
        closed,                  // the TCP socket has been returned
        created,                 // not connected
        connecting,
        reading_header, // reads the header of the next record
        reading_body,
        peer_closed,  // shutdown sent to TCP
        tcp_returned, // waits for the user's shutdown
        user_closed,  // shutdown sent to TCP
        failed,       // shutdown sent to TCP
        plain,        // no TLS, unless the user upgrades
    };
    bool is_reading() const {
        return state_ == state::reading_header || state_ == state::reading_body;
    }

    void on_connect(socket_event_connect& e);
    void on_connect_complete(socket_event_connect_complete& e);
    void on_tls_upgrade(socket_event_tls_upgrade&);
    void on_bind(socket_event_bind& e);
    void on_bind_result(socket_event_bind_result& e);
    void on_listen_cancel_complete(socket_event_listen_cancel_complete& e);
    void on_listen_assign(socket_event_listen_assign& e);
    void on_accept(socket_event_accept& e);
    void on_accept_complete(socket_event_accept_complete&);
    void on_send(socket_event_send& e);
    void on_send_result(socket_event_send_result& e);
    void on_recv(socket_event_recv& e);
    void on_recv_result(socket_event_recv_result& e);
    void on_shutdown(socket_event_shutdown& e, serial* sender);
    void on_user_shutdown(bool abort);
    void on_tcp_shutdown(uint32_t error);

    void to_tcp(event e); // does nothing once the TCP socket is returned
    void return_tcp();
    void end(uint32_t error = 0);
    void end_lost_send();
    void copy_local_end();
    void copy_ends();
    void start_client();
    static socket* start_server(serial* taker, const text& local_cert_name);

    void read_header();
    void on_header(const packet& header);
    void on_body(packet body);
    enum class delivery : uint8_t { next, last };
    void deliver(delivery which = delivery::next);
    void capture(way which, packet data);

    tls_socket_provider& provider_;
    socket* tcp_; // null once it is returned
    const std::unique_ptr<tls_context> context_;
    const std::unique_ptr<tls_record_layer> records_;

    state state_ = state::created;
    bool tcp_closed_ = false;
    bool user_closed_ = false;
    bool connected_ = false; // TLS is up, and the user has been notified
    tls_close_reason close_reason_ = tls_close_reason::connection;

    // The record being read
    std::array<uint8_t, 5> header_{};
    int body_length_ = 0;
    bool sslv2_hello_ = false;

    // Flow control
    packet received_;             // application data for the user
    int requested_ = 0;           // number of bytes requested by the user
    bool partial_ = false;        // the user also accepts fewer bytes
    bool send_pending_ = false;   // the user waits for SOCKET_SEND_RESULT
    bool tcp_answers_ = false;    // TCP confirms each send
    bool reading_paused_ = false; // the next record is read when the user requests data
    bool in_handshake_ = true;

    uint32_t captured_out_ = 0; // bytes so far, as sequence numbers of the captured packets
    uint32_t captured_in_ = 0;
};

} // namespace tarv_os
