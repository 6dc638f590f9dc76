#include "common/media/sdp/sdp.h"
#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// In the tables of this file, "; " stands for the end of a line.
std::string as_lines(std::string text) {
    for (size_t at = 0; (at = text.find("; ", at)) != text.npos;)
        text.replace(at, 2, "\r\n");
    return text;
}

std::string times(int count, const std::string& text) {
    std::string all;
    while (count--)
        all += text;
    return all;
}

const std::string head = "v=0; o=- 7 2 IN IP4 192.0.2.1; s=-; c=IN IP4 192.0.2.1; t=0 0; ";
const std::string c_line = "c=IN IP4 192.0.2.1; ";
const std::string audio_tail = "a=ptime:20; a=silenceSupp:off - - - -; a=sendrecv; ";
const std::string t38_tail =
    "a=T38FaxVersion:0; a=T38MaxBitRate:14400; a=T38FaxFillBitRemoval:0; "
    "a=T38FaxTranscodingMMR:0; a=T38FaxTranscodingJBIG:0; a=T38FaxRateManagement:transferredTCF; "
    "a=T38FaxUdpEC:t38UDPRedundancy; ";
const std::string key_x = times(10, "a2tr");
const std::string key_y = times(10, "S0tL");
const std::string md5_fingerprint =
    "a=fingerprint:md5 00:01:02:03:04:05:06:07:08:09:0A:0B:0C:0D:0E:0F; ";
const std::string two_components = "a=candidate:h 1 UDP 99 10.0.0.1 5004 typ host; "
                                   "a=candidate:h 2 UDP 98 10.0.0.1 5005 typ host; ";

channels decoded(const std::string& lines) {
    channels media;
    EXPECT_TRUE(channels_from_sdp(as_lines(head + lines), media)) << lines;
    return media;
}

// Returns "STREAM CODEC/TYPE" for each codec, followed by its other values if they aren't 8000 Hz,
// 20 ms, the session's address and no flags.
std::string coders_of(const channels& media) {
    std::string all;
    for (const coder_entry& e : media.coders) {
        all +=
            lib_string("%s%u %s/%u", all.empty() ? "" : ", ", e.number, coder_text(e.coder), e.pt);
        if (e.rate != 8000)
            all += lib_string(" %uHz", e.rate);
        if (e.recv != 20 || e.xmit != 20)
            all += lib_string(" %u/%ums", e.recv, e.xmit);
        if (e.addr != ip_addr::v4(192, 0, 2, 1))
            all += lib_string(" at %a", e.addr);
        if (e.flags)
            all += lib_string(" flags=%u", e.flags);
    }
    return all;
}

void expect_written(const channels& media, const sdp::options& how, const std::string& lines) {
    EXPECT_EQ(sdp::encode(media, how), as_lines("v=0; t=0 0; " + lines));
}

} // namespace

TEST(sdp, reads_and_writes_back) {
    const struct {
        std::string in, coders;
        sdp::options how;
        std::string out;
    } cases[] = {
        {"m=audio 5004 RTP/AVP 0 8",
         "1 G711u/0, 1 G711A/8",
         {},
         "m=audio 5004 RTP/AVP 0 8; " + c_line + audio_tail},
        {"m=audio 5004 RTP/AVP 18 101; a=rtpmap:101 telephone-event/8000; a=fmtp:18 annexb=yes; "
         "a=ptime:25; a=sendonly",
         "1 G729B/18, 1 G729/18, 1 DTMF/101",
         {.silence_suppression = true},
         "m=audio 5004 RTP/AVP 18 101 13; " + c_line +
             "a=rtpmap:101 telephone-event/8000; a=fmtp:18 annexb=yes; a=fmtp:101 0-15; " +
             audio_tail},
        {"m=audio 5004 RTP/SAVP 8; a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:" + key_x +
             "|2^20|1:4; a=crypto:2 AES_CM_128_HMAC_SHA1_32 inline:" + key_y +
             " KDR=1; a=crypto:3 AES_CM_128_HMAC_SHA1_80 inline:" + key_x,
         "1 G711A/8 flags=2",
         {},
         "m=audio 5004 RTP/SAVP 8; " + c_line + audio_tail +
             "a=crypto:2 AES_CM_128_HMAC_SHA1_32 inline:" + key_y + "|2^31; "},
        {"m=audio 5004 RTP/AVP 8; m=audio 5004 RTP/SAVP 8; a=crypto:1 AES_CM_128_HMAC_SHA1_80 "
         "uri:x;inline:" +
             key_x + "|2^20|1:4",
         "1 G711A/8, 2 G711A/8 flags=2",
         {.srtp_streams = 4},
         "m=audio 5004 RTP/AVP 8; " + c_line + audio_tail + "m=audio 5004 RTP/SAVP 8; " + c_line +
             audio_tail + "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:" + key_x + "|2^31|1:4; "},
        {"m=audio 5004 RTP/AVP 8; " + md5_fingerprint +
             "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:" + key_x,
         "1 G711A/8 flags=2",
         {.no_sdes = true, .no_fingerprint = true},
         "m=audio 5004 RTP/AVP 8; " + c_line + audio_tail},
        {"m=audio 5004 RTP/AVP 111 8 0 96; a=rtpmap:111 opus/48000/2; a=rtpmap:96 CN/16000; "
         "m=video 5006 RTP/AVP 100; a=rtpmap:100 VP8/90000",
         "1 UNKNOWN-AUDIO/111 48000Hz 0/0ms, 1 G711A/8, 1 G711u/0, 1 CN/96 16000Hz 0/0ms, "
         "2 UNKNOWN-VIDEO/100 90000Hz 0/0ms",
         {.one_coder_per_stream = true},
         "m=audio 5004 RTP/AVP 8 96; " + c_line + "a=rtpmap:96 CN/16000; " + audio_tail},
        {"m=image 5010 udptl t38; m=audio 0 RTP/AVP 8",
         "1 T38UDP/0 0/0ms, 2 G711A/8",
         {},
         "m=image 5010 udptl t38; " + c_line + t38_tail + "m=audio 0 RTP/AVP 8; " + c_line},
        {"m=image 5010 udptl t38; m=audio 0 RTP/AVP 8",
         "1 T38UDP/0 0/0ms, 2 G711A/8",
         {.t38 = sdp::t38_declaration::capability, .t38_first_only = true},
         "a=sqn:0; a=cdsc: 2 image udptl t38; "},
        {"m=image 5010 TCP t38", "1 T38TCP/0 0/0ms", {.no_t38 = true}, ""},
        {"a=fingerprint:MD5 00:01:02:03:04:05:06:07:08:09:0a:0b:0c:0d:0e:0f; "
         "m=audio 5004 UDP/TLS/RTP/SAVPF 8; " +
             two_components +
             "a=candidate:t 1 TCP 1 10.0.0.1 9 typ host; a=ice-ufrag:abcd; a=ice-pwd:secret",
         "1 G711A/8",
         {.feedback_profile = true},
         "m=audio 5004 RTP/SAVPF 8; " + c_line + audio_tail +
             "a=ice-ufrag:abcd; a=ice-pwd:secret; " + md5_fingerprint + two_components},
        {"a=ice-lite; a=ice-ufrag:abcd; m=audio 0 RTP/AVP 8; a=candidate:m 1 UDP 9 x.local 9 typ "
         "host; "
         "a=candidate:s 2 udp 4294967295 2001:db8::9 7 typ srflx raddr 10.0.0.1 rport 5 generation "
         "0",
         "1 G711A/8",
         {},
         "a=ice-lite; m=audio 0 RTP/AVP 8; " + c_line +
             "a=ice-ufrag:abcd; "
             "a=candidate:s 2 UDP 4294967295 2001:db8::9 7 typ srflx raddr 10.0.0.1 rport 5; "},
        {"m=audio 5004 RTP/AVP 8; a=candidate:h 1 UDP 9 192.0.2.1 5004 typ host; "
         "a=candidate:h 2 UDP 8 192.0.2.1 5010 typ host",
         "1 G711A/8",
         {},
         "m=audio 5004 RTP/AVP 8; " + c_line + audio_tail +
             "a=rtcp:5010; a=candidate:h 1 UDP 9 192.0.2.1 5004 typ host; "
             "a=candidate:h 2 UDP 8 192.0.2.1 5010 typ host; "},
        {"m=application 5012 DTLS/SCTP 5000; a=sctpmap:5000 webrtc-datachannel 16",
         "1 JRFB/5000 5000/16ms",
         {},
         "m=application 5012 DTLS/SCTP 5000; " + c_line + "a=sctpmap:5000 webrtc-datachannel 16; "},
        {"m=audio 5004 RTP/AVP 8; c=IN IP4 0.0.0.0; a=inactive; m=video 5008 RTP/AVP 99; "
         "c=IN IP6 2001:db8::9; a=rtpmap:99 H264/90000",
         "1 G711A/8 at 0.0.0.0, 2 H264/99 90000Hz 0/0ms at 2001:db8::9",
         {.direction = sdp::direction::inactive},
         "m=audio 5004 RTP/AVP 8; c=IN IP4 0.0.0.0; a=ptime:20; a=silenceSupp:off - - - -; "
         "a=inactive; m=video 5008 RTP/AVP 99; c=IN IP6 2001:db8::9; a=rtpmap:99 H264/90000; "
         "a=fmtp:99 profile-level-id=42800d; "},
        {"m=audio 5004 RTP/AVP 4 13; a=silenceSupp:on - - - -",
         "1 G723-53/4 30/30ms flags=1, 1 CN/13 0/0ms flags=1",
         {.hold_address = true, .session_connection = true, .silence_suppression = true},
         c_line + "m=audio 5004 RTP/AVP 4 13; c=IN IP4 0.0.0.0; a=ptime:30; "
                  "a=silenceSupp:on - - - -; a=sendrecv; "},
    };
    for (const auto& [in, coders, how, out] : cases) {
        SCOPED_TRACE(in);
        const channels media = decoded(in);
        EXPECT_EQ(coders_of(media), coders);
        expect_written(media, how, out);
    }
}

TEST(sdp, finds_the_codecs_of_unusual_descriptions) {
    const std::pair<std::string, std::string> cases[] = {
        {"m=audio 5004/2 RTP/AVP x 2 96 9; A=ptime:40; a=RTPMAP:9 g722/16000", "1 G722/9"},
        {"m=audio 1 RTP/AVP 18; a=fmtp:18 annexa=yes; a=fmtp:18 ANNEXB=yes",
         "1 G729AB/18, 1 G729B/18, 1 G729A/18, 1 G729/18"},
        {"m=audio 1 RTP/AVP 8 96; a=rtpmap:96 PCMA/8000; a=gpmd:96 vbd=yes", "1 G711A/8"},
        {"m=audio 1 RTP/AVP 8 100 101; a=gpmd:8 vbd=yes;ecan=off; a=rtpmap:100 NSE/8000; "
         "a=rtpmap:101 telephone-event/8000",
         "1 G711A/8, 1 UNKNOWN-AUDIO/100 0/0ms, 1 DTMF/101 0/0ms"},
        {"m=audio 1 RTP/AVP 8; a=rtpmap:8 PCMA/8000/2", "1 UNKNOWN-AUDIO/8 0/0ms"},
        {"m=audio 1 RTP/AVP 8 (3 4) 0 (9 18", "1 G711A/8, 1 G711u/0"},
        {"m=audio 1 RTP/AVP 8; c=IN IP4 10.0.0.1/127; m=audio 2 RTP/AVP 0; c=IN IP4 host",
         "1 G711A/8 at 10.0.0.1, 2 G711u/0"},
        {"m=control 1 RTP/AVP 8; m=message 1 sip null; m=text 1 RTP/AVP 8; m=audio 1 RTP/AVP 8",
         "2 TEXT-MSG/0 0/0ms, 4 G711A/8"},
        {"m=application 9 UDP/DTLS/SCTP webrtc-datachannel", "1 JRFB/0 0/0ms"},
        {"\n m = audio  1  RTP/AVP  8 \n\na=ptime:30\ra=ptime:40\nnonsense", "1 G711A/8 30/30ms"},
        {times(9, "m=audio 0 RTP/AVP; ") + "m=audio 1 RTP/AVP 8; m=audio 2 RTP/AVP 0; a=ptime:30",
         "10 G711A/8"},
        {"m=audio 1 RTP/AVP 8; " + times(100, "a=x; ") + "a=ptime:30", "1 G711A/8"},
    };
    for (const auto& [in, coders] : cases)
        EXPECT_EQ(coders_of(decoded(in)), coders) << in;
}

TEST(sdp, reads_the_session_parameters) {
    channels media;
    auto found = sdp::decode(as_lines("o=- 9223372036854775807 5000000000 IN IP4 host; "
                                      "m=video 1 RTP/AVP 99; a=recvonly; "
                                      "m=audio 0 RTP/AVP 8; "
                                      "m=audio 2 RTP/SAVP 8; a=sendonly; "
                                      "m=audio 0 RTP/SAVPF 8; a=inactive"),
                             media);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->id, INT64_MAX);
    EXPECT_EQ(found->version, 5000000000);
    EXPECT_TRUE(found->mixed_profiles);
    EXPECT_EQ(found->srtp_streams, 0b11000u);
    ASSERT_EQ(found->sections.size(), 4u);
    EXPECT_EQ(found->audio_direction(), sdp::direction::sendonly);
    EXPECT_EQ(found->sections[0].direction, sdp::direction::sendrecv);
    EXPECT_EQ(found->sections[3].direction, sdp::direction::sendrecv);

    found = sdp::decode(as_lines("a=sendonly; m=audio 2 RTP/AVP 8; "
                                 "m=audio 4 RTP/AVP 8; a=sendrecv"),
                        media);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->sections.at(0).direction, sdp::direction::sendonly);
    EXPECT_EQ(found->sections.at(1).direction, sdp::direction::sendrecv);

    found = sdp::decode(as_lines("m=audio 0 RTP/AVP 8; a=sendonly; "
                                 "m=image 4 udptl t38; a=inactive"),
                        media);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->audio_direction(), sdp::direction::inactive);

    found = sdp::decode(as_lines("o=- 7 2 IN IP4; m=audio 2 RTP/SAVP 8"), media);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->id, 0);
    EXPECT_FALSE(found->mixed_profiles);
    EXPECT_EQ(media.coders.size(), 1u);
}

TEST(sdp, refuses_a_line_without_a_type_and_an_overlong_text) {
    const std::string offer = "m=audio 1 RTP/AVP 8\r\n";
    channels media;
    EXPECT_TRUE(channels_from_sdp(offer + std::string(8191 - offer.size(), '='), media));
    EXPECT_FALSE(channels_from_sdp(offer + std::string(8192 - offer.size(), '='), media));
    EXPECT_FALSE(channels_from_sdp(offer + "sendrecv", media));
    EXPECT_TRUE(media.coders.empty());
}

TEST(sdp, keeps_as_much_as_a_descriptor_holds) {
    std::string offer = "m=audio 1 RTP/SAVP" + times(40, " 8") + "; a=ice-ufrag:" + times(99, "u") +
                        "; a=fingerprint:sha-512 " + times(99, "ab:") +
                        "; a=crypto:1 AES_CM_256_HMAC_SHA1_80 inline:" + times(20, key_y) + "; ";
    for (int i = 0; i < 11; ++i)
        offer += lib_string("a=candidate:%u%s 1 UDP 1 10.0.0.1 9; ", i, times(40, "f"));
    const channels media = decoded(offer);
    EXPECT_EQ(media.coders.size(), 32u);
    EXPECT_EQ(media.audio.usr.view(), times(31, "u"));
    EXPECT_EQ(hex(media.audio.fingerprint.view()), times(64, "ab"));
    EXPECT_EQ(hex(media.key.material), times(46, "4b"));
    ASSERT_EQ(media.audio.candidates.size(), 10u);
    EXPECT_EQ(media.audio.candidates.back().foundation.view(), "9" + times(31, "f"));
}

// A description written from the decoded media must decode again, and then remain unchanged.
TEST(sdp, reads_a_description_truncated_or_damaged_at_any_byte) {
    const std::string whole =
        as_lines(head +
                 "a=ice-lite; m=audio 5004 RTP/SAVP 18 101; a=rtpmap:101 telephone-event/8000/1; "
                 "a=fmtp:18 annexb=yes; a=ptime:30; a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:" +
                 key_x + "|2^20|1:4; a=ice-ufrag:abcd; " + md5_fingerprint + two_components +
                 "m=application 5012 DTLS/SCTP 5000; a=sctpmap:5000 webrtc-datachannel 16; ");
    for (size_t at = 0; at < whole.size(); ++at) {
        for (const char* instead : {"", " ", "(", ":", "\n", "\xff", "-99999999999"}) {
            const std::string damaged =
                whole.substr(0, at) + (*instead ? instead + whole.substr(at + 1) : "");
            channels first, second, third;
            channels_from_sdp(damaged, first);
            ASSERT_TRUE(channels_from_sdp(channels_to_sdp(first), second)) << damaged;
            ASSERT_TRUE(channels_from_sdp(channels_to_sdp(second), third)) << damaged;
            ASSERT_EQ(coders_of(second), coders_of(third)) << damaged;
        }
    }
}

TEST(sdp, writes_only_codecs_that_fit_a_media_line) {
    const ip_addr here = ip_addr::v4(192, 0, 2, 1);
    channels media;
    media.coders = {
        {.coder = coder::switch_pcm, .number = 1, .pt = 96},
        {.coder = coder::g7221, .number = 1, .pt = no_payload_type},
        {.coder = coder::ilbc, .number = 1},
        {.coder = coder::g711a, .number = 1, .recv = 20, .addr = here, .port = 5004},
        {.coder = coder::t38udp, .number = 1, .addr = here, .port = 5010},
        {.coder = coder::dtmf, .port = 5004, .pt = 101},
        {.coder = coder::h263,
         .number = 2,
         .multicast_addr = ip_addr::v4(239, 0, 0, 1),
         .multicast_port = 6000,
         .pt = 103},
    };
    expect_written(media, {},
                   "m=audio 5004 RTP/AVP 8 101; " + c_line +
                       "a=rtpmap:101 telephone-event/8000; a=fmtp:101 0-15; " + audio_tail +
                       "m=video 6000 RTP/AVP 103; c=IN IP4 239.0.0.1; a=rtpmap:103 H263/90000; ");
}

TEST(sdp, ends_a_long_description_after_a_whole_line) {
    channels media;
    media.audio.candidates.resize(10, {.rtp_priority = 1, .rtcp_priority = 1});
    for (uint16_t stream = 0; stream < 10; ++stream)
        media.add_coder({.coder = coder::g711a, .number = stream});
    const std::string written = channels_to_sdp(media, "session", "- 1 2 IN IP4 192.0.2.1");
    EXPECT_TRUE(written.starts_with(as_lines(
        "v=0; o=- 1 2 IN IP4 192.0.2.1; s=session; t=0 0; m=audio 0 RTP/AVP 8; c=IN IP4 0.0.0.0; "
        "a=candidate:1 1 UDP 1 ")));
    EXPECT_TRUE(written.ends_with(" typ host\r\n"));
    EXPECT_LE(written.size(), 4095u);
    EXPECT_GT(written.size(), 4040u);
}

TEST(sdp, describes_a_message_session) {
    EXPECT_EQ(sdp_encode_message_session(str::to_ip("2001:db8::9").address, 5060).str(),
              as_lines("v=0; o=- 0 0 IN IP6 2001:db8::9; s=session; c=IN IP6 2001:db8::9; t=0 0; "
                       "m=message 5060 sip null; "));
}
