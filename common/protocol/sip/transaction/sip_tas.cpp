#include "common/protocol/sip/transaction/sip_tas.h"

#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/transaction/sip_building.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"

namespace tarv_os {

void sip_server_transaction::adopt_request(std::unique_ptr<SIPMessage>& request) {
    request_ = std::move(request);
    const SIP_CSeq cseq(*request_);
    identify(cseq.method, cseq.number, request_->call_id(), request_->fingerprint());
}

// ---- Every method but INVITE

sip_tas::sip_tas(by_launch, sip_transaction_user& user, const sip_destination& reply_to)
    : sip_server_transaction(kind_id::tas, user, reply_to),
      linger_timer_(*this, by_protocol(sip_64_t1, 0)) {}

sip_tas& sip_tas::create(sip_transaction_user& user, const ip_addr& reply_addr,
                         uint16_t reply_port) {
    const sip_destination reply_to{.addr = reply_addr, .port = reply_port};
    return launch<sip_tas>(user, reply_to);
}

void sip_tas::on_message(std::unique_ptr<SIPMessage>& request) {
    if (state_ == state_id::idle) {
        adopt_request(request);
        deliver();
    } else if (state_ == state_id::trying) {
        xmit_response(100);
    } else if (state_ == state_id::completed && response_) {
        trace("sip_tas::receive() Re-transmitting final response ...");
        xmit(*response_);
    }
}

void sip_tas::deliver() {
    // Retransmissions of these methods aren't recognised: keeping all their transactions would take
    // too much memory.
    constexpr sip_set<sip_method> frequent = {sip_method::register_, sip_method::subscribe,
                                              sip_method::notify};
    if (frequent.has(method()))
        linger_timer_.set_interval(0);
    state_ = state_id::trying;

    switch (method()) {
    case sip_method::register_:
        return user().recv_register(*this, *request_);
    case sip_method::options:
        return user().recv_options(*this, *request_);
    case sip_method::bye:
        return user().recv_bye(*this, *request_);
    case sip_method::cancel:
        return user().recv_cancel(*this, *request_);
    case sip_method::prack:
        return user().recv_prack(*this, *request_);
    case sip_method::publish:
        return user().recv_publish(*this, *request_);
    case sip_method::subscribe:
        return user().recv_subscribe(*this, *request_);
    case sip_method::notify:
        return user().recv_notify(*this, *request_);
    case sip_method::refer:
        return user().recv_refer(*this, *request_);
    case sip_method::info:
        return user().recv_info(*this, *request_);
    case sip_method::update:
        return user().recv_update(*this, *request_);
    case sip_method::message:
        return user().recv_message(*this, *request_);
    case sip_method::none:
    case sip_method::service:
    case sip_method::benotify:
        xmit_response(405);
        return;
    case sip_method::invite: // INVITE has its own class, which also handles ACK
    case sip_method::ack:
        return;
    }
}

bool sip_tas::send_response(std::unique_ptr<SIPMessage> response) {
    const unsigned code = response->response_code();
    if (xmit(*response)) {
        answered(code, std::move(response));
        return true;
    }
    if (code >= 200) // end the transaction after a while even if its owner never does
        linger_timer_.start_once(sip_64_t1);
    return false;
}

// True if the same request may be handled twice. Over TCP nothing is retransmitted, and for some
// methods a retransmission does no harm. Scripts can then send the same request again, byte for
// byte.
bool sip_tas::is_repeatable() const {
    return !linger_timer_.interval() || method() == sip_method::publish ||
           (method() == sip_method::options && request_->get_body().empty());
}

void sip_tas::answered(unsigned code, std::unique_ptr<SIPMessage> response) {
    if (code < 200) {
        state_ = state_id::proceeding;
        return;
    }
    const bool repeatable = is_repeatable();
    state_ = state_id::completed;
    response_ = std::move(response);
    retire(request_);
    linger_timer_.start();
    if (repeatable) // from now on, an identical request counts as a new one
        remove_from_indexes();
}

void sip_tas::on_timer(context_t) {
    abandon();
}

void sip_tas::discard() {
    trace("sip_tas::discard() state=%u", state_);
    abandon();
}

void sip_tas::before_destroy() {
    if (!is_final())
        xmit_response(500);
}

// ---- INVITE

sip_tas_invite::sip_tas_invite(by_launch, sip_transaction_user& user,
                               const sip_destination& reply_to)
    : sip_server_transaction(kind_id::tas_invite, user, reply_to),
      trying_timer_(*this, by_protocol(ticks_per_second / 5, sip_transaction_timer::never)),
      repeat_timer_(*this, sip_t1), ack_timer_(*this, sip_64_t1),
      linger_timer_(*this, by_protocol(5 * ticks_per_second, 0)) {}

sip_tas_invite& sip_tas_invite::create(sip_transaction_user& user, const ip_addr& reply_addr,
                                       uint16_t reply_port) {
    const sip_destination reply_to{.addr = reply_addr, .port = reply_port};
    return launch<sip_tas_invite>(user, reply_to);
}

void sip_tas_invite::on_message(std::unique_ptr<SIPMessage>& request) {
    const sip_method method = SIP_CSeq(*request).method;
    if (method == sip_method::invite)
        on_invite(request);
    else if (method == sip_method::ack)
        on_ack(*request);
}

void sip_tas_invite::on_invite(std::unique_ptr<SIPMessage>& invite) {
    if (state_ != state_id::idle) {
        trace("sip_tas_invite::receive() Re-transmitting response ...");
        if (response_)
            xmit(*response_);
        else
            xmit_response(100);
        return;
    }
    adopt_request(invite);
    state_ = state_id::proceeding;
    trying_timer_.start();
    deliver();
}

void sip_tas_invite::deliver() {
    user().recv_invite(*this, *request_);
}

// Keeps the transaction in the index until its ACK arrives, even if the owner is gone, so that a
// retransmitted INVITE gets the same response.
void sip_tas_invite::on_ack(SIPMessage& ack) {
    if (!user().accepts_ack(*this, ack))
        return;
    if (is_final())
        remove_from_indexes();
    if (state_ != state_id::completed)
        return;
    confirm();
    user().recv_ack(*this, ack);
    retire(request_);
}

void sip_tas_invite::confirm() {
    state_ = state_id::confirmed;
    repeat_timer_.stop();
    linger_timer_.start();
}

bool sip_tas_invite::send_response(std::unique_ptr<SIPMessage> response) {
    const bool final = response->response_code() >= 200;
    retire(response_);
    if (!xmit(*response)) {
        if (final) // end the transaction after a while even if its owner never does
            ack_timer_.start_once(sip_64_t1);
        return false;
    }
    response_ = std::move(response);
    trying_timer_.stop();
    has_sent_provisional_ |= !final;
    if (final) {
        state_ = state_id::completed;
        repeat_timer_.start();
        ack_timer_.start();
    }
    return true;
}

void sip_tas_invite::on_timer(context_t expired) {
    if (trying_timer_.is(expired) && state_ == state_id::proceeding) {
        xmit_response(100);
    } else if (repeat_timer_.is(expired) && state_ == state_id::completed) {
        xmit(*response_);
        repeat_timer_.start();
    } else if (ack_timer_.is(expired)) {
        on_timer_h();
    } else if (linger_timer_.is(expired)) {
        abandon();
    }
}

void sip_tas_invite::on_timer_h() {
    if (state_ != state_id::confirmed) { // no ACK came, or the response could never be sent
        trace("sip_tas_invite::serial_timeout(timer_H) Timeout waiting for ACK on %s", cseq_text());
        user().recv_timeout(*this, *request_, true);
    }
    abandon();
}

void sip_tas_invite::cancel() {
    if (state_ != state_id::completed)
        return;
    trace("sip_tas_invite::cancel() Stop re-transmitting %s response ...", cseq_text());
    confirm();
}

bool sip_tas_invite::was_answered_three_times() const {
    return state_ == state_id::completed && repeat_timer_.interval() > 4 * sip_t1;
}

void sip_tas_invite::before_destroy() {
    if (!is_final())
        xmit_response(500);
}

void sip_tas_invite::stop_timers() {
    for (auto* timer : {&trying_timer_, &repeat_timer_, &ack_timer_, &linger_timer_})
        timer->stop();
}

} // namespace tarv_os
