// The INVITEs of a call, in both directions, with their responses, ACKs and CANCELs.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"

#include <utility>

namespace tarv_os {

// Only a call that is bound to an endpoint may send. Each request goes to the endpoint's address.
class sip_call_invites {
public:
    sip_call_invites(sip_call& call, context_t timer_context);

    bool any_open() const { return opening_ || modifying_ || update_ || sent_; }
    void end(); // ends all INVITEs together with the call (RFC 3261, section 15.1.2)

    // ---- Received from the peer. Null if there is none.

    sip_tas_invite* opening() const { return opening_; } // the peer's first INVITE, until its ACK
    sip_tas_invite* modifying() const { return modifying_; } // the peer's re-INVITE, until its ACK
    // The peer's UPDATE while it waits for the call layer's answer.
    sip_tas* update() const { return update_; }
    // True if the peer's re-INVITE or UPDATE has no final response yet, and can still be refused.
    bool has_unanswered_change() const;
    void set_opening(sip_tas_invite& invite) { opening_ = &invite; }
    void set_modifying(sip_tas_invite& invite) {
        modifying_ = &invite;
        timed_out_ = 0;
    }
    void set_update(sip_tas& update) {
        update_ = &update;
        timed_out_ = 0;
    }
    // These functions detach the transaction from the call.
    sip_tas_invite* detach_opening() { return opening_.take(); }
    sip_tas_invite* take_modifying() { return modifying_.take(); }
    sip_tas* take_update() { return update_.take(); }
    void on_ack(const sip_tas_invite& invite);

    // A CANCEL of the peer's opening INVITE is answered when the call layer gets SIG_REL.
    void set_cancel(sip_tas& cancel) { cancel_ = &cancel; }
    bool is_cancelled() const { return cancel_; }
    void answer_cancel();

    void send_provisional(unsigned code, const text& sdp = {}, const text& alert_info = {});
    void send_ok(sip_tas_invite& invite, const text& sdp);
    void accept(sip_tas_invite& invite, const text& sdp); // also starts the session timer
    void accept_update(sip_tas& update, const text& sdp);

    // ---- Sent to the peer

    sip_tac_invite* sent() const { return sent_; } // our open INVITE; null if there is none
    // Value of the Call-Info header that a call manager expects in our INVITEs.
    void set_call_info(const text& info) { call_info_ = info; }
    void send_new();
    void send_again(sip_reinvite_reason reason); // sends a re-INVITE
    void send_ack(sip_tac_invite& invite, const text& sdp = {});
    void send_prack(uint32_t invite_cseq);
    void cancel(unsigned code);
    void forget_sent(); // also stops the retry timer
    void leave_sent() { sent_ = nullptr; }
    // Our re-INVITE has timed out. The peer may still work on it, and refuse the next one with 491.
    void expect_overdue_response() { older_is_open_ = true; }
    bool older_is_open() const { return older_is_open_; }
    // The answer of the re-INVITE with this CSeq number may still arrive, but counts only until the
    // next INVITE or UPDATE.
    void set_timed_out(uint32_t cseq) { timed_out_ = cseq; }
    bool take_timed_out(uint32_t cseq) {
        return cseq == timed_out_ && std::exchange(timed_out_, 0);
    }
    // A re-INVITE of the peer has crossed ours, and was rejected.
    void set_crossed() { has_crossed_ = true; }
    bool has_crossed() const { return has_crossed_; }

    // Calls sip_try_again() after this time.
    void retry_after(uint32_t ticks) { retry_timer_.start(ticks); }
    bool awaits_retry() { return retry_timer_.running() && !has_newer(); }
    // True if the open INVITE is newer than the refused one that should be retried.
    bool has_newer() const { return any_open() && !(sent_ && sent_->final_code() >= 300); }

    // ---- Overlap dialling: each INVITE has more digits than the last, which is still unanswered

    void expect_next(); // call this before another INVITE is sent
    // The peer has accepted this INVITE with a 2xx. From now on, responses to the call's other
    // INVITEs can't end the call.
    void confirm(sip_tac_invite& answered);
    bool on_rejection(const sip_tac_invite& rejected); // false if another INVITE is still open
    void cancel_earlier();

private:
    void send(sip_reinvite_reason reason, const sip_call_options& options);

    sip_call& call_;
    serial_ptr<sip_tas_invite> opening_, modifying_;
    serial_ptr<sip_tas> update_, cancel_;
    serial_ptr<sip_tac_invite> sent_, earlier_;
    sys_timer retry_timer_;
    bool has_crossed_ = false;
    bool older_is_open_ = false;
    uint32_t timed_out_ = 0;
    text call_info_;
};

} // namespace tarv_os
