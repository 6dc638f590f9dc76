// A TCP socket that speaks TLS.
#pragma once

#include "common/protocol/inet/socket.h"
#include "common/protocol/tls/tls_session_cache.h"

namespace tarv_os {

class tls_record_layer;
class tls_socket_provider;

// What ended a connection on this side, as the user hears it in the final SOCKET_SHUTDOWN.
enum class tls_close_reason : uint8_t {
    none, // the error of the TCP socket counts
    unknown_ca,
    alert, // any other that this side has sent
};

// Owns its TCP socket, which it gives back to the IP provider when that has closed.
class tls_socket final : public socket {
public:
    static void describe(const void* object, packet& into);
    MEM_CLASS_DESCRIBED(tls_socket, "tls_socket", describe)

    // The certificates and the log receiver may be null.
    tls_socket(tls_socket_provider& provider, socket_provider& ip_provider,
               certificate_manager* certificates, serial* log_receiver, uint32_t options,
               const char* name, bool trace);
    ~tls_socket() override;

    void serial_event(serial* sender, event& e) override;

    bool is_closed() const { return state_ == state::closed; } // and may be deleted
    tls_endpoints endpoints() const;                           // of the TCP socket

    // ---- For its record layer

    void send_tcp(packet records);
    void recv_application_data(packet data);
    void handshake_started(); // records are read whether the user asks for data or not
    void handshake_done();
    void connect_complete(); // the user hears of it once
    void accept_complete();
    void fail(tls_close_reason reason); // aborts the TCP connection

    enum class alert_direction : uint8_t { sent, received };
    void report_error(alert_direction direction, tls_alert alert);

private:
    enum class state : uint8_t {
        closed,  // everything is given back
        created, // not connected
        connecting,
        reading_header, // of the next record
        reading_body,
        peer_closed,  // shutdown sent to TCP
        tcp_returned, // waits for the user's shutdown
        user_closed,  // shutdown sent to TCP
        failed,       // the same
        plain,        // no TLS, unless the user upgrades
    };

    tls_socket_provider& provider_;
    socket_provider& ip_provider_;
    serial* log_receiver_;
    socket* tcp_ = nullptr; // null once it is given back
    const std::unique_ptr<tls_context> context_;
    const std::unique_ptr<tls_record_layer> records_;

    state state_ = state::created;
    bool tcp_closed_ = false;
    bool user_closed_ = false;
    bool connected_ = false; // and the user knows it
    tls_close_reason close_reason_ = tls_close_reason::none;

    // The record that is being read
    std::array<uint8_t, 5> header_{};
    uint16_t body_length_ = 0;
    bool sslv2_hello_ = false;

    // Flow control
    packet received_;             // application data for the user
    int requested_ = 0;           // bytes that the user waits for; 0: he doesn't
    bool partial_ = false;        // fewer will do
    bool send_pending_ = false;   // the user waits for SOCKET_SEND_RESULT
    bool reading_paused_ = false; // the next record waits for the user
    bool in_handshake_ = false;

    uint32_t captured_out_ = 0; // bytes, which number the captured packets
    uint32_t captured_in_ = 0;
};

} // namespace tarv_os
