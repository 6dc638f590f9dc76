// The media descriptions of both sides of a call.
#pragma once

#include "common/protocol/sip/description/sip_session_streams.h"
#include "common/protocol/sip/negotiation/sip_offer_answer.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <array>
#include <utility>

namespace tarv_os {

// The peer may leave its DTLS role open (RFC 5763). Then it keeps the role that it had, as long as
// both media addresses stay the same. After a change of address our side is the client, because
// H.323 phones are clients when they answer.
class sip_dtls_roles {
public:
    void agree(channels_descriptor& peer, const channels_descriptor& own);
    void keep(sdp::text_variants& of_peer);

private:
    std::array<sip_socket_addr, 2> places_;
    tls_role peer_role_ = tls_role::server;
};

// The descriptions of both sides, and the streams in the peer's latest one.
struct sip_session {
    channels_descriptor peer{sip_side::peer};
    channels_descriptor app{sip_side::app};
    sip_session_streams streams;
};

// The descriptions of both sides of a call. Only the negotiating classes change them.
struct sip_descriptions : sip_session {
    // The session and its direction before the latest change.
    sip_session before;
    sdp::direction direction_before = sdp::direction::sendrecv;
    bool is_restored = false; // the peer's latest change has been refused
    sip_dtls_roles dtls_roles;
    bool message_session = false; // the call carries instant messages in place of media
    channels agreed;              // the peer's key and codecs when both sides last agreed
    text agreed_sdp;              // the peer's SDP text at that time; may be empty

    void clear() {
        peer.clear();
        app.clear();
    }
};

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

    // Substitutes this codec for an offer or answer that the peer failed to give. Returns false if
    // the peer doesn't have to give any.
    bool assume_peer_coder(const coder_entry& coder);
    void assume_current_coder();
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

    // save_session() must be called before each change, and restore_session() if the change fails.
    // Both sides then have the media that they had before.
    void save_session();
    void restore_session();
    void end_failed_exchange(); // also restores the session
    // Must be called if the peer's offer was refused: it may have held or retrieved the call.
    void restore_direction();
    // True, but only once, if the peer's latest offer has been refused.
    bool take_restored() { return std::exchange(descriptions_.is_restored, false); }

private:
    // Our own media stop when an exchange begins. If it fails, they continue with the same codec.
    void restore_local_codec();

    sip_call& call_;
    sip_descriptions& descriptions_;
};

} // namespace tarv_os
