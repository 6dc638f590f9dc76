#include "common/protocol/sip/negotiation/sip_call_media.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"

#include <algorithm>

namespace tarv_os {

bool sip_call_media::peer_insists_on_srtp() const {
    return peer().offers() && descriptions_.streams.have_only_srtp() && call_.client() &&
           !call_.client()->peer.accepts_plain_media();
}

// ---- A change that fails

void sip_call_media::save_session() {
    if (peer().empty() || app().empty())
        return;
    descriptions_.before = descriptions_;
}

void sip_call_media::restore_session() {
    sip_session& before = descriptions_.before;
    if (!before.peer.empty()) {
        // Both sides have seen the later versions.
        before.peer.id = peer().id;
        before.peer.version = peer().version;
        before.app.version = app().version + 1;
        static_cast<sip_session&>(descriptions_) = before;
    }
    restore_local_codec();
}

void sip_call_media::end_failed_exchange() {
    restore_session();
    if (!call_.exchange.is_idle())
        call_.answer_deadline.stop();
    call_.exchange.accept(sip_exchange_event::exchange_ends);
    descriptions_.change.has_failed = true;
}

void sip_call_media::undo_change_of_peer() {
    if (!call_.exchange.is_idle())
        end_failed_exchange();
    call_.hold.restore();
}

void sip_call_media::on_new_party() {
    descriptions_.change.has_failed = false;
    if (app().sdp.empty())
        descriptions_.app.video_key = {};
    call_.hold.on_new_party();
}

void sip_call_media::keep_requested_offer_plain() {
    if (app().has_srtp() && app().offers() && channels_has_audio(descriptions_.agreed) &&
        !channels_has_srtp(peer().record) && !call_.client()->peer.same_vendor())
        drop_srtp();
}

void sip_call_media::renew_offer_direction() {
    descriptions_.app.next_version();
    call_.exchange.set_offerer(sip_side::app);
}

void sip_call_media::restore_local_codec() {
    if (sip_channel* channel = call_.channel(); channel && call_.app_media.has_our_ports())
        channel->coders.restore();
}

// ---- Substitutes for a missing description

bool sip_call_media::assume_peer_coder(const coder_entry& coder, media_refusal why) {
    const bool offer = call_.exchange.is(sip_exchange::peer_must_offer);
    if (!offer && !call_.exchange.is(sip_exchange::peer_must_answer))
        return false;
    channels assumed = peer().record;
    assumed.coders = {coder};
    // Keep the peer's video, or the call would lose it.
    for (const coder_entry& entry : descriptions_.before.peer.record.coders)
        if (coder_among(video_coders, entry.coder) && entry_has_port(entry) &&
            (offer || channels_has_stream(app().record, entry.number)))
            assumed.add_coder(entry);
    // Only SDP text describes a codec that is unknown here, such as Opus, and gives video a key of
    // its own. Without the text, the other leg would refuse the audio, or use the wrong key. But in
    // an answer, the earlier text could name a codec that the other leg hasn't offered, so a key
    // alone is no reason to repeat it there.
    const channels_descriptor& before = descriptions_.before.peer;
    const bool needs_text =
        coder.coder == coder::unknown_audio || (offer && !before.video_key.empty());
    const str::view sdp = needs_text ? before.sdp.view() : str::view();
    if (offer) {
        descriptions_.peer.set_offer(assumed, sdp);
    } else {
        descriptions_.peer.set_answer(assumed, sdp);
        restore_local_codec();
    }
    descriptions_.change.refusal = why;
    call_.exchange.accept(offer ? sip_exchange_event::peer_offers_in_response
                                : sip_exchange_event::peer_answers);
    return true;
}

void sip_call_media::assume_current_coder(media_refusal why) {
    assume_peer_coder(sip_current_coder(call_), why);
    descriptions_.peer.next_version();
}

// Puts the call layer's last address and key into an answer that we create.
static void insert_app_address(channels& answer, const channels& of_app) {
    const auto open = std::ranges::find_if(of_app.coders, entry_has_port);
    if (open == of_app.coders.end())
        return;
    for (coder_entry& entry : answer.coders) {
        entry.addr = open->addr;
        entry.port = open->port;
    }
    if (answer.key.suite && answer.key.suite == of_app.key.suite)
        answer.key.material = of_app.key.material;
}

void sip_call_media::answer_with_peers_coder() {
    channels echo{.type = app().record.type, .key = peer().record.key};
    const std::vector<coder_entry>& offered = peer().record.coders;
    const auto is_open = [](const coder_entry& entry) {
        return entry_has_port(entry) && coder_among(audio_coders | t38_coders, entry.coder);
    };
    // If the peer offers audio with and without SRTP, the other party's media decide.
    const bool had_srtp = descriptions_.before.app.record.key.suite != srtp_suite::none;
    auto chosen = std::ranges::find_if(offered, [&](const coder_entry& entry) {
        return is_open(entry) && entry_is_srtp(entry) == had_srtp;
    });
    if (chosen == offered.end())
        chosen = std::ranges::find_if(offered, is_open);
    if (!offered.empty())
        echo.add_coder(chosen == offered.end() ? offered.front() : *chosen);
    if (channels_has_srtp_alternatives(peer().record) && !entry_is_srtp(echo.coders.front()))
        echo.key = {};
    insert_app_address(echo, descriptions_.before.app.record);
    descriptions_.app.set_answer(echo);
    descriptions_.app.next_version();
    call_.exchange.accept(sip_exchange_event::app_answers);
}

void sip_call_media::abandon_exchange() {
    if (!call_.exchange.awaits_peer())
        return;
    call_.exchange.accept(sip_exchange_event::peer_answers);
    call_.exchange.accept(sip_exchange_event::exchange_ends);
}

// ---- Changes to the descriptions

void sip_call_media::extend_peer_offer(const coder_entry& coder) {
    descriptions_.peer.record.add_coder(coder);
    descriptions_.peer.has_added_audio = true;
}

void sip_call_media::move_local_media(const ip_addr& from, const ip_addr& to) {
    for (coder_entry& entry : descriptions_.app.record.coders)
        if (entry.addr == from)
            entry.addr = to;
}

} // namespace tarv_os
