// One connection of the HTTP client. It stays open for the next request of its context.
//
//     http_get.cpp           its way to the server, what it sends, and its end
//     http_get_response.cpp  what it receives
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
        std::optional<http_host> proxy; // for HTTPS it makes a tunnel
        bool https;
        bool unchecked; // the server's certificate
    };
    http_get(httpclient_i& instance, url_context context, const route& way);

    bool matches(const route& way) const; // it is free for a request that goes there
    void request(http_request_text text);
    void send_data(packet data) override;
    void recv_next() override { post_receive(); }
    void close() override;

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
    void give_up(const char* why); // tells the user 502
    void release_socket();
    void finish(uint32_t error);
    void tell(std::string_view what) const;
    bool is_repeating() const { return auth_.now() == http_auth::state::repeat; }
    // Were the body to end here, its user would have no length to tell that it was cut.
    bool lacks_chunks() const { return response_.chunked && !closed_ && !link_.reconnect; }

    // Each is false when it needs more bytes, or nothing more is read.
    bool read_header();
    bool read_chunk();
    bool read_body();
    void take_tunnel_answer(const http_response_head& head);
    void take_header(const http_response_head& head);
    void authenticate(const http_response_head& head);
    void redirect(std::string_view location);
    void deliver(packet piece);
    void end_response();

    const route route_;
    http_host peer_; // the server or the proxy; with its address once that is known
    http_auth auth_;
    bool looking_up_ = false;
    bool closed_ = false; // the user has heard all

    struct {
        serial_ptr<tarv_os::socket> socket;
        bool tunnel_pending = false;
        bool connected = false; // to the server
        bool receiving = false;
        bool sending = false;
        bool peer_closed = false;
        bool shutdown_sent = false;
        bool last_response = false; // the server has said that it closes
        bool reconnect = false;     // for repeating the request
    } link_;

    std::optional<http_request_text> request_; // its body is all that could be sent again
    struct {
        packet held;            // for the wire, not sent yet
        bool probe_due = false; // a probe goes first
        bool probing = false;   // and is out
        bool open = false;      // the header is out, so the body may follow
        bool streamed = false;  // some of it is sent, and not kept
        bool ended = false;
    } upload_;

    packet input_;
    struct {
        int status = -1;      // -1: none yet; 0: the response has ended
        int parts_status = 0; // of a response with parts
        bool header_complete = false;
        int64_t missing = 0; // of the body's length
        bool chunked = false;
        int chunk_size = -1;      // -1: a line with the next one is expected
        bool until_close = false; // the body has no length
    } response_;
};

} // namespace tarv_os
