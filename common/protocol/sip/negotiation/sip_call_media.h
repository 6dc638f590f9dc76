// Changes the media descriptions of both sides of a call.
#pragma once

#include "common/protocol/sip/negotiation/sip_offer_answer.h"
#include "common/protocol/sip/negotiation/sip_session.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Changes the descriptions, and substitutes missing ones. sip_call_sdp reads the descriptions of
// the peer, sip_app_media those of the call layer. Once both exist, sip_media_agreement selects the
// codecs.
class sip_call_media {
public:
    sip_call_media(sip_call& call, sip_descriptions& descriptions)
        : call_(call), descriptions_(descriptions) {}

    const channels_descriptor& peer() const { return descriptions_.peer; }
    const channels_descriptor& app() const { return descriptions_.app; }
    bool peer_insists_on_srtp() const; // the peer offers audio, but only with SRTP

    // The next offer repeats the previous offer with another direction.
    void renew_offer_direction();

    // Substitutes this codec for an offer or answer that the peer has refused or failed to give.
    // Returns false if the peer doesn't have to give any.
    bool assume_peer_coder(const coder_entry& coder, media_refusal why = media_refusal::none);
    void assume_current_coder(media_refusal why = media_refusal::none);
    // Answers with the first codec that the peer has offered, if possible one for audio or fax. The
    // call layer's address stays as it was.
    void answer_with_peers_coder();
    // Ends an exchange that waits for the peer, without notifying the call layer.
    void abandon_exchange();
    void extend_peer_offer(const coder_entry& coder);

    // True if the call layer's description has an SRTP key. A peer that refuses such an offer may
    // accept the same offer without the key.
    bool offers_srtp() const { return descriptions_.app.record.key.suite != srtp_suite::none; }
    void drop_srtp() { descriptions_.app.drop_srtp(); }
    // Removes SRTP from an offer that the peer has requested, if the call has no SRTP: the peer
    // can't refuse such an offer.
    void keep_requested_offer_plain();
    void move_local_media(const ip_addr& from, const ip_addr& to);
    // The peer's next offer then reaches the call layer, even if it repeats the same media.
    void forget_agreement() { descriptions_.agreed = {}; }
    // The call layer's next channels then count as new.
    void forget_app() { descriptions_.app.clear(); }
    void forget_both() { descriptions_.clear(); }

    // Must be called before each change, and when both sides have agreed on one.
    void save_session();
    // The change has failed: both sides have the media again that they had before.
    void restore_session();
    void end_failed_exchange(); // also restores the session
    void undo_change_of_peer(); // also undoes a hold or retrieval that came with the peer's offer
    // The party that held the peer, or took part in a failed change, has left.
    void on_new_party();

private:
    // Our own media stop when an exchange begins. If it fails, they continue with the same codec.
    void restore_local_codec();

    sip_call& call_;
    sip_descriptions& descriptions_;
};

} // namespace tarv_os
