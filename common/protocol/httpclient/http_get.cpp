#include "common/protocol/httpclient/http_get.h"

#include "common/lib/certificate_names.h"

namespace tarv_os {

constexpr int http_get_receive_size = 2000;
constexpr int max_held_upload = 0x7ffff;

void http_get::log(std::string_view what) const {
    debug::printf("HTTP_GET %s.%u: %s", name(), level(), what);
}

void http_get::serial_event(serial*, event& e) {
    using g = http_get;
    if (instance_)
        dispatch<&g::on_recv_result, &g::on_send_result, &g::on_connected, &g::on_address,
                 &g::on_shutdown>(*this, e);
}

// ---- Connecting

http_get::http_get(httpclient_i& instance, url_context context, const route& way)
    : url_get(instance, context, "HTTP_GET", mem_stamp_of_block(this)), route_(way),
      peer_(way.proxy.value_or(way.server)), auth_(peer_.addr) {
    create_socket();
    link_.socket && !peer_.name.empty() ? look_up() : connect();
}

void http_get::look_up() {
    looking_up_ = route_.dns.get();
    if (looking_up_)
        return send(route_.dns, dns_event_gethostbyname{.name = peer_.name});
    log(lib_string("no dns service: %s", peer_.name));
    link_.shutdown_sent = true;
    send(*link_.socket, socket_event_shutdown{.abort = true, .error = socket_event_shutdown::lost});
}

void http_get::create_socket() {
    link_ = {.tunnel_pending = route_.https && route_.proxy};
    uint32_t options = socket_option::keepalive;
    if (route_.https && route_.unchecked)
        options |= socket_option::tls_unchecked;
    if (link_.tunnel_pending)
        options |= socket_option::tls_upgrade;
    if (route_.provider)
        link_.socket = route_.provider->create_socket(socket_type::stream, options, *this, 0,
                                                      "HTTP_GET_SOCKET", false);
}

void http_get::connect() {
    if (link_.socket)
        send(*link_.socket, socket_event_connect{.addr = peer_.addr, .port = peer_.port});
    else
        send(*this, socket_event_shutdown{.error = socket_event_shutdown::no_route});
}

void http_get::on_address(dns_event_gethostbyname_result& e) {
    looking_up_ = false;
    if (closed_) {
        log("cancelled in pending dns");
        return finish(0);
    }
    if (e.result != dns_result::success || ip_addr_is_any(e.addr)) {
        log(lib_string("unresolved: %s", peer_.name));
        link_.shutdown_sent = true;
        return send(link_.socket.get(),
                    socket_event_shutdown{.abort = true, .error = socket_event_shutdown::lost});
    }
    log(lib_string("resolved: %s => %a", peer_.name, e.addr));
    peer_.addr = e.addr;
    connect();
}

void http_get::on_connected(socket_event_connect_complete& e) {
    if (closed_)
        return;
    if (link_.tunnel_pending) {
        const std::string server = route_.server.with_port();
        send_bytes(packet(lib_string("CONNECT %s HTTP/1.1\r\nHost: %s\r\n\r\n", server, server)));
        return post_receive();
    }
    const certificate_names shown{e.remote_cert_name, std::move(e.dns_names),
                                  std::move(e.ip_addresses)};
    if (route_.https && !route_.unchecked && !shown.include(route_.server.str()))
        return give_up("the server's certificate names another host");
    link_.connected = true;
    send_header();
}

bool http_get::matches(const route& way) const {
    return !closed_ && response_.status == 0 && !link_.last_response && !link_.shutdown_sent &&
           !link_.peer_closed && !route_.proxy && !way.proxy && route_.https == way.https &&
           route_.server == way.server && route_.unchecked == way.unchecked;
}

// ---- Sending

static packet as_chunk(packet data) {
    if (data.empty())
        return packet::empty_packet();
    data.put_head(lib_string("%x\r\n", data.length()));
    data.put_tail("\r\n");
    return data;
}

void http_get::request(http_request_text text) {
    if (request_ && !end_delivered_)
        return debug::printf("httpclient - skip async request");
    const bool is_first = !request_;
    const httpclient_event_request& asked = request_.emplace(std::move(text)).asked;
    upload_ = {.held = packet::empty_packet(),
               .probe_due = is_first && asked.method == httpclient_method::put && asked.username};
    upload_.held.join(request_->mode == body_mode::chunked ? as_chunk(asked.body) : asked.body);
    auth_.begin_request();
    response_ = {};
    input_ = {};
    end_delivered_ = false;
    if (link_.connected)
        send_header();
}

void http_get::send_header() {
    upload_.probing = std::exchange(upload_.probe_due, false);
    upload_.open = !upload_.probing;
    packet bytes(upload_.probing ? request_->probe() : request_->header());
    bytes.put_tail(auth_.header_line(*request_) + "\r\n");
    if (upload_.open && request_->mode != body_mode::chunked) {
        upload_.held = {};
        bytes.join(request_->asked.body);
    }
    if (link_.sending)
        debug::printf("httpclient: socket blocked");
    send_bytes(std::move(bytes));
    post_receive();
    response_ = {};
}

void http_get::send_bytes(packet bytes) {
    link_.sending = true;
    send(link_.socket.get(), socket_event_send{std::move(bytes)});
}

void http_get::send_data(packet data) {
    const bool chunked = request_ && request_->mode == body_mode::chunked;
    if (!request_ || closed_ || upload_.ended || (!data && !chunked))
        return;
    if (upload_.held && upload_.held.length() + data.length() > max_held_upload) {
        log(lib_string("send_data - queued %i, discard %i", upload_.held.length(), data.length()));
        return give_up("too much is waiting to be sent");
    }
    upload_.ended = !data;
    if (!upload_.streamed)
        request_->asked.body.join(data);
    upload_.held.join(!chunked ? std::move(data)
                      : data   ? as_chunk(std::move(data))
                               : packet("0\r\n\r\n"));
    if (upload_.open && !link_.sending)
        send_held();
}

void http_get::send_held() {
    if (!upload_.held.empty()) {
        upload_.streamed = true;
        request_->asked.body = {};
    }
    send_bytes(std::exchange(upload_.held, {}));
}

void http_get::on_send_result(socket_event_send_result&) {
    link_.sending = false;
    if (closed_)
        return shut_down();
    if (!upload_.open || link_.shutdown_sent)
        return;
    if (upload_.held)
        return send_held();
    // A request that may have to be repeated with a password isn't reported as sent yet.
    const http_auth::state auth = auth_.progress();
    const bool may_repeat = auth == http_auth::state::resent ||
                            (auth == http_auth::state::none && request_->asked.username);
    if (request_->mode != body_mode::other || !may_repeat)
        sent();
}

void http_get::post_receive() {
    if (!link_.peer_closed && !std::exchange(link_.receiving, true))
        send(link_.socket.get(),
             socket_event_recv{http_get_receive_size, socket_event_recv::partial});
}

// ---- Closing

void http_get::shut_down() {
    if (!std::exchange(link_.shutdown_sent, true))
        send(link_.socket.get(), socket_event_shutdown{});
}

void http_get::close() {
    log("close received");
    response_.status = 0;
    link_.reconnect = false;
    input_ = upload_.held = {};
    if (!std::exchange(closed_, true))
        recv_data({});
    if (!link_.sending)
        shut_down();
}

void http_get::give_up(const char* why) {
    log(why);
    closed_ = true;
    end_with(bad_gateway);
    close();
}

void http_get::release_socket() {
    if (link_.socket)
        send(route_.provider.get(), serial_event_close{link_.socket.take()});
}

void http_get::on_shutdown(socket_event_shutdown& e) {
    if (link_.reconnect) {
        release_socket();
        create_socket();
        response_ = {};
        input_ = {};
        connect();
    } else if (!looking_up_) {
        finish(e.error);
    }
}

void http_get::finish(uint32_t error) {
    // The user may call back during the notifications below.
    link_.shutdown_sent = link_.peer_closed = true;
    const bool failed = response_.status < 0 || is_repeating() || lacks_chunks();
    if (!std::exchange(closed_, true) && !is_closing()) {
        if (failed) {
            log(lib_string("closing, status=%i", bad_gateway));
            error_ = error;
            status(bad_gateway);
        }
        recv_data({});
    }
    release_socket();
    leave();
}

} // namespace tarv_os
