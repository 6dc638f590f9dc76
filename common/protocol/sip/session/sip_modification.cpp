// The peer changes or refreshes a session, by re-INVITE or by UPDATE (RFC 3311):
//
//     1. sip_offer_answer tells whether an offer, or a request for one, fits the exchange.
//     2. sip_call_sdp reads the offer. A hold, or an offer without changes, is answered at once.
//     3. sip_answer_source gets the answer, or an offer, from the channel or the call layer.
//     4. The 200 carries it, at once or from sip_send_media(). sip_answer_deadline limits the time.
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/dialog/sip_identity.h"
#include "common/protocol/sip/negotiation/sip_answer_source.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/session/sip_incoming.h"

namespace tarv_os {

namespace {

class session_modification {
public:
    session_modification(sip_client& client, sip_call& call, const SIPMessage& request,
                         const char* handler)
        : client_(client), call_(call), request_(request), handler_(handler),
          sdp_(sip_sdp_of(request)), version_before_(call.media.peer().version),
          was_suspended_(call.state() == sip_call_state::suspended) {}

    void by_reinvite(sip_tas_invite& tas);
    void by_update(sip_tas& tas);

private:
    using result = sip_call_sdp::result;

    void update_identity();
    void update_call_type();

    result read_offer();
    result handle_request_for_offer();
    bool is_acceptable(result outcome) const;

    bool has_new_offer() const { return call_.exchange.is(sip_exchange::peer_offered); }
    bool has_new_version() const { return call_.media.peer().version != version_before_; }
    bool has_retrieved() const {
        return was_suspended_ && call_.state() == sip_call_state::connected;
    }

    void note(const char* what) const { client_.note_function(handler_, "%s", what); }

    sip_client& client_;
    sip_call& call_;
    const SIPMessage& request_;
    const char* const handler_;
    const char* const sdp_; // null if the request has no SDP
    const uint64_t version_before_;
    const bool was_suspended_;
};

// ---- Identity and call type

// Another party at the far end means that the call was transferred there (RFC 4916).
void session_modification::update_identity() {
    const bool from_counts = client_.peer.supports(sip_option_tag::from_change);
    const sip_identity remote =
        sip_read_identity(request_, from_counts ? std::optional(sip_header::from) : std::nullopt);
    if (!remote || !call_.parties.update_remote_identity(remote.address))
        return;

    sig_party party = remote.party();
    if (remote.restricted) // only a number can be marked as restricted
        party.name = {};
    sig_event_facility changed;
    changed.facilities.add(
        event_to_packet(fty_event_ct_complete{.redirection = {party.number, party.name}}));
    changed.facilities.add(event_to_packet(remote.name_facility(name_kind::connected)));
    call_.process_net_event(std::move(changed));
}

void session_modification::update_call_type() {
    if (call_.protection.read(request_))
        call_.report_security_info();
}

// ---- The peer's offer

// The peer's offer replaces an offer of the call layer that hasn't been sent yet. Our answer also
// ends a hold whose retrieval waits for that offer, unless the peer only repeats the hold.
session_modification::result session_modification::read_offer() {
    if (call_.exchange.accept(sip_exchange_event::peer_offers_first)) {
        call_.invites.forget_sent();
        call_.answer_deadline.stop();
    }
    if (call_.hold.retrieves_with_offer() && !sip_sdp_text(sdp_).limits_audio())
        call_.hold.clear_due_retrieval();
    return call_.sdp.read(sdp_, sip_call_sdp::carrier::request, sip_reinvite_reason::modification);
}

session_modification::result session_modification::handle_request_for_offer() {
    if (call_.exchange.is_idle() && call_.app_media.has_closed_media() &&
        !call_.media.app().empty()) {
        call_.media.renew_offer_direction();
        return result::no_change;
    }
    const sip_exchange before = call_.exchange.state();
    if (before == sip_exchange::idle)
        call_.media.save_session();
    if (!call_.exchange.accept(sip_exchange_event::peer_requests_offer))
        return result::rejected;
    if (before == sip_exchange::idle)
        call_.media.forget_both();
    else if (before == sip_exchange::app_must_offer)
        call_.hold.clear_due_retrieval(); // the 200 carries the offer that the retrieval waits for
    else if (before == sip_exchange::app_offered)
        call_.invites.forget_sent(); // our INVITE was waiting for a retry
    return result::handled;
}

bool session_modification::is_acceptable(result outcome) const {
    switch (outcome) {
    case result::unusable:
        note("No supported type of media offered!");
        return false;
    case result::rejected:
        note("Not ready for media re-negotiation!");
        return false;
    case result::no_change:
        note("Request for NO-CHANGE ...");
        break;
    case result::handled:
        note("Request for RE-NEGOTIATION ...");
        break;
    }
    return true;
}

// ---- The two requests

void session_modification::by_reinvite(sip_tas_invite& tas) {
    if (call_.transfer.end_refer()) // the peer continues this call, so our REFER has failed
        call_.report_facility(fty_event_ct_initiate_result{.error = 1});
    call_.transfer.peer_leaves(false);
    call_.session_timer.read_modification(request_);
    update_identity();

    note("Got a session modification ...");
    call_.hold.save();
    const result outcome = sdp_ ? read_offer() : handle_request_for_offer();
    if (has_new_version())
        update_call_type();
    if (!is_acceptable(outcome) || !call_.client()) {
        call_.hold.restore();
        tas.xmit_reject(488);
        return;
    }

    call_.route.follow_move(request_, tas);
    call_.invites.set_modifying(tas);
    if (outcome == result::handled && has_new_offer())
        sip_get_answer_for_reinvite(call_, has_retrieved());
    else if (outcome == result::handled && call_.exchange.is(sip_exchange::app_must_offer)) {
        note("Request for reverse media negotiation ...");
        sip_get_offer(call_);
    }

    if (call_.media.app().empty())
        return call_.answer_deadline.await(sip_answer_deadline::due::final);
    call_.media.keep_requested_offer_plain();
    call_.invites.send_ok(tas, call_.sdp.describe(sip_call_sdp::source::codecs));
    call_.exchange.description_sent();
}

void session_modification::by_update(sip_tas& tas) {
    call_.session_timer.read_modification(request_);
    update_identity();
    const bool names_call_type = request_.has_header(sip_header::x_siemens_call_type);

    if (!sdp_) {
        if (names_call_type)
            update_call_type();
        return call_.invites.accept_update(tas, {});
    }
    if (call_.invites.modifying() || call_.invites.update() || !call_.exchange.is_idle()) {
        tas.xmit_response(403, {.contact = call_.dialog.contact()});
        return;
    }
    call_.hold.save();
    const result outcome = read_offer();
    if (has_new_version() || names_call_type)
        update_call_type();
    if (!is_acceptable(outcome) || !call_.client()) {
        call_.hold.restore();
        tas.xmit_response(488, {.contact = call_.dialog.contact()});
        return;
    }
    if (call_.invites.sent() && call_.invites.awaits_retry())
        call_.invites.forget_sent(); // the retry would repeat media from before this offer
    if (outcome == result::handled && has_new_offer())
        sip_get_answer_for_update(call_, has_retrieved());

    if (call_.media.app().empty()) {
        call_.invites.set_update(tas);
        return call_.answer_deadline.await(sip_answer_deadline::due::final);
    }
    tas.xmit_update_response(200, {.contact = call_.dialog.contact(),
                                   .call_type = call_.protection.type(),
                                   .sdp = call_.sdp.describe(sip_call_sdp::source::codecs)});
    call_.exchange.accept(sip_exchange_event::answer_sent);
    if (!call_.invites.any_open())
        sip_go_on(call_, sip_ended::exchange, handler_);
}

} // namespace

void sip_recv_reinvite(sip_client& client, sip_call& call, sip_tas_invite& tas,
                       const SIPMessage& invite) {
    session_modification(client, call, invite, "invite_for_existing_call").by_reinvite(tas);
}

void sip_client::recv_update(sip_tas& tas, SIPMessage& request) {
    note_function("recv_update");
    if (sip_call* call = sip_admit_to_call(*this, tas, request))
        session_modification(*this, *call, request, "recv_update").by_update(tas);
}

} // namespace tarv_os
