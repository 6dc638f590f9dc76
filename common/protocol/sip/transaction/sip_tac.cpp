#include "common/protocol/sip/transaction/sip_tac.h"

#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/transaction/sip_building.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"

namespace tarv_os {

// ---- All client transactions

sip_client_transaction::sip_client_transaction(kind_id kind, sip_transaction_user& user,
                                               uint32_t cseq, const sip_destination& to,
                                               intervals timeout, intervals linger)
    : sip_transaction(kind, user, to),
      repeat_timer_(*this, by_protocol(sip_t1, sip_transaction_timer::never)),
      timeout_timer_(*this, by_protocol(timeout.udp, timeout.tcp)),
      linger_timer_(*this, by_protocol(linger.udp, linger.tcp)) {
    identify(sip_method::none, cseq, {});
}

const char* sip_client_transaction::class_name() const {
    return kind() == kind_id::tac_invite ? "sip_tac_invite" : "sip_tac";
}

void sip_client_transaction::set_timeout(uint32_t seconds) {
    timeout_timer_.set_interval(seconds * ticks_per_second);
}

bool sip_client_transaction::was_sent_three_times() const {
    return repeat_timer_.interval() > 4 * sip_t1;
}

void sip_client_transaction::start_waiting() {
    state_ = state_id::trying;
    repeat_timer_.start();
    timeout_timer_.start();
}

bool sip_client_transaction::send_request() {
    start_waiting();
    return xmit(*request_);
}

void sip_client_transaction::repeat_request(const char* timer) {
    trace("%s::serial_timeout(%s) Re-transmitting %s", class_name(), timer, cseq_text());
    if (xmit(*request_))
        repeat_timer_.start();
}

void sip_client_transaction::time_out(const char* timer) {
    trace("%s::serial_timeout(%s) Transaction timeout on %s", class_name(), timer, cseq_text());
    user().recv_timeout(*this, *request_, state_ == state_id::proceeding);
    destroy();
}

void sip_client_transaction::stop_timers() {
    repeat_timer_.stop();
    timeout_timer_.stop();
    linger_timer_.stop();
}

bool sip_client_transaction::restart(uint32_t cseq) {
    return restart_with(nullptr, cseq);
}

bool sip_client_transaction::restart(sip_auth_data& auth, uint32_t cseq) {
    return restart_with(&auth, cseq);
}

bool sip_client_transaction::restart_with(sip_auth_data* auth, uint32_t cseq) {
    trace("%s::restart() state=%u ...", class_name(), state_);
    if (state_ != state_id::completed)
        return false;
    stop_timers();
    retire(response_);
    identify(method(), cseq, call_id());
    if (auth)
        set_auth_data(*auth);
    request_->replace_header(sip_header::via, new_via());
    request_->replace_parameter(SIP_CSeq(cseq, method()));
    prepare_restart();
    ++restart_count_;
    return send_request();
}

// ---- Every method but INVITE

sip_tac::sip_tac(by_launch, sip_transaction_user& user, uint32_t cseq, const sip_destination& to)
    : sip_client_transaction(kind_id::tac, user, cseq, to, {.udp = sip_64_t1, .tcp = sip_64_t1},
                             {.udp = 0, .tcp = 0}) {}

sip_tac& sip_tac::create(sip_transaction_user& user, uint32_t cseq, const sip_destination& to) {
    return launch<sip_tac>(user, cseq, to);
}

sip_tac::~sip_tac() {
    if (method() == sip_method::register_)
        --live_registers_;
}

unsigned sip_tac::live_registers() {
    return live_registers_;
}

void sip_tac::on_message(std::unique_ptr<SIPMessage>& response) {
    if (!waiting())
        return;
    const unsigned code = response->response_code();
    // The owner may restart the transaction with another CSeq number.
    const uint32_t answered = cseq();
    if (code < 200) {
        state_ = state_id::proceeding;
    } else if (!multicast() || code < 400) { // another server of the group may still accept
        state_ = state_id::completed;
        linger_timer_.start();
        user().recv_response(*this, *response);
    }
    if (code == 487)
        user().request_terminated(sip_method::invite, answered, call_id());
}

void sip_tac::on_timer(context_t expired) {
    if (repeat_timer_.is(expired) && waiting())
        repeat_request("timer_E");
    else if (timeout_timer_.is(expired) && waiting())
        time_out("timer_F");
    else if (linger_timer_.is(expired) && state_ == state_id::completed)
        destroy();
}

void sip_tac::on_transport_error() {
    trace("sip_tac::transport_error(%u) state=%u", error_code(), state_);
    if (waiting())
        time_out("timer_F");
}

void sip_tac::cancel() {
    if (state_ != state_id::trying || must_arrive_)
        return;
    trace("sip_tac::cancel() Stop re-transmitting %s ...", cseq_text());
    state_ = state_id::proceeding;
    repeat_timer_.stop();
}

} // namespace tarv_os
