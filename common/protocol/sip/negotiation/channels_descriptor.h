// What one side has said of its media.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/protocol/sip/negotiation/sip_channels_record.h"

namespace tarv_os {

enum class sip_side : uint8_t { network, app }; // the peer, and the call layer

// A channels record with its part in the exchange, and the SDP that it came from.
class channels_descriptor {
public:
    enum class role_id : uint8_t { none, offer, answer };

    explicit channels_descriptor(sip_side of) : side_(of) {}

    bool offers() const { return role == role_id::offer; }
    bool answers() const { return role == role_id::answer; }
    bool empty() const { return record.coders.empty(); }
    bool is_srtp_stream(uint16_t number) const;

    // Each numbers the streams and leaves the role as it is.
    void set_offer(const channels& offer, str::view sdp = {}, bool srtp_alternatives = false);
    void set_answer(const channels& answer, str::view sdp = {});

    void copy_from(const channels_descriptor& other); // role, coders, key and candidates
    void keep_srtp_variant(bool srtp);
    void drop_srtp();
    void clear(); // coders and SDP text; the role stays
    void next_version() { ++version; }

    bool set_sdp(str::view description); // false for an empty or overlong one
    packet get_sdp() const;              // none without a text
    void dump() const;

    channels record;
    role_id role = role_id::none;
    uint64_t id = 0, version = 0; // of the SDP session
    text sdp;                     // from which it was made
    bool srtp_alternatives = false;
    uint32_t srtp_streams = 0; // bit n: stream n is the protected alternative of another
    sdp::wording words;        // in that text
    bool modifying = false;    // a switch to T.38, to which this side has added its audio coder

private:
    void take_all_but_coders(const channels& from, str::view description);
    void add_srtp_alternatives();
    void note_srtp_streams();

    sip_side side_;
};

} // namespace tarv_os
