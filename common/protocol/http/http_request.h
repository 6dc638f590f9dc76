// One connection of the web server, with the request that it is serving.
//
//     http_request.cpp         events of the connection, and the way of a request to its servlet
//     http_request_answer.cpp  services for the servlet
#pragma once

#include "common/lib/list.h"
#include "common/os/command_events.h"
#include "common/os/serial_ptr.h"
#include "common/os/services.h"
#include "common/os/timer.h"
#include "common/protocol/http/connection_socket.h"
#include "common/protocol/http/http_body.h"
#include "common/protocol/http/http_login.h"
#include "common/protocol/http/servlet.h"
#include "common/protocol/inet/unauthenticated_peers.h"

namespace tarv_os {

class http;

struct http_listed : list_element {};

// The module owns the connection, and deletes it when that sends SERIAL_CLOSE.
class http_request final : public servlet_context,
                           public serial,
                           public http_listed,
                           public unauthenticated_peer {
public:
    MEM_CLASS(http_request, "http_request")

    struct origin {
        const char* name;
        socket_provider& provider;
        serial& listener;
        ip_addr peer, local;
        bool https;
    };
    http_request(http& module, cmdx& commands, const origin& from);
    ~http_request() override;

    bool https() const { return https_; }
    void abort() { socket_.abort(); }
    void show_log(packet line); // shows a line of the log on the syslog page
    void write_status(xml_io& document, xml_io::index parent) const;

private:
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t context) override;
    void on_accept_complete(socket_event_accept_complete&, serial*);
    void on_recv_result(socket_event_recv_result& e, serial*);
    void on_send_result(socket_event_send_result&, serial*);
    void on_shutdown(socket_event_shutdown&, serial*);
    void on_login_result(module_event_login_result& e, serial* sender);
    void on_cmd_read_result(cmd_event_read_result& e, serial*);
    void on_cmd_write_result(cmd_event_write_result& e, serial*);
    void on_cmd_close_result(cmd_event_close_result&, serial*);
    void on_message(module_event_message& e, serial*);

    bool must_pause_reading() const;
    void receive();
    bool read_head();
    void begin_request();
    void trace_head() const;
    void start_servlet();
    void read_body();
    void end_request();
    void enter(http_method state);
    template <class Call>
    void call_servlet(Call call);
    http_login_request login_request() const;

    void refuse(http_code code);
    void send_status();
    void finish_answer();

    std::string_view user() const override { return login_.user(); }
    unsigned user_level() const override { return request_.level; }
    std::string_view realm() const override { return settings_.realm; }
    const trace_switch& servlet_trace() const override { return settings_.servlet_trace; }
    const trace_switch& http_trace() const override { return settings_.http_trace; }
    void send_response(packet content, piece which) override;
    void send(packet header, packet body, piece which, later_content later) override;
    using serial::send;
    void set_status(http_status status) override { request_.status = std::move(status); }
    void abort_answer() override;
    void recv_more() override;
    void cmd_start(packet command) override;
    void cmd_read() override;
    void cmd_write(packet data, piece which, uint32_t total) override;
    void send_message(packet data, bool close) override;
    void trace_command() const override;
    serial* begin_syslog() override;
    webdav_share* webdav() override;

    http& module_;
    const http_settings& settings_;
    const serial_ptr<cmdx> commands_;
    const ip_addr local_;
    const bool https_;
    p_timer idle_timer_{*this};
    serial_ref stream_;
    connection_socket socket_;
    http_login login_;

    packet input_;
    http_head_reader head_reader_;
    bool want_data_ = false;
    bool close_after_ = false; // true if no further request may be read
    bool closing_ = false;     // true once nothing more is read

    uint32_t requests_ = 0;
    size_t unread_ = 0;     // unsent bytes of earlier answers when this request arrived
    uint32_t created_ = 0;  // time stamp of the connection's start
    uint32_t answered_ = 0; // time stamp of the last answer's end; 0 while there is none

    // Method of the current request; `none` between requests.
    http_method state_ = http_method::none;
    struct {
        httpfile_type type = httpfile_type::none;
        std::optional<http_status> status;
        text redirect; // where the login sends the client
        uint8_t level = 0;
        http_body body;
        bool admitted = false;       // login_ok() has been called
        bool body_delivered = false; // the servlet knows that the body is complete
        bool reading = false;        // a CMD_READ waits for its result
        bool header_sent = false;
        bool chunked = false;
    } request_;
    std::unique_ptr<servlet> servlet_;
    bool in_servlet_ = false;
};

} // namespace tarv_os
