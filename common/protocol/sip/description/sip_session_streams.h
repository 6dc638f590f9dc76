// The media lines that the session of a call has had so far.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/protocol/sip/description/sip_sdp_text.h"

#include <ranges>
#include <string>
#include <vector>

namespace tarv_os {

// An answer must have the same media lines as the offer, in the same order. A later offer must have
// a line for each line that the session has had (RFC 3264, sections 6 and 8). Otherwise, some
// phones end the call. So all SDP that we send is adapted to the peer's last description.
class sip_session_streams {
public:
    // Tells whether our SDP follows the peer's directions, such as "sendonly". Directions in the
    // description that opens a call are ignored.
    enum class directions : bool { ignored, followed };
    void note(str::view peers_description, const sdp::session& session, const channels& record,
              directions count);

    size_t count() const { return streams_.size(); }

    enum class source : uint8_t {
        record,     // our own SDP text, which can't answer media that are unknown here
        other_side, // SDP text of the other leg, which may have more or fewer streams
    };
    enum class role : bool { offer, answer };
    // Returns true if it has changed the description.
    bool fit(sip_sdp_text& description, source from, role as) const;

    // True if the peer has offered audio, but only with SRTP.
    bool have_only_srtp() const {
        return sip_have_only_srtp(std::views::transform(streams_, &stream::line));
    }
    // True if the peer has offered an SDES key with plain RTP.
    bool have_optional_key() const {
        return std::ranges::any_of(
            streams_, [](const stream& each) { return each.line.is_plain_with_key(); });
    }

    // True if the peer has open video without SRTP.
    bool have_plain_video() const {
        return std::ranges::any_of(streams_, [](const stream& each) {
            return each.line.kind == "m=video" && each.line.is_open() && !each.line.is_srtp() &&
                   !each.line.has_key;
        });
    }

private:
    struct stream {
        sip_media_line line;
        sdp::direction direction = sdp::direction::sendrecv;
        bool is_known = false; // the record has a codec for this stream
    };

    bool fits(const std::vector<std::string>& own, role as) const;
    std::string kind_for(const sip_media_line& there, const std::vector<std::string>& offer) const;
    void arrange(std::vector<std::string>& own, source from, role as) const;

    std::vector<stream> streams_;
};

} // namespace tarv_os
