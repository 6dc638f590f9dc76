// One connection of the HTTP client. It stays open for the next request of its context.
//
//     http_get.cpp           connecting, sending and closing
//     http_get_response.cpp  receiving
#pragma once

#include "common/protocol/httpclient/http_auth.h"
#include "common/protocol/httpclient/httpclient_i.h"
#include "common/protocol/inet/dns_event.h"

namespace tarv_os {

struct http_response_head;

class http_get final : public url_get {
public:
    MEM_CLASS(http_get, "http_get")

    struct route {
        serial_ptr<socket_provider> provider;
        serial_ref dns;
        http_host server;
        std::optional<http_host> proxy; // HTTPS passes it through a tunnel
        bool https;
        bool unchecked; // any server certificate is accepted
    };
    http_get(httpclient_i& instance, url_context context, const route& way);

    // True if the connection is free, and leads to the same server.
    bool matches(const route& way) const;
    void request(http_request_text text);
    void send_data(packet data) override;
    void recv_next() override { post_receive(); }
    void close() override;
    bool is_idle_at_proxy() const override { return route_.proxy && has_ended() && !closed_; }

private:
    using body_mode = http_request_text::body_mode;
    static constexpr int bad_gateway = 502;

    void serial_event(serial* sender, event& e) override;
    void on_address(dns_event_gethostbyname_result& e);
    void on_connected(socket_event_connect_complete& e);
    void on_send_result(socket_event_send_result&);
    void on_recv_result(socket_event_recv_result& e);
    void on_shutdown(socket_event_shutdown& e);

    void create_socket();
    void look_up();
    void connect();
    void send_header();
    void send_bytes(packet bytes);
    void send_held();
    void post_receive();
    void shut_down();
    void give_up(const char* why); // ends the request with status 502
    void release_socket();
    void finish(uint32_t error);
    void log(std::string_view what) const;
    bool is_repeating() const { return auth_.progress() == http_auth::state::must_resend; }
    // True if a chunked body would end early here. The user couldn't notice, because a chunked body
    // has no announced length.
    bool lacks_chunks() const { return response_.chunked && !closed_ && !link_.reconnect; }

    // The read functions return false if they need more bytes, or if nothing more is to be read.
    bool read_part();
    bool read_header();
    bool read_chunk();
    bool read_body();
    void handle_tunnel_answer(const http_response_head& head);
    void handle_header(const http_response_head& head);
    void expect_body(const http_response_head& head);
    void authenticate(const http_response_head& head);
    void redirect(std::string_view location);
    void deliver(packet piece);
    void end_response();

    const route route_;
    http_host peer_; // the server or the proxy, with its address once known
    http_auth auth_;
    bool looking_up_ = false;
    bool closed_ = false; // the user has received everything

    struct {
        serial_ptr<tarv_os::socket> socket;
        bool tunnel_pending = false;
        bool connected = false; // true once connected to the server
        bool receiving = false;
        bool sending = false;
        bool peer_closed = false;
        bool shutdown_sent = false;
        bool last_response = false; // true if the server closes after this response
        bool reconnect = false;     // connect again to repeat the request
    } link_;

    std::optional<http_request_text>
        request_; // the current request; its body is kept only while it can be sent again
    struct {
        packet held;            // data that waits to be sent
        bool probe_due = false; // a probe must be sent first
        bool probing = false;   // true until the response to the probe arrives
        bool open = false;      // true once the header is sent, so that the body may follow
        bool streamed = false;  // true if part of the body was sent and not kept
        bool ended = false;
    } upload_;

    packet input_;
    struct {
        int status = -1;      // status of the response; -1: none yet; 0: the response has ended
        int parts_status = 0; // status of a multipart response
        bool header_complete = false;
        int64_t missing = 0; // bytes of the body that haven't arrived yet
        bool chunked = false;
        int chunk_size = -1;      // -1 while the line with the next size is expected
        bool until_close = false; // the body ends when the server closes the connection
    } response_;
};

} // namespace tarv_os
