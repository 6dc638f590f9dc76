#include "common/protocol/httpclient/http_get.h"
#include "common/protocol/httpclient/http_response_head.h"

#include <algorithm>
#include <limits>

namespace tarv_os {

constexpr int max_response_header = 2000;
constexpr int max_response_chunk_line = 8;
constexpr int max_redirects = 5;

// Limits a length to the range of int, which packets and events use.
static int at_most_int(int64_t length) {
    return static_cast<int>(std::min<int64_t>(length, std::numeric_limits<int>::max()));
}

void http_get::on_recv_result(socket_event_recv_result& e) {
    link_.receiving = false;
    link_.peer_closed = e.result == socket_event_recv_result::closed;
    input_.join(std::move(e.data));
    const bool was_tunnel_pending = link_.tunnel_pending;

    while (!input_.empty()) {
        const bool unwanted = closed_ || link_.reconnect || end_delivered_;
        if (unwanted) {
            input_ = {};
            post_receive();
        } else if (!read_part()) {
            break;
        }
    }

    if (was_tunnel_pending && !link_.tunnel_pending)
        return;
    if (link_.peer_closed) {
        log(lib_string("SOCKET_RESULT_CLOSED socket_send_pending=%u", link_.sending));
        if (lacks_chunks())
            give_up("last chunk missing");
        else if (!link_.reconnect)
            close();
    } else if (!response_.header_complete || response_.status <= 0) {
        post_receive();
    }
}

bool http_get::read_part() {
    if (!response_.header_complete)
        return read_header();
    return response_.chunked ? read_chunk() : read_body();
}

// ---- Headers

bool http_get::read_header() {
    int length, end;
    const bool found = input_.find_empty_line(length, end);
    if (found ? length > max_response_header : input_.length() > max_response_header + 3) {
        give_up("header too large");
        return false;
    }
    if (!found)
        return false;
    const http_response_head head(input_.take_head(length + end).str());
    if (link_.tunnel_pending) {
        handle_tunnel_answer(head);
        return false;
    }
    handle_header(head);
    return true;
}

void http_get::handle_tunnel_answer(const http_response_head& head) {
    log(lib_string("tunnel status=%i", head.status.value_or(0)));
    link_.tunnel_pending = false;
    input_ = {};
    if (head.status.value_or(0) / 100 == 2)
        send(link_.socket.get(), socket_event_tls_upgrade{});
    else
        shut_down();
}

void http_get::handle_header(const http_response_head& head) {
    const int code = head.status.value_or(response_.parts_status);
    if (head.status)
        log(lib_string("status=%i", code));
    else if (!code)
        return give_up("no status");
    if (code < 200) { // an interim response; the final one follows
        status(code, 0, false);
        return post_receive();
    }

    response_ = {.status = code, .parts_status = response_.parts_status};
    if (head.status)
        authenticate(head);
    if (code == 301 || code == 302 || code == 307)
        redirect(head.location);
    for (const std::string& line : head.other_lines)
        header_line(line);

    link_.last_response |= head.closes;
    if (head.multipart) {
        debug::printf("multipart");
        response_ = {.status = 0, .parts_status = code};
    } else {
        expect_body(head);
    }
    if (!is_repeating() && !closed_)
        status(response_.status, at_most_int(response_.missing), response_.header_complete);
    post_receive();

    if (closed_) // the user may close the request in status()
        return;
    const bool awaits_body = response_.missing || response_.chunked || response_.until_close;
    if (is_repeating() && head.closes) {
        link_.reconnect = true;
        shut_down();
    } else if (response_.header_complete && !awaits_body) {
        end_response();
    }
}

// Determines where the body ends (RFC 9112, section 6.3).
void http_get::expect_body(const http_response_head& head) {
    const bool has_body = request_->asked.method != httpclient_method::head;
    response_.header_complete = true;
    response_.chunked = has_body && head.chunked;
    response_.missing = has_body && !head.chunked ? head.content_length.value_or(0) : 0;
    const bool tells_length = head.content_length || !has_body;
    response_.until_close = (head.says_close || (head.closes && !tells_length)) &&
                            !response_.missing && !response_.chunked;
}

void http_get::authenticate(const http_response_head& head) {
    if (upload_.probing && response_.status < 300)
        return auth_.probe_passed();
    if (response_.status < 300)
        auth_.succeeded();
    if (response_.status != 401)
        return;
    const auto before = auth_.progress();
    const bool can_repeat = upload_.probing || (!request_->is_streamed() && !upload_.streamed);
    if (const char* failure = auth_.challenged(*request_, can_repeat))
        log(lib_string("authentication %s auth-state=%u", failure, before));
    else if ((failure = auth_.read_challenges(head.challenges)))
        log(lib_string("authentication %s", failure));
}

// A streamed body can't be sent again, so then the user receives the redirection itself.
void http_get::redirect(std::string_view location) {
    if (location.empty() || request_->redirects >= max_redirects || upload_.streamed ||
        is_closing())
        return;
    const auto url = request_->target.redirected_to(location);
    if (!url)
        return;
    log(lib_string("redirect #%i: %s", request_->redirects + 1, request_->target.file()));
    handed_over_ = true;
    httpclient_event_request next = request_->asked;
    next.url = *url;
    next.username = next.password = next.file_name = {};
    instance_->request(context_, std::move(next), request_->redirects + 1);
    if (upload_.ended)
        instance_->send_data(context_, {});
    shut_down();
}

// ---- Bodies

// The user only asks for more after receiving data. If it gets none, ask here.
void http_get::deliver(packet piece) {
    if (is_repeating() || is_closing())
        post_receive();
    else
        recv_data(std::move(piece));
}

bool http_get::read_body() {
    if (response_.until_close) {
        deliver(std::exchange(input_, {}));
        return false;
    }
    packet piece = input_.take_head(at_most_int(response_.missing));
    response_.missing -= piece.length();
    const bool last = !response_.missing;
    piece.set_sort_key(last);
    deliver(std::move(piece));
    if (!last || closed_)
        return false;
    end_response();
    post_receive();
    return link_.peer_closed; // if false, the next part is read when more bytes arrive
}

bool http_get::read_chunk() {
    int& size = response_.chunk_size;
    if (size > 0) {
        if (input_.length() - 2 < size) {
            post_receive();
            return false;
        }
        packet chunk = input_.take_head(std::exchange(size, -1));
        input_.drop_head(2);
        deliver(std::move(chunk));
        return true;
    }
    int length, end;
    const bool whole = input_.find_eol(length, end);
    if (length > max_response_chunk_line + !whole) { // a CR may still wait for its LF
        give_up("chunkheader too large");
        return false;
    }
    if (whole) {
        const std::string line = input_.take_head(length + end).str();
        if (length)
            size = std::max(str::to_int(line, 16), 0);
    }
    if (size == 0)
        end_response();
    else if (!whole || input_.empty())
        post_receive();
    return whole;
}

void http_get::end_response() {
    response_ = {.status = 0, .parts_status = response_.parts_status};
    if (response_.parts_status) // only a part of a multipart response has ended
        return;
    input_ = {};
    if (handed_over_ || !is_repeating())
        return recv_data({});
    log("try again with authentication");
    send_header();
}

} // namespace tarv_os
