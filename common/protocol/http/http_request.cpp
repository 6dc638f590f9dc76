#include "common/protocol/http/http_request.h"

#include "common/lib/str.h"
#include "common/protocol/http/http.h"
#include "common/protocol/http/http_resource.h"

namespace tarv_os {

constexpr uint32_t http_idle_ticks = 9000;
constexpr int http_max_unstored = 50000;
constexpr size_t http_max_unsent = 1000000;
// Limit for websockets, which anyone can open without a login.
constexpr size_t http_max_unsent_messages = 100000;

// ---- The connection

http_request::http_request(http& module, cmdx& commands, const origin& from)
    : serial(from.name, mem_stamp_of_block(this), module.trace, &module), module_(module),
      settings_(module.settings()), commands_(&commands), local_(from.local), https_(from.https),
      socket_(*this, from.provider), login_(*this, settings_, module.proofs(), from.peer) {
    client = from.peer;
    stream_ = commands.create_cmd(*this, 0, "HTTP_CMD", trace);
    socket_.accept(from.listener, https_ ? "HTTPS_SOCKET" : "HTTP_SOCKET", trace);
    idle_timer_.start(http_idle_ticks);
    created_ = kernel::get_timestamp();
}

// Closes socket and stream, which still exist here only if the module itself ends.
http_request::~http_request() {
    servlet_.reset();
    socket_.close();
    if (stream_.get()) {
        send(stream_, cmd_event_close{});
        send(commands_.get(), serial_event_close{stream_.get()});
    }
}

void http_request::serial_event(serial* sender, event& e) {
    settings_.http_trace("%s.%i event %x ", name(), level(), e.number());
    using r = http_request;
    dispatch<&r::on_recv_result, &r::on_send_result, &r::on_login_result, &r::on_cmd_read_result,
             &r::on_cmd_write_result, &r::on_message, &r::on_accept_complete, &r::on_shutdown,
             &r::on_cmd_close_result>(*this, e, sender);
    set_buffered_bytes(head_reader_.buffered() + static_cast<size_t>(input_.length()) +
                       std::min(unread_, socket_.unsent()));

    // The syslog page never ends, so only a pending receive shows that its browser has
    // disconnected.
    const bool reads_on = (want_data_ || state_ == http_method::none) && !must_pause_reading();
    if ((reads_on || module_.shows_syslog(*this)) && socket_.is_open() && !closing_) {
        settings_.http_trace("recv_partial");
        socket_.receive();
    }
}

// Pauses a client that uploads faster than we can store, or doesn't read its answers.
bool http_request::must_pause_reading() const {
    const size_t most =
        state_ == http_method::websocket ? http_max_unsent_messages : http_max_unsent;
    return socket_.unsent() > most || (servlet_ && servlet_->unstored() > http_max_unstored);
}

void http_request::serial_timeout(context_t context) {
    const bool is_servlets_timer = context != 0;
    if (is_servlets_timer && !servlet_)
        debug::printf("ERROR: timeout without servlet");
    else if (is_servlets_timer)
        call_servlet([](servlet& s) { s.timeout(); });
    else if (socket_.is_open() && (!servlet_ || servlet_->idle_close()))
        socket_.shut_down();
}

void http_request::on_accept_complete(socket_event_accept_complete&, serial*) {
    if (!socket_.is_open())
        debug::printf("http: accept_complete on terminated session");
    else if (module_.connected(*this))
        socket_.receive();
    else
        debug::printf("http: accept_complete on connected session");
}

void http_request::on_recv_result(socket_event_recv_result& e, serial*) {
    idle_timer_.start(http_idle_ticks);
    record_activity();
    settings_.http_trace("recv %i + %i", input_.length(), e.data.length());
    const bool closed = e.result == socket_event_recv_result::closed;
    const bool is_wanted = socket_.is_open();
    if (closed)
        socket_.peer_closed();
    if (!socket_.exists())
        return;
    if (is_wanted) {
        input_.join(std::move(e.data));
        receive();
    }
    if (closed) {
        settings_.http_trace("closed");
        socket_.shut_down();
    }
}

void http_request::on_send_result(socket_event_send_result&, serial*) {
    if (!socket_.exists())
        return;
    idle_timer_.start(http_idle_ticks);
    record_activity();
    socket_.piece_sent();
    if (socket_.is_sending() || !socket_.is_open())
        return;
    if (state_ == http_method::none) {
        close_after_ ? socket_.shut_down() : receive();
    } else if (request_.header_sent) { // otherwise the result belongs to an earlier answer
        settings_.http_trace("servlet->send_result");
        call_servlet([](servlet& s) { s.send_result(); });
    }
}

void http_request::on_shutdown(socket_event_shutdown&, serial*) {
    if (!socket_.exists())
        return;
    socket_.close();
    if (stream_.get())
        send(stream_, cmd_event_close{});
    else
        send(module_, serial_event_close{this});
}

void http_request::on_cmd_close_result(cmd_event_close_result&, serial*) {
    send(commands_.get(), serial_event_close{std::exchange(stream_, {}).get()});
    send(module_, serial_event_close{this});
}

void http_request::write_status(xml_io& document, xml_io::index parent) const {
    const xml_io::index session = document.add_tag(parent, "session");
    const uint32_t now = kernel::get_timestamp();
    if (!head.uri.empty())
        document.add_attrib(session, "url", str::escape_controls(lib_string("%-50e", head.uri)));
    document.add_attrib(session, "prot", https_ ? "HTTPS" : "HTTP");
    document.add_attrib_ip(session, "addr", client);
    document.add_attrib_unsigned(session, "requests", requests_);
    document.add_attrib_unsigned(session, "up-time", (now - created_) / timestamps_per_second);
    document.add_attrib_unsigned(session, "idle-time",
                                 answered_ ? (now - answered_) / timestamps_per_second : 0);
}

// ---- Events for the servlet

template <class Call>
void http_request::call_servlet(Call call) {
    if (!servlet_ || !request_.admitted)
        return;
    in_servlet_ = true;
    call(*servlet_);
    in_servlet_ = false;
    if (state_ == http_method::none)
        servlet_.reset();
}

void http_request::on_cmd_read_result(cmd_event_read_result& e, serial*) {
    idle_timer_.start(http_idle_ticks);
    if (!socket_.exists())
        return;
    if (!std::exchange(request_.reading, false))
        return debug::printf(
            "ERROR http_request::cmd_read_result() %s.%u no servlet !!! state=%u uri=%s", name(),
            level(), state_, head.uri);
    settings_.http_trace("servlet:cmd_read_result(%i %i)", e.data.length(), e.complete);
    call_servlet([&](servlet& s) { s.cmd_read_result(std::move(e.data), e.complete); });
}

void http_request::on_cmd_write_result(cmd_event_write_result& e, serial*) {
    if (!socket_.exists())
        return;
    if (!servlet_)
        return debug::printf("ASSERT: %s", "ERROR:cmd_write_result: no servlet !!!");
    settings_.http_trace("servlet:cmd_write_result");
    call_servlet([&](servlet& s) { s.cmd_write_result(std::move(e.data)); });
}

void http_request::on_message(module_event_message& e, serial*) {
    if (socket_.is_open() && socket_.unsent() > 2 * http_max_unsent)
        socket_.abort(); // messages would queue without limit if the client reads nothing
    call_servlet([&](servlet& s) { s.message(std::move(e.data), e.close); });
}

void http_request::show_log(packet line) {
    call_servlet([&](servlet& s) { s.cmd_read_result(std::move(line), false); });
}

// ---- Requests

void http_request::enter(http_method state) {
    settings_.http_trace("state=%u->%u (%u)", state_, state, level());
    state_ = state;
}

void http_request::receive() {
    want_data_ = true;
    if (state_ == http_method::none && read_head()) {
        begin_request();
        want_data_ = state_ == http_method::none;
    }
    if (http_method_has_body(state_)) {
        read_body();
    } else if (state_ != http_method::none) {
        if (!request_.body.read(input_))
            input_ = {};
        request_.body.data = {};
    }
}

bool http_request::read_head() {
    if (close_after_) {
        input_ = {};
        return false;
    }
    switch (head_reader_.read(input_)) {
    case http_head_reader::result::found:
        return true;
    case http_head_reader::result::too_long:
        debug::printf("error: http header len exceeded, closing");
        [[fallthrough]];
    case http_head_reader::result::endless:
        socket_.shut_down();
        break;
    case http_head_reader::result::incomplete:
        break;
    }
    return false;
}

void http_request::trace_head() const {
    if (head.method != http_method::none)
        settings_.http_trace("uri=%s", head.path);
    if (head.has_length)
        settings_.http_trace("C-len=%u", head.content_length);
    if (!head.boundary.empty())
        settings_.http_trace("Boundary=%s", head.boundary);
    if (head.close_after)
        settings_.http_trace("Close-token");
    if (head.upgrade)
        settings_.http_trace("Upgrade");
    if (head.chunked)
        settings_.http_trace("HTTP:chunked post");
}

void http_request::begin_request() {
    ++requests_;
    unread_ = socket_.unsent();
    answered_ = 0;
    head = http_head::read(head_reader_.text(), settings_.home, head);
    request_ = {.body = http_body(head, settings_.http_trace)};
    close_after_ = head.close_after;
    enter(head.method);
    trace_head();

    const http_resource named =
        head.refusal ? http_resource() : http_resource::find(head, settings_);
    request_.type = named.type;
    file = named.file;
    access_flags = named.access_flags;
    if (head.refusal)
        request_.status = {*head.refusal};
    else if (head.digest)
        login_.start(login_request(), stream_);

    // A PROPFIND with depth 0 needs no login: clients send it before they know that they need a
    // password.
    if (state_ == http_method::propfind && head.depth == 0)
        access_flags = httpfile_flag::is_public;
    if (settings_.force_https && !https_)
        request_.status = {request_.type == httpfile_type::websocket ? http_code::moved_to_wss
                                                                     : http_code::moved_to_https};
    if (!request_.status)
        start_servlet();
    else if (!login_.awaited())
        send_status();

    if (head.expect_continue && state_ != http_method::none)
        socket_.send(packet(head.version_11 ? "HTTP/1.1 100 Continue\r\n\r\n"
                                            : "HTTP/1.0 100 Continue\r\n\r\n"));
}

void http_request::start_servlet() {
    if (state_ == http_method::options)
        return refuse(http_code::options);
    if (state_ == http_method::get && request_.type == httpfile_type::websocket) {
        enter(http_method::websocket);
        head.keep_alive = close_after_ = false;
        request_.body = {};
    }
    servlet_ = servlet_factory(*this, request_.type, state_);
    if (servlet_)
        login_.start(login_request(), stream_);
    else
        refuse(http_code::not_found);
}

http_login_request http_request::login_request() const {
    return {head, request_.type, access_flags, client, https_, commands_};
}

void http_request::on_login_result(module_event_login_result& e, serial* sender) {
    if (!login_.accept_result(sender, e))
        return;
    if (module_.proofs().is_full())
        module_.renew_nonces();
    if (!socket_.exists())
        return;
    request_.redirect = e.redirect;
    if (const auto refusal = login_.refusal(login_request(), e); refusal && !request_.status)
        request_.status = {*refusal};
    if (!request_.status) {
        settings_.http_trace("servlet:login_ok");
        request_.level = e.level;
        request_.admitted = true;
        if (!login_.user().empty() || state_ == http_method::websocket)
            leave_unauthenticated(); // a websocket authenticates its user itself
        call_servlet([](servlet& s) { s.login_ok(); });
    }
    if (http_method_has_body(state_))
        receive();
    else if (state_ != http_method::none && request_.status)
        send_status();
}

void http_request::read_body() {
    http_body& body = request_.body;
    const bool is_endless = state_ == http_method::websocket;
    if (login_.awaited()) {
        want_data_ = false;
        return;
    }
    if (is_endless) {
        body.data.join(std::move(input_));
    } else if (!body.read(input_)) {
        debug::printf("error: http chunk too long (state=%u,src=%a,dst=%a)", state_, client,
                      local_);
        return socket_.shut_down();
    }

    const bool complete = body.complete();
    const bool has_ended = complete && !is_endless;
    const bool is_news = complete ? !request_.body_delivered : !body.data.empty();
    request_.body_delivered |= has_ended;
    if (is_news && !request_.status) {
        settings_.http_trace("servlet:recv_content(%i %i)", body.data.length(), complete);
        call_servlet([&](servlet& s) { s.recv_content(body.data, complete); });
    }
    if (state_ == http_method::none)
        return;
    want_data_ &= !has_ended;
    if (!request_.status)
        return;
    body.data = {};
    if (complete)
        send_status();
}

void http_request::end_request() {
    settings_.http_trace("delete servlet");
    enter(http_method::none);
    request_.admitted = request_.reading = false;
    if (!in_servlet_)
        servlet_.reset();
    module_.end_syslog(*this);
    login_.end_request();
    want_data_ = true;
}

} // namespace tarv_os
