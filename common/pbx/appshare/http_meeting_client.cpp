#include "common/pbx/appshare/http_meeting_client.h"

#include "common/os/debug.h"

namespace tarv_os {

constexpr size_t max_meeting_reply = 3999;

http_meeting_client::http_meeting_client(serial& user, const names& named)
    : serial(user, named.of_serial, mem_stamp_of_block(this)), user_(&user), names_(named) {}

http_meeting_client::~http_meeting_client() {
    end_session();
}

httpclient_event_request http_meeting_client::post_of(text url, xml_body_writer& document) {
    httpclient_event_request request{
        .method = httpclient_method::post, .url = std::move(url), .body = document.to_packet()};
    request.content_length = request.body.length();
    return request;
}

void http_meeting_client::serial_event(serial* sender, event& e) {
    using self = http_meeting_client;
    if (sender && sender == session_.get())
        dispatch<&self::on_status, &self::on_data, &self::on_session_closed>(*this, e);
    else
        dispatch<&self::on_create, &self::on_delete, &self::on_close>(*this, e, serial_ref(sender));
}

void http_meeting_client::expect(bool holds, const char* at) const {
    if (!holds)
        assertion_failed(lib_string("%s %s", names_.in_assertions, at).c_str());
}

// ---- Requests

void http_meeting_client::on_create(appshare_event_create& request, serial_ref& sender) {
    expect(state_ != state::closed, "APPSHARE_CREATE");
    const auto refuse = [&](appshare_error code) {
        send(sender, appshare_event_create_result{.code = code});
    };
    if (state_ != state::idle)
        return refuse(appshare_error::busy);
    if (!request.name || !request.title)
        return refuse(appshare_error::invalid_parameters);
    if (!open_session())
        return refuse(appshare_error::no_http_client);
    std::unique_ptr<hosted_meeting> meeting = make_meeting();
    meeting->name = std::move(request.name);
    meeting->title = std::move(request.title);
    creating_ = true;
    begin(std::move(meeting));
}

void http_meeting_client::on_delete(appshare_event_delete& request, serial_ref& sender) {
    expect(state_ != state::closed, "APPSHARE_DELETE");
    auto meeting = std::dynamic_pointer_cast<hosted_meeting>(request.meeting);
    if (state_ != state::idle || !meeting || !open_session())
        return send(sender, appshare_event_delete_result{});
    creating_ = false;
    begin(std::move(meeting));
}

void http_meeting_client::on_close(appshare_event_close&, serial_ref& sender) {
    expect(state_ == state::idle, "APPSHARE_CLOSE");
    state_ = state::closed;
    send(sender, appshare_event_close_result{});
}

// ---- The operation under way

http_meeting_client::step http_meeting_client::current_step() const {
    if (state_ == state::first_request)
        return creating_ ? step::create_first : step::delete_first;
    return creating_ ? step::create_second : step::delete_second;
}

void http_meeting_client::begin(std::shared_ptr<hosted_meeting> meeting) {
    state_ = state::first_request;
    meeting_ = std::move(meeting);
    send(session_, *request_for(current_step(), *meeting_));
}

void http_meeting_client::set_failed(appshare_error code, uint32_t value) {
    state_ = state::failed;
    error_ = code;
    error_value_ = value;
}

void http_meeting_client::finish() {
    const bool failed = std::exchange(state_, state::idle) == state::failed;
    std::shared_ptr<hosted_meeting> meeting = std::move(meeting_);
    if (!creating_)
        send(user_, appshare_event_delete_result{});
    else if (failed)
        send(user_, appshare_event_create_result{.code = error_, .value = error_value_});
    else
        send(user_, appshare_event_create_result{.meeting = std::move(meeting)});
}

// ---- HTTP sessions

bool http_meeting_client::open_session() {
    provider_ = the_httpclient_provider;
    if (provider_)
        session_ = provider_->create_httpclient_session(*this, names_.of_sessions);
    return session_.get();
}

void http_meeting_client::end_session() {
    if (serial* session = std::exchange(session_, {}).get(); session && provider_)
        provider_->delete_httpclient_session(session);
}

void http_meeting_client::on_status(httpclient_event_status& answer) {
    if (answer.status >= 300)
        set_failed(appshare_error::http_status, answer.status);
}

void http_meeting_client::on_data(httpclient_event_recv_result& piece) {
    if (piece.data) {
        body_ += piece.data.str().substr(0, max_meeting_reply - body_.size());
        return send(session_, httpclient_event_recv{});
    }
    const xml_body_reader reply(std::exchange(body_, {}));
    if (state_ != state::failed && !read_reply(current_step(), reply.root(), *meeting_))
        set_failed(appshare_error::unexpected_response);
    send(session_, httpclient_event_close{});
}

void http_meeting_client::on_session_closed(httpclient_event_close_result&) {
    end_session();
    if (state_ != state::first_request)
        return finish();
    state_ = state::second_request;
    std::optional<httpclient_event_request> request = request_for(current_step(), *meeting_);
    if (request && open_session())
        return send(session_, std::move(*request));
    if (request)
        set_failed(appshare_error::no_http_client);
    finish();
}

} // namespace tarv_os
