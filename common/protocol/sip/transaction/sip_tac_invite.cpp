// Outgoing INVITEs and their ACKs.
#include "common/lib/enum_words.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/transaction/sip_building.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_transport.h"

namespace tarv_os {

const char* sip_reinvite_reason_name(sip_reinvite_reason reason) {
    constexpr enum_words<sip_reinvite_reason> names{
        "CALL_SETUP",      "HOLD",         "RETRIEVE", "HOLD_NOTIFY",
        "RETRIEVE_NOTIFY", "MODIFICATION", "OBSOLETE", "REFRESH"};
    return names[reason];
}

sip_tac_invite::sip_tac_invite(by_launch, sip_transaction_user& user, uint32_t cseq,
                               const sip_destination& to, sip_reinvite_reason reason)
    : sip_client_transaction(kind_id::tac_invite, user, cseq, to,
                             {.udp = 5 * ticks_per_second, .tcp = sip_64_t1},
                             {.udp = sip_64_t1, .tcp = 0}),
      reason(reason), reinvite_timer_(*this, 3 * ticks_per_second) {}

sip_tac_invite& sip_tac_invite::create(sip_transaction_user& user, uint32_t cseq,
                                       const sip_destination& to, sip_reinvite_reason reason) {
    return launch<sip_tac_invite>(user, cseq, to, reason);
}

// ---- Sending

static void add_diversion(SIPMessage& invite, const sip_call_options& options) {
    const auto& [diverting, reason] = options.diverting;
    if (diverting.empty())
        return;
    const sip_diverting_party& first = options.first_called;
    if (!first.address.empty())
        invite.add_parameter(SIP_History_Info(first.address, first.reason, "1"));
    invite.add_parameter(SIP_History_Info(diverting, reason, first.address.empty() ? "1" : "2"));
    invite.add_parameter(SIP_Diversion(diverting, sip_redirect_reason_to_diversion(reason)));
}

static void add_alerting_headers(SIPMessage& invite, const sip_call_options& options) {
    if (options.remote_control) {
        invite.add_parameter(SIP_Answer_Mode(SIP_Answer_Mode::automatic));
        invite.add_header(sip_header::call_info, lib_string("<sip:domain>;answer-after=0;rc=%u",
                                                            *options.remote_control & 0x7fff));
    }
    sip_add_text(invite, sip_header::call_info, options.call_info);
    sip_add_text(invite, sip_header::alert_info, options.alert_info);
    sip_add_priority(invite, options.priority);
}

static void add_invite_options(SIPMessage& invite, const sip_call_options& options) {
    add_diversion(invite, options);
    sip_add_text(invite, sip_header::referred_by, options.referred_by);
    sip_add_text(invite, sip_header::replaces, options.replaces);
    sip_add_privacy(invite, options.anonymous);
    sip_add_call_options(invite, options, options.require);
    if (options.sig_option)
        invite.add_parameter(SIP_Sig_Options(*options.sig_option));
    if (options.ms_call_source)
        invite.add_parameter(SIP_Call_Source(SIP_Call_Source::ms_rtc));
    add_alerting_headers(invite, options);
    sip_add_user_user(invite, options.user_user);
    sip_add_text(invite, sip_header::geolocation, options.geolocation);
    if (!options.raw_headers.empty())
        invite.set_raw_headers(options.raw_headers);
}

bool sip_tac_invite::xmit_invite_request(const sip_dialog& dialog,
                                         const sip_call_options& options) {
    SIPMessage* invite = begin_request(sip_method::invite, dialog, options.max_forwards);
    if (!invite)
        return true; // false would mean a failure, but an INVITE has already been sent
    in_dialog_ = !sip_get_tag(dialog.to).empty();
    sip_add_contact(*invite, dialog.contact);
    add_product(*invite, sip_header::user_agent);
    invite->add_header(sip_header::allow, sip_allowed_methods);
    add_invite_options(*invite, options);
    sip_add_routes(*invite, dialog.route_set);
    invite->set_body_text(options.sdp);

    start_waiting();
    if (in_dialog_)
        reinvite_timer_.start();
    return xmit(*invite);
}

bool sip_tac_invite::xmit_ack_request(const sip_ack_request& ack) {
    trace("sip_tac_invite::xmit_ack_request() ...");
    if (ended() || !is_final())
        return false;
    if (!ack_)
        build_ack(ack);
    xmit(*ack_);
    if (state_ == state_id::terminated)
        destroy();
    return true;
}

void sip_tac_invite::build_ack(const sip_ack_request& ack) {
    ack_ = new_message(sip_long_message);
    ack_->set_request_line(sip_method::ack, ack.request_uri.empty() ? request_->request_uri()
                                                                    : ack.request_uri.view());
    if (final_code_ >= 300)
        ack_->copy_header(*request_, sip_header::via);
    else // the ACK of a 2xx is a transaction of its own (RFC 3261, section 13.2.2.4)
        ack_->add_header(sip_header::via, new_via());
    sip_copy_headers(*ack_, *request_,
                     {sip_header::from, sip_header::call_id, sip_header::contact});
    ack_->copy_header(*response_, sip_header::to);
    ack_->add_parameter(SIP_CSeq(cseq(), sip_method::ack));
    ack_->add_parameter(SIP_Max_Forwards(sip_default_max_forwards));
    sip_add_text(*ack_, sip_header::x_siemens_call_type, ack.call_type);
    sip_add_routes(*ack_, ack.route_set);
    if (ack_->set_body_text(ack.sdp))
        trace("sip_tac_invite::xmit_ack_request() Adding SDP message body (transit) ...");
}

void sip_tac_invite::prepare_restart() {
    ack_.reset();
    final_code_ = 0;
    if (!in_dialog_) // remove the tag of the response that rejected the INVITE
        request_->replace_header(sip_header::to, SIP_To(*request_).address);
}

// ---- Receiving

void sip_tac_invite::on_message(std::unique_ptr<SIPMessage>& response) {
    if (sip_get_tag(request_->header(sip_header::to)).empty() &&
        response->has_header(sip_header::to))
        request_->replace_parameter(SIP_To(*response));
    repeat_timer_.stop();
    if (response->response_code() >= 200)
        return on_final_response(response);
    if (!waiting())
        return;
    state_ = state_id::proceeding;
    user().recv_provisional(*this, *response);
}

void sip_tac_invite::on_final_response(std::unique_ptr<SIPMessage>& response) {
    reinvite_timer_.stop();
    if (!waiting())
        return on_further_final_response(*response);
    response_ = std::move(response);
    final_code_ = response_->response_code();
    const bool accepted = final_code_ < 300;
    if (accepted && reliable()) {
        state_ = state_id::terminated; // the transaction still exists until the ACK has been sent
    } else {
        state_ = state_id::completed;
        linger_timer_.start();
    }
    if (accepted)
        user().recv_connect(*this, *response_);
    else
        user().recv_reject(*this, *response_);
}

void sip_tac_invite::on_further_final_response(const SIPMessage& response) {
    const auto callee = [](const SIPMessage& of) { return sip_get_tag(of.header(sip_header::to)); };
    if (state_ != state_id::completed)
        return;
    if (final_code_ < 300 && response.response_code() < 300 &&
        callee(response) != callee(*response_))
        transport()->acknowledge_and_end(response, {connection(), source_addr(), source_port()});
    else if (ack_)
        xmit(*ack_); // the ACK was lost
}

bool sip_tac_invite::can_be_freed() const {
    constexpr unsigned request_pending = 491; // the owner retries after a while
    return ack_ && !ack_->get_body() && final_code_ != request_pending;
}

void sip_tac_invite::shrink_to_fit() {
    sip_client_transaction::shrink_to_fit();
    if (ack_)
        ack_->shrink_to_fit();
}

// ---- Ending

// A called phone may ring for any length of time. A restarted re-INVITE has no timer X, so timer B
// also limits its time after a provisional response.
bool sip_tac_invite::can_time_out() const {
    return in_dialog_ ? waiting() : state_ == state_id::trying;
}

void sip_tac_invite::on_timer(context_t expired) {
    if (repeat_timer_.is(expired) && state_ == state_id::trying)
        repeat_request("timer_A");
    else if (timeout_timer_.is(expired) && can_time_out())
        time_out("timer_B");
    else if (reinvite_timer_.is(expired) && waiting())
        time_out("timer_X");
    else if (linger_timer_.is(expired) && state_ == state_id::completed)
        destroy();
}

void sip_tac_invite::on_transport_error() {
    trace("sip_tac_invite::transport_error(%u) state=%u", error_code(), state_);
    if (state_ == state_id::trying)
        time_out("timer_B");
}

void sip_tac_invite::linger_for_restart() {
    linger_timer_.start_once(sip_64_t1);
}

void sip_tac_invite::cancel() {
    if (state_ == state_id::trying) {
        trace("sip_tac_invite::cancel() Stop re-transmitting %s ...", cseq_text());
        repeat_timer_.stop();
    }
    if (waiting())
        destroy();
}

void sip_tac_invite::stop_timers() {
    sip_client_transaction::stop_timers();
    reinvite_timer_.stop();
}

} // namespace tarv_os
