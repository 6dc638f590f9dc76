// The media description of the peer or the call layer.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/protocol/sip/description/sip_channels_record.h"

namespace tarv_os {

enum class sip_side : uint8_t { peer, app }; // "app" is the call layer

// A channels record with its role in the exchange, and the SDP text that goes with it.
class channels_descriptor {
public:
    explicit channels_descriptor(sip_side of) : side_(of) {}

    bool offers() const { return role_ == role::offer; }
    bool answers() const { return role_ == role::answer; }
    bool empty() const { return record.coders.empty(); }
    bool has_srtp() const; // also true for a cipher suite that is unknown here
    // True if the SDP text offers audio only with SRTP. A refusal must then be passed on.
    bool insists_on_srtp() const;
    bool is_srtp_stream(uint16_t number) const;

    // set_offer() and set_answer() number the streams, and leave the role unchanged.
    void set_offer(const channels& offer, str::view sdp = {}, bool srtp_alternatives = false);
    void set_answer(const channels& answer, str::view sdp = {});

    // If a stream is described with and without SRTP, closes the variant that isn't wanted.
    void keep_srtp_variant(bool srtp);
    void drop_srtp();
    void clear(); // removes codecs and SDP text, and keeps the role
    void next_version() { ++version; }

    bool set_sdp(str::view description); // returns false if the text is empty or too long
    packet get_sdp() const;              // empty if there is no SDP text
    void dump() const;

    channels record;
    uint64_t id = 0, version = 0; // id and version in the origin line of the SDP
    text sdp;                     // the SDP text of the record; may be empty
    // The SDES key of the video in the last SDP text. The record has only that of the audio.
    text video_key;
    bool srtp_alternatives = false;
    uint32_t srtp_streams = 0;    // bit n: stream n has SRTP; may be 0 if all have it
    sdp::text_variants variants;  // the peer's names for profiles and cipher suites
    bool has_added_audio = false; // an offer of T.38, to which we added the current audio codec
    // The last offer had ICE candidates. The record may be older, and have none.
    bool offers_ice = false;

private:
    friend class sip_offer_answer; // sets the role of the description
    enum class role : uint8_t { none, offer, answer };

    void copy_all_but_coders(const channels& from, str::view description);
    void add_srtp_alternatives();
    void mark_srtp_streams();

    sip_side side_;
    role role_ = role::none;
};

} // namespace tarv_os
