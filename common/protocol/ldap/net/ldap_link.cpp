#include "common/protocol/ldap/net/ldap_link.h"

namespace tarv_os {

socket* ldap_link::open(socket_provider& provider, const char* name) {
    close();
    key_ = socket_ = transports_.open(provider, *this, name);
    return socket_;
}

void ldap_link::close() {
    socket_ = {};
    transports_.shut_down(std::exchange(key_, nullptr));
}

void ldap_link::fail(uint32_t reason) {
    close();
    user_.on_link_lost(reason);
}

void ldap_link::send(const ldap_message& message) {
    message.write(unsent_);
    flush();
}

void ldap_link::send_rest() {
    may_send_ = true;
    flush();
}

void ldap_link::flush() {
    if (!is_open() || !may_send_ || unsent_.empty())
        return;
    may_send_ = false;
    transports_.send(*socket_, socket_event_send{std::exchange(unsent_, {})});
}

void ldap_link::on_socket_event(event& e) {
    if (e.is<socket_event_shutdown>())
        return fail(ldap_result::unavailable);
    if (auto* received = e.as<socket_event_recv_result>()) {
        receiving_ = false;
        peer_closed_ = received->result == socket_event_recv_result::closed ||
                       received->result == socket_event_recv_result::error;
        unread_.join(std::move(received->data));
    } else if (e.is<socket_event_connect_complete, socket_event_accept_complete,
                    socket_event_send_result>()) {
        may_send_ = true;
        flush();
    } else {
        return;
    }
    read_messages();
}

void ldap_link::read_messages() {
    constexpr int32_t longest_piece = 16384;
    using enum ldap_message::outcome;
    ldap_message message;
    auto outcome = complete;
    while (may_read() && outcome == complete) {
        outcome = message.read(unread_, longest_);
        if (outcome == complete)
            user_.on_message(message);
    }

    if (outcome == malformed)
        return fail(ldap_result::protocol_error);
    if (!may_read())
        return;
    if (peer_closed_)
        return fail(ldap_result::unavailable);
    if (!receiving_)
        transports_.send(*socket_, socket_event_recv{longest_piece, socket_event_recv::partial});
    receiving_ = true;
}

} // namespace tarv_os
