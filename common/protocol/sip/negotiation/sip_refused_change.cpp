// One phone wants to change the session, but the other phone refuses or doesn't respond. Then both
// must return to their earlier session. Each phone has its own call here, and the two calls notify
// each other with media_refusal:
//
//     1. The call of the other phone sends its earlier media, marked as refused or unanswered.
//     2. The call of the first phone refuses the change, too, and replies with "passed_on".
//     3. The call of the other phone restores its earlier session.
//
// Step 2 depends on what the first phone is waiting for:
//
//     a response to its INVITE or UPDATE   refuse that request, and pass the refusal on
//     nothing: it was refused before       only pass the refusal on
//     our ACK, while the other phone       keep the earlier media until the ACK must be sent
//     may still answer
//     anything else                        use the earlier media as a usual offer or answer
//
// Only SIP calls understand media_refusal. An H.323 phone has closed its earlier port, and goes on
// with the new one. So the phone that has refused the new port is offered it again after a moment,
// but only once. A SIP phone behind an H.323 connection isn't told of a refusal either. If it has
// offered only SRTP in a call without SRTP, the other phone is then offered plain RTP.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/negotiation/sip_app_media.h"

namespace tarv_os {

// Returns false if the channels must be handled as a usual offer or answer.
bool sip_app_media::handle_refusal(const private_event_media& given) {
    const media_refusal refusal = given.refusal;
    if (refusal == media_refusal::none)
        return false;
    if (refusal == media_refusal::passed_on) {
        restore_earlier_session();
    } else if (must_refuse_change()) {
        sip_refuse_change(call_, refusal == media_refusal::refused_now ? 491 : 488);
        pass_refusal_on();
    } else if (descriptions_.change.has_failed) {
        pass_refusal_on();
    } else if (refusal == media_refusal::unanswered &&
               call_.exchange.is(sip_exchange::app_must_answer) && call_.answer_deadline.is_due()) {
        call_.postponed_channels.keep(given);
    } else {
        return false;
    }
    return true;
}

bool sip_app_media::must_refuse_change() const {
    if (!call_.invites.has_unanswered_change())
        return false;
    // A peer that has requested an offer gets the earlier media instead. But with SRTP, its answer
    // in the ACK may have a new key, which the other party would never learn.
    return call_.exchange.is(sip_exchange::app_must_answer) ||
           (call_.exchange.is(sip_exchange::app_must_offer) &&
            channels_has_srtp(descriptions_.before.peer.record));
}

void sip_app_media::pass_refusal_on() {
    call_.process_net_event(
        sig_event_channels{.media = {.channels = descriptions_.peer.record.encode_as(type()),
                                     .command = channels_command::select,
                                     .refusal = media_refusal::passed_on}});
}

void sip_app_media::restore_earlier_session() {
    // If the call layer must answer, but no INVITE is open, the peer hasn't really made the offer.
    // The offer was only assumed after a re-INVITE had failed, so it needs no answer.
    const bool has_assumed_offer =
        call_.exchange.is(sip_exchange::app_must_answer) && !call_.invites.any_open();
    if (!has_assumed_offer && !call_.exchange.is_idle())
        return;
    call_.media.end_failed_exchange();
    call_.hold.app_describes(true);
}

bool sip_app_media::keeps_refused_offer() const {
    const channels_descriptor& offer = last_.offer;
    const auto needs_plain_media = [&] {
        return descriptions_.change.refusal == media_refusal::refused && offer.insists_on_srtp() &&
               !descriptions_.before.peer.has_srtp();
    };
    return call_.exchange.is_idle() && !call_.invites.any_open() &&
           !descriptions_.change.has_failed && !offer.empty() &&
           !coder_among(t38_coders, channels_first_coder(offer.record)) &&
           descriptions_.has_refused(offer.record) && (offer.sdp.empty() || needs_plain_media());
}

void sip_app_media::renew_offer() {
    const uint64_t version = descriptions_.app.version;
    descriptions_.app = last_.offer; // the peer may have been offered the same media without SRTP
    if (last_.offer.insists_on_srtp())
        call_.media.drop_srtp();
    descriptions_.app.version = version + 1;
    call_.media.save_session();
    call_.exchange.accept(sip_exchange_event::app_offers);
}

} // namespace tarv_os
