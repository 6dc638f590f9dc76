// Goes on when a request, or an exchange of offer and answer, has ended.
//
// A call does one thing at a time, so everything else has to wait for that moment. Then it follows
// in this order:
//
//     1. an exchange that is still open, such as an offer that the request didn't carry
//     2. the call layer's newest channels (sip_postponed_channels)
//     3. holds, transfers and new parties (sip_postponed_facilities)
//     4. a retrieval, if the peer has repeated the hold before the call layer made its offer
//     5. the hold of a program, if it began after our open offer
//     6. once more, after a second, an offer that the peer has refused (sip_refused_change.cpp)
//
// Whatever goes on also ends here, so the rest may wait again.
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"

namespace tarv_os {

static void continue_exchange(sip_call& call) {
    if (call.exchange.is(sip_exchange::app_must_answer))
        call.answer_deadline.await(sip_answer_deadline::due::final);
    else if (call.exchange.is_one_of({sip_exchange::app_offered, sip_exchange::peer_must_offer}))
        sip_send_media(call);
}

static void resume_facilities(sip_call& call) {
    for (event& facility : call.postponed_facilities.take())
        call.send_facility_to_call_user(std::move(facility));
    if (!call.client())
        return;
    if (event complete = call.postponed_facilities.take_complete()) {
        std::vector<event> facilities;
        facilities.push_back(std::move(complete));
        sip_send_facilities(call, facilities);
    }
}

static bool is_free(const sip_call& call) {
    return call.exchange.is_idle() && !call.invites.any_open();
}

void sip_go_on(sip_call& call, sip_ended what, const char* handler) {
    constexpr uint32_t refused_offer_ticks = ticks_per_second;
    if (!call.client())
        return;
    if (!call.invites.any_open())
        continue_exchange(call);
    const bool has_channels = call.postponed_channels.resume(handler);
    // After an INVITE of the peer, the other party's media come before its name.
    if (!has_channels || what != sip_ended::invite_of_peer)
        resume_facilities(call);
    if (!call.client() || has_channels)
        return;
    if (call.hold.retrieves_with_offer() && is_free(call) && !call.media.app().empty()) {
        call.media.renew_offer_direction();
        call.invites.send_again(sip_reinvite_reason::retrieve);
    }
    if (call.hold.has_due_pause() && sip_has_paused_media(call) && is_free(call))
        sip_hold_by_pause(call);
    if (call.app_media.keeps_refused_offer())
        call.invites.retry_after(refused_offer_ticks);
}

void sip_try_again(sip_call& call) {
    sip_call_invites& open = call.invites;
    if (open.has_newer())
        return; // sip_go_on() follows its end
    sip_tac_invite* refused = open.sent();
    // Newer channels replace a refused offer. But a refused hold or retrieval is sent again before
    // the newer channels.
    if (!call.postponed_channels.empty() &&
        (!refused || refused->reason == sip_reinvite_reason::modification)) {
        open.leave_sent();
        call.exchange.accept(sip_exchange_event::exchange_ends);
        call.media.forget_app();
        call.postponed_channels.resume();
        return;
    }
    if (!refused) {
        if (call.app_media.keeps_refused_offer())
            call.app_media.renew_offer();
        if (call.exchange.is(sip_exchange::app_offered))
            sip_send_media(call);
        return;
    }
    call.note_function("serial_timeout", "Re-try reINVITE ...");
    if (refused->restart(refused->user().next_cseq()))
        return;
    debug::printf("sip_call::serial_timeout(0x%X) Re-try reINVITE failed", call.call_number);
    if (call.exchange.is(sip_exchange::peer_must_answer) &&
        call.media.assume_peer_coder(sip_current_coder(call)))
        call.app_media.report_channels();
}

} // namespace tarv_os
