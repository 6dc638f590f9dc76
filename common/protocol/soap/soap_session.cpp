#include "common/os/debug.h"
#include "common/os/kernel.h"
#include "common/protocol/soap/soap_appl.h"

namespace tarv_os {

constexpr int max_request = 9999;

// Time limits of a client, in ticks.
constexpr uint32_t hold_time = 3000;   // longest time that a poll waits for events
constexpr uint32_t poll_time = 6000;   // the next poll must come within this time
constexpr uint32_t detach_time = 1000; // the next connection must come within this time

// ---- Connections

soap_http_session::soap_http_session(soap_appl& appl, const serial& peer)
    : serial(appl.module_, "SOAP-HTTP-SESSION", appl.module_.level()), appl_(appl), peer_(&peer) {}

soap_http_session::~soap_http_session() {
    if (session_)
        session_->detach(*this);
}

void soap_http_session::log_in(const modular_login& login) {
    account_ = login.account;
    is_admin_ = login.admin && !login.level; // other levels may only read
    address_ = login.addr;
}

void soap_http_session::logout() {
    if (session_ && session_->polling_ == this)
        session_->poll_response();
    modular_session::logout();
}

void soap_http_session::write_status(xml_io& document, xml_io::index parent) const {
    const auto session = document.add_tag(parent, "session");
    document.add_attrib_ip(session, "addr", address_);
    document.add_attrib(session, "account", account_ ? account_.c_str() : "ADMIN");
}

// ---- Requests and answers

packet soap_http_session::cmd(packet body) {
    soap_request request(*this, body, max_request, soap_references::resolved);
    if (request.empty())
        return packet::empty_packet();
    if (!request.is_xml()) {
        const std::string text = body.copy_head(max_request).str();
        // Print only what precedes these words: a password may follow them.
        const size_t secret = std::min(text.find("Admin"), text.find("pwd"));
        debug::printf("XML error %s", text.substr(0, secret));
        return packet("<error/>\r\n");
    }
    if (!request.method()) {
        const char* answer = appl_.admin(*this, request.document(), std::move(body));
        return answer ? packet(answer) : packet();
    }
    // Don't trace commands, which may hold passwords.
    if (std::string_view(request.method()) == "Admin") {
        xml_io without_command;
        soap_writer(without_command, appl_.name_space(), "Admin");
        body = without_command.encode();
    }
    appl_.log(*this, std::move(body));
    packet answer = appl_.answer(request);
    appl_.log(*this, answer);
    return answer;
}

soap_writer soap_http_session::answer(const soap_message& request, xml_io& response) const {
    const char* name = response.keep(lib_string("%sResponse", request.method()));
    return {response, appl_.name_space(), name, {.style = request.style()}};
}

const char* soap_http_session::admin_request(const text& command, soap_style style) {
    xml_io document{std::string(command)};
    if (!document.decode())
        return "<error/>";
    style_ = style;
    admin_pending_ = true;
    const char* answer = appl_.admin(*this, document, packet(command.view()));
    if (answer)
        admin_pending_ = false;
    return answer;
}

void soap_http_session::send_response(packet answer) {
    if (std::exchange(admin_pending_, false)) {
        xml_io response;
        soap_writer(response, appl_.name_space(), "AdminResponse", {.style = style_})
            .put_packet_element("return", answer);
        answer = response.encode();
    }
    appl_.module_.send(client(), module_event_cmd_result{.data = std::move(answer)});
}

void soap_http_session::send_response(const serial_ref& connection, packet answer) {
    if (serial* found = connection.get())
        static_cast<soap_http_session*>(found)->send_response(std::move(answer));
}

// ---- Assignment to sessions

// The device's own logins have no account, and differ only in their rights.
bool soap_http_session::may_use(const soap_handle_session& session) const {
    return is_admin() ||
           (account_.view() == session.account_.view() && (account_ || !session.made_by_admin_));
}

bool soap_http_session::attach(soap_handle_session& session) {
    if (!may_use(session))
        return false;
    if (!session_)
        session.attach(*this); // sets session_
    return session_ == &session;
}

void soap_http_session::move_to(soap_handle_session& session) {
    if (session_ == &session)
        return;
    if (session_)
        session_->detach(*this);
    session.attach(*this);
}

soap_handle_session* soap_http_session::initialize(soap_message& request) {
    // A repeated request keeps the session, but drops the poll of this connection.
    if (soap_handle_session* same = session_) {
        if (!may_use(*same))
            return nullptr;
        same->detach(*this);
        same->attach(*this);
        return same;
    }
    std::unique_ptr<soap_handle_session> made = appl_.create_session(request);
    if (!made || !made->handle())
        return nullptr;
    made->account_ = account_;
    made->made_by_admin_ = is_admin();
    appl_.sessions_.put_tail(std::move(made)).attach(*this); // sets session_
    return session_;
}

void soap_http_session::end(int32_t handle) {
    if (soap_handle_session* session = attach_handle(handle))
        session->end();
}

void soap_http_session::poll(int32_t handle, soap_style style) {
    style_ = style;
    if (soap_handle_session* session = attach_handle(handle))
        session->hold_poll(*this);
}

void soap_http_session::serial_timeout(context_t) {
    if (session_)
        session_->poll_response();
}

// ---- Sessions

// Contexts of the timers: each waits for polls or connections.
enum : context_t { no_more_polls, no_more_connections };

soap_handle_session::soap_handle_session(soap_appl& appl)
    : serial(appl.module_, "PHONE-SOAP", appl.module_.level()), soap_handle(appl),
      key_(static_cast<int32_t>(kernel::get_random())), hold_timer_(*this),
      poll_timer_(*this, no_more_polls), detach_timer_(*this, no_more_connections) {}

soap_handle_session::~soap_handle_session() {
    while (soap_http_session* connection = connections_.get_head()) {
        connection->session_ = nullptr;
        appl().idle_http_.put_tail(*connection);
    }
    hold_timer_.stop(); // scripts see that the timers stop
    poll_timer_.stop();
    detach_timer_.stop();
}

void soap_handle_session::attach(soap_http_session& connection) {
    connection.list_element::remove();
    connection.session_ = this;
    connections_.put_tail(connection);
    detach_timer_.stop();
}

void soap_handle_session::detach(soap_http_session& connection) {
    if (polling_ == &connection) {
        polling_ = nullptr;
        hold_timer_.stop();
    }
    connection.session_ = nullptr;
    connections_.remove(connection);
    if (connections_.empty())
        detach_timer_.start(detach_time);
}

void soap_handle_session::end() {
    poll_response();
    // A session that isn't in the list is being closed already.
    for (const soap_handle_session& open : appl().sessions_)
        if (&open == this) {
            appl().sessions_.remove(*this);
            return;
        }
}

void soap_handle_session::serial_timeout(context_t context) {
    if (context == no_more_polls)
        return poll_timeout();
    appl().closing_.put_tail(appl().sessions_.remove(*this));
    send(appl().module_, serial_event_close{this});
}

// ---- Polls

void soap_handle_session::hold_poll(soap_http_session& connection) {
    if (polling_)
        return; // the new poll gets no answer
    polling_ = &connection;
    hold_timer_.init(connection, 0);
    hold_timer_.start(hold_time);
    if (poll_timer_.running())
        poll_timer_.stop();
    else
        poll_resumed();
    if (polling_ && has_events())
        poll_response();
}

void soap_handle_session::poll_response() {
    if (!polling_)
        return;
    xml_io response;
    soap_writer events =
        soap_writer(response, appl().name_space(), "PollResponse", {.style = polling_->style_})
            .begin_struct("return");
    write_events(events);
    packet answer = response.encode();
    appl().log(*this, answer);
    std::exchange(polling_, nullptr)->send_response(std::move(answer));
    hold_timer_.stop();
    poll_timer_.start(poll_time);
}

bool soap_handle_session::check_poll() {
    if (is_polled())
        return true;
    poll_timer_.start(poll_time);
    return false;
}

} // namespace tarv_os
