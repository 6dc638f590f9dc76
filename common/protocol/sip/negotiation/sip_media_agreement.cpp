#include "common/protocol/sip/negotiation/sip_media_agreement.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/negotiation/sip_media_info.h"

#include <algorithm>

namespace tarv_os {

void sip_media_agreement::settle() {
    call_.note_function("channels_updated", "channels_app(%s) ...",
                        call_.app_media.has_our_ports() ? "LOCAL" : "REMOTE");
    sip_channel* channel = call_.channel();
    if (!channel || call_.exchange.media_state() != sip_media_state::answer_received)
        return;

    channels_descriptor &peer = descriptions_.peer, &app = descriptions_.app;
    const channels_descriptor& offer = app.offers() ? app : peer;
    const channels_descriptor& answer = app.answers() ? app : peer;
    // This copy must be made before select_coders() drops a key that we refuse.
    channels now_agreed{.key = peer.record.key, .coders = peer.record.coders};
    descriptions_.dtls_roles.agree(peer, app);
    const sip_active_coders running{channel->coders.audio(), channel->coders.video()};
    const bool selected = select_coders(*channel);
    if (leaves_caller_without_srtp()) {
        call_.note_function("channels_updated", "No key for a caller who insists on SRTP!");
        return call_.call_user()->coder_selection_failed();
    }
    if (selected) {
        run_coders(offer, answer);
    } else if (call_.app_media.had_sdp()) { // the endpoints may share a codec that is unknown here
        call_.note_function("channels_updated", "Unknown coder selected.");
    } else if (!revert_fax_switch(offer, running)) {
        call_.note_function("channels_updated", "Coder selection failed!");
        if (call_.note || call_.trace) {
            offer.dump();
            answer.dump();
        }
        return call_.call_user()->coder_selection_failed();
    }

    if (!descriptions_.change.refuses_fax && call_.app_media.learns_peer_description()) {
        descriptions_.agreed = std::move(now_agreed);
        descriptions_.agreed_on_hold = call_.hold.is_held_by_peer();
        call_.media.save_session();
    }
    sip_report_media(call_);
    if (call_.app_media.ends_here() && peer.offers())
        call_.app_media.report_channels();
    if (call_.sig_app.has(sip_option::secure_call_type))
        call_.report_security_info();
}

bool sip_media_agreement::select_coders(sip_channel& channel) {
    channels &peer = descriptions_.peer.record, &app = descriptions_.app.record;
    const bool peer_offered = !descriptions_.app.offers();
    const channels_descriptor& offer = peer_offered ? descriptions_.peer : descriptions_.app;
    channels_descriptor& answer =
        descriptions_.app.answers() ? descriptions_.app : descriptions_.peer;
    const bool ends_here = call_.app_media.ends_here();
    const bool local_answer = peer_offered && ends_here;

    if (peer.key.suite && peer.key.suite == app.key.suite)
        app.key.tag = peer.key.tag; // an answer repeats the tag of the line that it accepts
    const coder_config& general = channel.preferences.general();
    const bool elsewhere =
        !local_answer && &channel.get_preferences(sdp::first_addr(peer)) == &general;
    // The caller's first offer crosses no other: the call layer's offer is then only an answer.
    const bool cross =
        descriptions_.change.offers_cross && !sip_is_unanswered(call_.invites.opening());
    const uint16_t neutral = cross ? channels_without_closed_audio(app).coder_for_crossed_offer(
                                         channels_without_closed_audio(peer))
                                   : 0;
    if (neutral)
        channels_prefer_coder(app, {.coder = neutral});
    const bool follow_answer = !peer_offered || elsewhere || neutral;
    channel.note_function("coder_selection", "Follow %s %s's coder preference ...",
                          peer_offered == follow_answer ? "app" : "network",
                          follow_answer ? "answer" : "offer");
    if (channel.note) {
        offer.dump();
        answer.dump();
    }

    const auto order = follow_answer ? sip_coder_order::of_answer : sip_coder_order::of_offer;
    channel.coders.run(peer_offered ? sip_select_for_offer(offer, answer, order)
                                    : sip_select_from_answer(offer.record, answer.record));
    if (!channel.coders.audio().coder)
        return false;
    channel.media.set_payload_types(peer, app, local_answer);
    if (peer_offered)
        sip_settle_keying(peer, app,
                          {.keying = general.keying,
                           .own_fingerprint =
                               call_.app_media.has_our_ports() || descriptions_.change.offers_cross,
                           .own_key = ends_here || descriptions_.change.offers_cross});
    return true;
}

void sip_media_agreement::run_coders(const channels_descriptor& offer,
                                     const channels_descriptor& answer) {
    sip_channel& channel = *call_.channel();
    const coder_entry &audio = channel.coders.audio(), &video = channel.coders.video();
    call_.note_function("channels_updated", "Selected audio coder: %s/%u/%u [0x%x/0x%x]",
                        coder_text(audio.coder), audio.rate, audio.recv, offer.record.key.suite,
                        answer.record.key.suite);
    if (video.coder)
        call_.note_function("channels_updated", "Selected video coder: %s/%u",
                            coder_text(video.coder), video.rate);

    channels_descriptor &peer = descriptions_.peer, &app = descriptions_.app;
    descriptions_.change.refuses_fax =
        std::exchange(peer.has_added_audio, false) && peer.offers() &&
        coder_among(t38_coders, channels_first_coder(offer.record)) &&
        !coder_among(t38_coders, audio.coder);
    if (call_.app_media.has_our_ports())
        channel.media.activate();

    if (!descriptions_.change.offers_cross)
        return;
    // The text of an offer can't be sent as an answer, but only text describes an unknown codec.
    if (call_.app_media.had_sdp() && audio.coder != coder::unknown_audio) {
        call_.note_function("channels_updated", "Stop SDP transit on Offer/Offer collision.");
        app.sdp = {};
        if (peer.video_key.empty()) // else only the text gives the key to the other leg
            peer.sdp = {};
    }
    if (peer.offers())
        call_.app_media.report_channels();
}

// True if the caller accepts only SRTP and the answer has none. One side would then send
// unencrypted audio, or hear nothing.
// During a call, an offer of SRTP alone is no such demand: phones with our own stack make it when
// they retrieve a call, and also accept plain RTP.
bool sip_media_agreement::leaves_caller_without_srtp() const {
    const bool is_answered = call_.was_connected() && !sip_is_unanswered(call_.invites.opening());
    if (is_answered || !call_.media.peer_insists_on_srtp())
        return false;
    const channels &offer = descriptions_.peer.record, &answer = descriptions_.app.record;
    if (call_.app_media.has_our_ports())
        return !(offer.key.suite && offer.key.suite == answer.key.suite) &&
               !(channels_has_fingerprint(offer) && channels_has_fingerprint(answer));
    return !descriptions_.app.has_srtp();
}

// A call goes on with its audio when the other side has no T.38.
bool sip_media_agreement::revert_fax_switch(const channels_descriptor& offer,
                                            const sip_active_coders& running) {
    sip_channel_coders& coders = call_.channel()->coders;
    // If our own media have stopped for this exchange, the codec that was in use is the saved one.
    const uint16_t before = running.audio.coder ? running.audio.coder : coders.saved_audio().coder;
    if (!before || coder_among(t38_coders, before) || !channels_switches_to_fax(offer.record))
        return false;
    call_.note_function("channels_updated", "Coder selection failed - restore channel config");
    coders.run(running);
    call_.media.restore_session();
    descriptions_.change.refuses_fax = true;
    return true;
}

bool sip_media_agreement::take_refusal() {
    if (descriptions_.change.refuses_fax)
        descriptions_.streams = descriptions_.before.streams;
    return std::exchange(descriptions_.change.refuses_fax, false);
}

} // namespace tarv_os
