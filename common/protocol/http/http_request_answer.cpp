#include "common/lib/str.h"
#include "common/protocol/http/command_trace.h"
#include "common/protocol/http/http.h"
#include "common/protocol/http/http_request.h"

namespace tarv_os {

constexpr uint32_t command_read_size = 50000;

void http_request::recv_more() {
    if (!socket_.is_open() || must_pause_reading())
        return;
    socket_.receive();
    want_data_ = false;
}

// ---- Answers

void http_request::refuse(http_code code) {
    request_.status = {code};
    send_status();
}

void http_request::send_status() {
    const http_status& status = *request_.status;
    std::string fields;
    if (status.code == http_code::unauthorized)
        fields = login_.challenge(login_request());
    else if (status.code == http_code::temporary_redirect)
        fields = lib_string("Location: %.1000s\r\n", str::escape_controls(request_.redirect));
    else if (status.code == http_code::moved_to_https || status.code == http_code::moved_to_wss)
        fields = http_secure_location(status.code, head, settings_.https_port);

    const std::string header = status.header(head, fields);
    settings_.http_trace("s=%i response=%s", state_, header.substr(0, header.find_first_of("?\r")));
    socket_.send(packet(header));
    if (state_ != http_method::head)
        socket_.send(packet(status.body()));
    finish_answer();
}

void http_request::send_response(packet content, piece which) {
    const bool last = which == piece::last;
    settings_.http_trace("new send_response(%i) %u %x", last, state_, access_flags);
    if (state_ == http_method::none)
        return debug::printf("unexpected send_response (%x)", level());
    if (request_.status)
        return send_status();

    if (!std::exchange(request_.header_sent, true)) {
        if (http_redirects(head))
            content.drop_head(content.length());
        request_.chunked = !last;
        close_after_ |= last && !head.version_11; // the content ends when the connection closes
        const std::string header = http_content_header(
            head, access_flags, last ? std::optional(content.length()) : std::nullopt);
        settings_.http_trace("state=%u  respone=%s", state_, header.substr(0, header.find('\r')));
        socket_.send(packet(header));
    }
    const bool ends = last || state_ == http_method::head;
    close_after_ |= ends && request_.chunked && !head.version_11;
    if (state_ != http_method::head)
        socket_.send(request_.chunked && head.version_11 ? http_chunk(std::move(content), which)
                                                         : std::move(content));
    if (ends)
        finish_answer();
}

void http_request::send(packet header, packet body, piece which, later_content later) {
    if (state_ == http_method::none)
        return;
    const bool ends = which == piece::last || state_ == http_method::head;
    if (ends && !head.keep_alive) {
        close_after_ = closing_ = true;
        if (header) {
            header.drop_tail(2);
            header.put_tail("Connection: close\r\n\r\n");
        }
    }
    request_.header_sent = true;
    request_.chunked = later == later_content::chunked;
    socket_.send(std::move(header));
    if (state_ != http_method::head)
        socket_.send(std::move(body));
    if (ends)
        finish_answer();
}

void http_request::abort_answer() {
    if (state_ == http_method::none)
        return;
    close_after_ = true;
    finish_answer();
}

void http_request::finish_answer() {
    if (!input_.empty())
        settings_.http_trace("http: %i bytes after request received...", input_.length());
    // Discard the rest of the body, which would otherwise be read as the next request.
    request_.body.read(input_);
    close_after_ |= !request_.body.ended();
    request_.body.data = input_ = {};

    if (close_after_ && !socket_.is_sending() && socket_.is_open())
        socket_.shut_down();
    settings_.http_trace("response done");
    answered_ = kernel::get_timestamp();
    end_request();
}

// ---- Commands

void http_request::cmd_start(packet command) {
    if (command.equal(packet("clog")))
        socket_.keep_out_of_captures();
    const bool flagged = access_flags & httpfile_flag::command_flag;
    send(stream_, cmd_event_start{std::move(command), flagged});
    cmd_read();
}

void http_request::cmd_read() {
    if (state_ != http_method::none && !std::exchange(request_.reading, true))
        send(stream_, cmd_event_read{command_read_size});
}

void http_request::cmd_write(packet data, piece which, uint32_t total) {
    send(stream_, cmd_event_write{std::move(data), which == piece::last, total});
}

void http_request::send_message(packet data, bool close) {
    send(stream_, module_event_message{.data = std::move(data), .close = close});
}

void http_request::trace_command() const {
    if (settings_.cfg_trace)
        trace_web_command(head);
}

// ---- Services of the module

serial* http_request::begin_syslog() {
    return module_.begin_syslog(*this) ? this : nullptr;
}

webdav_share* http_request::webdav() {
    return &module_.webdav();
}

} // namespace tarv_os
