// The web server:
//
//     http NAME 0 IP4 IP6 TLS CMD [HOME] [/port 80] [/https-port 443] [/force-https] ...
//
// The module accepts connections. Each is an http_request with a connection_socket. It reads a
// request (http_head, http_body), finds the requested resource (http_resource, httpfile), has the
// login checked (http_login) and lets a servlet answer (servlet.h, http_response):
//
//     servlet/    pages: files as they are, templates, the output of commands
//     post/       commands made of a query or a form, and uploads
//     webdav/     the drives, below /DRIVE
//     websocket/  messages to and from a module's session
//
// tftp serves files through the same servlets.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/http/http_request.h"

namespace tarv_os {

class tftp;

class http final : public module_entity, public serial, config_context {
public:
    MEM_CLASS(http, "http")

    explicit http(arguments args);
    ~http() override;
    bool configure(arguments args); // false if a restart is needed to apply the options

    serial* get_serial() override { return this; }

    // Functions that the connections call.
    const http_settings& settings() const { return settings_; }
    replay_guard& proofs() { return proofs_; } // digests seen on all connections
    void renew_nonces();                       // clients with an old nonce must then use a new one
    webdav_share& webdav() const { return *webdav_; }
    bool connected(http_request& request); // false if the request wasn't pending
    // Only one connection at a time shows the log.
    bool begin_syslog(http_request& request); // false if another connection shows it
    void end_syslog(const http_request& request);
    bool shows_syslog(const http_request& request) const { return syslog_ == &request; }

private:
    using request_list = owning_list<http_request, http_listed>;
    struct listener {
        const char* socket_name;
        const char* request_name;
        bool https;
        serial_ptr<socket_provider> provider;
        serial_ptr<tarv_os::socket> socket;
    };

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    void on_listen_result(socket_event_listen_result& e, serial* sender);
    void on_close(serial_event_close& e, serial*);
    void on_cmd(module_event_cmd& e, serial* sender);
    bool make_room_for(const ip_addr& peer); // false if the connection must be refused
    void drop(request_list& from, http_request& request);

    void read_options(arguments args);
    void choose_home();
    uint32_t plain_port() const { return force_https_ ? 0 : port_.value(); } // 0: HTTPS only
    void store_ports(uint32_t stored_port, uint32_t stored_https_port) const;
    enum class scheme : uint8_t { http, https };
    void listen(scheme which);
    void move_port(scheme which);

    packet xml_info(arguments words) override;
    void parse_option_unknown(arguments rest) override;
    void prepare_form() override { form_ = {}; }
    void form_option_unknown(arguments group, config_lines& lines) override;
    void print_extra(config_lines& lines) override { form_.finish(lines); }

    std::array<listener, 3> listeners_; // listening sockets for IPv4, IPv6 and TLS
    const serial_ptr<cmdx> commands_;
    const std::string home_argument_;

    config_bool trace_{this, "trace"};
    config_bool http_trace_{this, "http-trace"};
    config_bool cfg_trace_{this, "cfg-trace"};
    config_bool servlet_trace_{this, "servlet-trace"};
    config_bool no_basic_{this, "no-basic"};
    config_bool force_https_{this, "force-https"};
    config_bool protect_all_{this, "protect-all"};
    config_bool tftp_enabled_{this, "tftp"};
    config_unsigned port_;
    config_unsigned https_port_;
    config_ip filter_addr_{this, "filter-addr"};
    config_ip filter_mask_{this, "filter-mask"};
    config_text home_{this, "home"};

    http_settings settings_;
    replay_guard proofs_;
    http_address_filter filter_;
    http_access_form form_;
    p_timer random_timer_{*this};
    const std::shared_ptr<webdav_share> webdav_;
    std::unique_ptr<tftp> tftp_;

    serial_ptr<http_request> syslog_;
    unauthenticated_peers unauthenticated_; // limits connections without a login
    request_list pending_;                  // connections not accepted yet, the oldest first
    request_list connected_;
    request_list dropped_; // connections dropped to make room, until their sockets are closed
};

} // namespace tarv_os
