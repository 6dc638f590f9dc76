#include "common/protocol/httpclient/httpclient_session.h"

namespace tarv_os {

constexpr url_context session_context = 1;

httpclient_session::httpclient_session(httpclient_provider& provider, serial& user,
                                       const char* name, bool traced)
    : serial(name, mem_stamp_of_block(this), traced, user.owner()), user_(&user),
      client_(provider.create_httpclient(*this, "HTTPCLIENT_SHADOW")) {}

void httpclient_session::serial_event(serial* sender, event& e) {
    if (sender != user_.get())
        return;
    if (auto* request = e.as<httpclient_event_request>())
        client_->request(session_context, std::move(*request));
    else if (auto* more = e.as<httpclient_event_send>())
        client_->send_data(session_context, std::move(more->body));
    else if (e.is<httpclient_event_recv>())
        client_->recv_next(session_context);
    else if (e.is<httpclient_event_close>())
        send(std::exchange(user_, {}), httpclient_event_close_result{});
}

void httpclient_session::status(url_context, bool header_complete, int status, int content_length) {
    send(user_, httpclient_event_status{status, header_complete, content_length});
}

void httpclient_session::recv_data(url_context, packet data) {
    send(user_, httpclient_event_recv_result{std::move(data)});
}

void httpclient_session::sent(url_context) {
    send(user_, httpclient_event_send_result{});
}

} // namespace tarv_os
