// The session descriptions that a call receives and sends.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/protocol/sip/negotiation/sip_call_media.h"
#include "common/protocol/sip/transaction/sip_tac.h"

namespace tarv_os {

class sip_call_sdp {
public:
    sip_call_sdp(sip_call& call, sip_descriptions& descriptions)
        : call_(call), descriptions_(descriptions) {}

    enum class carrier : uint8_t { request, provisional, success, ack };
    enum class result : uint8_t { rejected, handled, no_change, unusable };
    // Reads SDP from the peer. `came_in` is the kind of message that had it. Defined in
    // sip_call_sdp_in.cpp.
    result read(const char* description, carrier came_in, sip_reinvite_reason reason);
    // Notes the streams that an ignored answer has added. Our next offers must have them, too.
    void note_added_streams(const char* description);
    // True if this answer to a session refresh or a retrieval has a new address or SRTP key for the
    // running audio.
    bool moves_media(const char* description) const;
    // `description` is null if the peer has answered another offer.
    void set_answer_to_hold(const char* description) { descriptions_.answer_to_hold = description; }

    // All our SDP comes from describe(), which has three sources:
    enum class source : uint8_t {
        app_text, // the call layer's own SDP text, with its direction; without a text, its codecs
        codecs,   // the call layer's codecs, with the current direction: for holds, and for answers
                  // that the call layer isn't asked for
        silence,  // inactive audio: an offer is due, but the call layer has no media
    };
    text describe(source from = source::app_text) const; // empty if there are no codecs
    source source_for(sip_reinvite_reason reason) const; // for an INVITE that we send

    // Describes a session of instant messages in place of media.
    void begin_message_session(const sip_socket_addr& local);
    bool is_message_session() const { return descriptions_.message_session; }

private:
    bool is_requested() const; // our offer answers an offerless re-INVITE
    sdp::direction direction_now() const;
    uint32_t srtp_streams() const;
    sdp::options options() const;
    void limit_keying(sdp::options& how) const;
    std::string origin() const;
    text fitted(sip_sdp_text description, sip_session_streams::source from) const;
    bool app_tells_direction() const; // true if the call layer's SDP text has the current direction
    text describe_app_text() const;
    text describe_codecs() const;
    text describe_silence() const;

    sip_call& call_;
    sip_descriptions& descriptions_;
};

} // namespace tarv_os
