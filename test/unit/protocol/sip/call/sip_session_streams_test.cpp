#include "common/protocol/sip/description/sip_session_streams.h"

#include "test/unit/protocol/sip/call/sip_media_texts.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(sip_session_streams, sdp_to_the_peer_fits_the_streams_that_it_has_described) {
    using enum sip_session_streams::role;
    const std::string twice = "m=audio 6000 RTP/AVP 8;m=audio 6002 RTP/SAVP 8",
                      half = "m=audio 6000 RTP/AVP 8;m=audio 0 RTP/SAVP 8";
    const struct {
        std::string peers, own;
        sip_session_streams::role as;
        const char* sent;
    } cases[] = {
        {twice, "m=audio 4000 RTP/SAVP 8", answer, "m=audio 0 RTP/AVP 8;m=audio 4000 RTP/SAVP 8"},
        {"m=audio 6002 RTP/SAVP 8;m=audio 6000 RTP/AVP 8", "m=audio 4000 RTP/AVP 8", answer,
         "m=audio 0 RTP/SAVP 8;m=audio 4000 RTP/AVP 8"},
        {half, "m=audio 4000 RTP/AVP 8;a=sendrecv;m=audio 4002 RTP/SAVP 8", answer,
         "m=audio 4000 RTP/AVP 8;a=sendrecv;m=audio 0 RTP/SAVP 8"},
        {half, "m=audio 4002 RTP/SAVP 8", offer, "m=audio 0 RTP/AVP 8;m=audio 4002 RTP/SAVP 8"},
        {"m=audio 6000 RTP/AVP 8", "m=audio 4002 RTP/SAVP 8", offer, "m=audio 4002 RTP/SAVP 8"},
        {"m=image 6000 udptl t38", "m=audio 4000 RTP/AVP 8", offer, "m=audio 4000 RTP/AVP 8"},
        {"m=image 6000 udptl t38", "m=audio 4000 RTP/SAVP 8;m=audio 4002 RTP/AVP 8", offer,
         "m=audio 4000 RTP/SAVP 8;m=audio 4002 RTP/AVP 8"},
        {"m=audio 6000 RTP/AVP 8;m=image 0 udptl t38", "m=image 4000 udptl t38", offer,
         "m=audio 0 RTP/AVP 8;m=image 4000 udptl t38"},
        {"m=audio 6000 RTP/AVP 8;a=inactive", "m=audio 4000 RTP/AVP 8;a=sendrecv", answer,
         "m=audio 4000 RTP/AVP 8;a=inactive"},
        {"m=audio 6000 RTP/AVP 8;a=recvonly", "m=audio 4000 RTP/AVP 8", answer,
         "m=audio 4000 RTP/AVP 8;a=sendonly"},
        {"m=audio 6000 RTP/AVP 8;a=sendonly", "m=audio 4000 RTP/AVP 8;a=sendonly", offer,
         "m=audio 4000 RTP/AVP 8;a=sendonly"},
    };
    for (const auto& c : cases) {
        const std::string peers = sdp_at("10.0.0.9", c.peers);
        channels record;
        const auto session = sdp::decode(peers, record);
        sip_session_streams streams;
        streams.note(peers, *session, record, sip_session_streams::directions::followed);
        std::string sdp_text = sdp_at("10.0.0.8", c.own);
        // Some phones omit the last line end.
        for (const char* last_line : {"has a line end", "has none"}) {
            SCOPED_TRACE(c.peers + " and " + c.own + ", the last line is " + last_line);
            sip_sdp_text own(sdp_text);
            streams.fit(own, sip_session_streams::source::other_side, c.as);
            EXPECT_EQ(lines_of(own.join(), {"m=", "a="}), c.sent);
            sdp_text.resize(sdp_text.size() - 2);
        }
    }
}

// SDP has an address for each stream, or one for all (RFC 4566, section 5.7). 0.0.0.0 would put the
// call on hold.
TEST(sip_session_streams, a_refused_stream_has_the_address_of_the_others) {
    const std::string peers = sdp_at("10.0.0.9", "m=audio 6000 RTP/SAVP 8;m=audio 6002 RTP/AVP 8");
    channels record;
    const auto session = sdp::decode(peers, record);
    sip_session_streams streams;
    streams.note(peers, *session, record, sip_session_streams::directions::followed);
    const std::string address = "c=IN IP4 10.0.0.8\r\n", audio = "m=audio 4000 RTP/AVP 8\r\n";
    for (const bool one_for_all : {true, false}) {
        sip_sdp_text own("v=0\r\n" + (one_for_all ? address + audio : audio + address));
        streams.fit(own, sip_session_streams::source::record, sip_session_streams::role::answer);
        EXPECT_EQ(own.sections[0], "m=audio 0 RTP/SAVP 8\r\n" + (one_for_all ? "" : address));
    }
}

TEST(sip_session_streams, a_call_keeps_at_most_64_streams) {
    std::string peers = sdp_at("10.0.0.9", "m=audio 6000 RTP/AVP 8");
    for (int i = 0; i < 1000; ++i)
        peers += "m=\n";
    channels record;
    const auto session = sdp::decode(peers, record);
    sip_session_streams streams;
    streams.note(peers, *session, record, sip_session_streams::directions::ignored);
    sip_sdp_text own(sdp_at("10.0.0.8", "m=audio 4000 RTP/AVP 8"));
    streams.fit(own, sip_session_streams::source::record, sip_session_streams::role::answer);
    EXPECT_EQ(own.sections.size(), 64u);
}

} // namespace tarv_os
