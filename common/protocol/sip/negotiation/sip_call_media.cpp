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

void sip_dtls_roles::agree(channels_descriptor& peer, const channels_descriptor& own) {
    const auto place = [](const channels_descriptor& side) {
        const coder_entry first = side.empty() ? coder_entry{} : side.record.coders.front();
        return sip_socket_addr{first.addr, first.port};
    };
    const std::array places{place(peer), place(own)};
    const bool on_hold = ip_addr_is_any(places[0].addr) || ip_addr_is_any(places[1].addr);
    if (!on_hold && std::exchange(places_, places) != places)
        peer_role_ = tls_role::server;
    keep(peer.variants);
}

void sip_dtls_roles::keep(sdp::text_variants& of_peer) {
    if (of_peer.peer_role == tls_role::none)
        of_peer.peer_role = peer_role_;
    peer_role_ = of_peer.peer_role;
}

// ---- A change that fails

void sip_call_media::save_session() {
    if (peer().empty() || app().empty())
        return;
    descriptions_.before = descriptions_;
    descriptions_.direction_before = call_.hold.mode();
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

void sip_call_media::restore_direction() {
    descriptions_.is_restored = true;
    call_.hold.restore(descriptions_.direction_before);
}

void sip_call_media::end_failed_exchange() {
    if (call_.exchange.is_idle())
        return;
    restore_session();
    call_.exchange.accept(sip_exchange_event::peer_cancels);
    call_.exchange.accept(sip_exchange_event::exchange_ends);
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

bool sip_call_media::assume_peer_coder(const coder_entry& coder) {
    const bool offer = call_.exchange.is(sip_exchange::peer_must_offer);
    if (!offer && !call_.exchange.is(sip_exchange::peer_must_answer))
        return false;
    channels assumed = peer().record;
    assumed.coders = {coder};
    // Only SDP text describes a codec that is unknown here, such as Opus. Without the text, the
    // other leg would refuse the audio of its phone.
    const str::view sdp =
        coder.coder == coder::unknown_audio ? descriptions_.agreed_sdp.view() : str::view();
    if (offer) {
        descriptions_.peer.set_offer(assumed, sdp);
    } else {
        descriptions_.peer.set_answer(assumed, sdp);
        restore_local_codec();
    }
    call_.exchange.accept(offer ? sip_exchange_event::peer_offers_in_response
                                : sip_exchange_event::peer_answers);
    return true;
}

void sip_call_media::assume_current_coder() {
    assume_peer_coder(sip_current_coder(call_));
    descriptions_.peer.next_version();
}

void sip_call_media::answer_with_peers_coder() {
    channels echo{.type = app().record.type, .key = peer().record.key};
    const std::vector<coder_entry>& offered = peer().record.coders;
    const auto open = std::ranges::find_if(offered, [](const coder_entry& entry) {
        return entry_has_port(entry) && coder_among(audio_coders | t38_coders, entry.coder);
    });
    if (!offered.empty())
        echo.add_coder(open == offered.end() ? offered.front() : *open);
    call_.agreement.insert_app_address(echo);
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
