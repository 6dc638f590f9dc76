// Codec preferences, codec selection and keying, tested on descriptors without a call.
#include "common/protocol/sip/description/sip_answer_shape.h"
#include "common/protocol/sip/description/sip_coder_preferences.h"
#include "common/protocol/sip/description/sip_coder_selection.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

using order = sip_coder_order;

channels_descriptor offer_of_network(const std::string& lines) {
    channels record;
    const sdp::session session = sdp::decode(sdp_at("10.0.0.9", lines), record).value();
    channels_descriptor offer(sip_side::peer);
    offer.set_offer(record, {}, session.mixed_profiles);
    offer.srtp_streams = session.srtp_streams;
    return offer;
}

// Describes the codecs as "1:G711A 2:H264-". "-" marks a stream without a port, "+" a stream with
// SRTP.
std::string streams_of(const channels& record) {
    std::string all;
    for (const coder_entry& e : record.coders)
        all += lib_string("%s%u:%s%s%s", all.empty() ? "" : " ", e.number, coder_text(e.coder),
                          entry_is_srtp(e) ? "+" : "", e.port ? "" : "-");
    return all;
}

TEST(sip_coders, preferences_order_and_filter) {
    using enum channels_type;
    const channels network = offer_of_network("m=audio 6000 RTP/AVP 8").record;
    const struct {
        channels_type source;
        const char* given;
        coder_config preferences;
        uint16_t active;
        const char* result; // null: the preferences can't be applied
    } cases[] = {
        {local, "G711A G711u G729 DTMF", {.coder = coder::g729a}, 0, "G729 G711A G711u DTMF"},
        {local, "G711A G711u G729", {.coder = coder::g729}, coder::g711u, "G711u G711A G729"},
        {local,
         "G711A G711u H264 DTMF",
         {.coder = coder::g711u, .exclusive = true},
         0,
         "G711u H264 DTMF"},
        {local, "G711A DTMF T38UDP HDLC", {.coder = coder::g711a, .no_rtp_dtmf = true}, 0, "G711A"},
        {relay,
         "G711A DTMF T38UDP",
         {.coder = coder::g711a, .dtmf = false},
         0,
         "G711A DTMF T38UDP"},
        {local, "T38UDP G711A", {.coder = coder::g711a}, 0, "T38UDP G711A"},
        {local, "G711A DTMF", {.coder = coder::g729, .exclusive = true}, 0, nullptr},
        {relay, "", {.coder = coder::g729, .exclusive = true}, 0, "G729 DTMF"},
        {relay, "", {.coder = coder::g729}, 0, ""},
    };
    for (const auto& c : cases) {
        channels record = record_of(c.given, c.source);
        const bool applied = sip_apply_preferences(record, c.preferences,
                                                   {.network = network, .active_coder = c.active});
        EXPECT_EQ(applied, c.result != nullptr) << c.given;
        EXPECT_EQ(coders_of(record), c.result ? c.result : c.given);
    }
}

TEST(sip_coders, local_entries_use_the_payload_types_of_the_network) {
    const channels network =
        offer_of_network("m=audio 6000 RTP/AVP 8 96;a=rtpmap:96 telephone-event/8000").record;
    for (const auto& [theirs, type] : {std::pair{network, 96}, std::pair{channels{}, 101}}) {
        channels record = record_of("G711A DTMF", channels_type::local);
        sip_apply_preferences(record, {.coder = coder::g711a, .frame = 30}, {.network = theirs});
        EXPECT_EQ(record.coders[0].recv, 30);
        EXPECT_EQ(record.coders[1].pt, type);
    }
}

TEST(sip_coders, an_answer_is_adapted_to_its_offer) {
    const std::string audio = "m=audio 6000 RTP/AVP 0 8 18", fax = "m=image 6002 udptl t38",
                      video = "m=video 6004 RTP/AVP 99;a=rtpmap:99 H264/90000",
                      both = "m=audio 6000 RTP/AVP 8;m=audio 6002 RTP/SAVP 8;" + crypto_line,
                      closed_plain = "m=audio 6000 RTP/SAVP 8;" + crypto_line + ";" + video +
                                     ";m=audio 0 RTP/AVP 8";
    const struct {
        std::string offer;
        const char* answer;
        bool has_key;
        order follow;
        const char *result, *active;
    } cases[] = {
        {audio, "G722 G711A G711u", false, order::of_answer, "1:G711A 1:G711u", "G711A:6000 -"},
        {audio, "G722 G711A G711u", false, order::of_offer, "1:G711u 1:G711A", "G711u:6000 -"},
        {audio, "G722", false, {}, "1:G711u-", "-:0 -"},
        {audio + ";" + video, "G711A", false, {}, "1:G711A 2:H264-", "G711A:6000 -"},
        {video + ";" + audio, "G711A H264", false, {}, "1:H264 2:G711A", "G711A:6000 H264"},
        {fax, "G711A", false, {}, "1:T38UDP-", "-:0 -"},
        {fax + ";" + audio, "G711A", false, {}, "1:T38UDP- 2:G711A", "G711A:6000 -"},
        {fax + ";" + audio, "G711A T38UDP", false, {}, "1:T38UDP 2:G711A-", "T38UDP:6002 -"},
        {both, "G711A", false, order::of_answer, "1:G711A 2:G711A-", "G711A:6000 -"},
        {both, "G711A", true, order::of_answer, "1:G711A+- 2:G711A+", "G711A:6002 -"},
        {both, "G711A", true, order::of_offer, "1:G711A+- 2:G711A+", "G711A:6002 -"},
        {closed_plain, "G711A H264", true, order::of_answer, "1:G711A+ 2:H264+ 3:G711A+-",
         "G711A:6000 H264"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offer + " <- " + c.answer);
        const channels_descriptor offer = offer_of_network(c.offer);
        channels given = record_of(c.answer);
        given.key.suite = c.has_key ? srtp_suite::aes128_80 : srtp_suite::none;
        channels_descriptor answer(sip_side::app);
        answer.record = sip_shape_answer(given, offer);
        const sip_active_coders active = sip_select_for_offer(offer, answer, c.follow);
        EXPECT_EQ(streams_of(answer.record), c.result);
        EXPECT_EQ(lib_string("%s:%u %s", coder_text(active.audio.coder), active.audio.port,
                             coder_text(active.video.coder)),
                  c.active);
    }
}

TEST(sip_coders, a_codec_of_the_answer_that_was_not_offered_is_the_last_choice) {
    const struct {
        const char *offer, *answer, *active;
    } cases[] = {
        {"G711A G711u", "G711u G711A", "G711u"},
        {"G711A G729", "G711u G729 G711A", "G729"},
        {"G711A", "G711u", "G711u"},
    };
    for (const auto& [offer, answer, active] : cases)
        EXPECT_STREQ(
            coder_text(sip_select_from_answer(record_of(offer), record_of(answer)).audio.coder),
            active)
            << offer << " <- " << answer;
}

TEST(sip_coders, separate_encryption_offers_audio_twice_and_answers_with_srtp) {
    channels own = record_of("G711A T38UDP", channels_type::local);
    own.key.suite = srtp_suite::aes128_80;
    channels_descriptor app(sip_side::app);
    app.set_offer(own, {}, true);
    EXPECT_EQ(streams_of(app.record), "1:G711A 2:G711A+");
    app.set_offer(channels(app.record), {}, true); // SRTP alternatives are added only once
    EXPECT_EQ(streams_of(app.record), "1:G711A 2:G711A+");
    EXPECT_EQ(app.srtp_streams, 1u << 2);

    const channels_descriptor offer =
        offer_of_network("m=audio 6000 RTP/AVP 8;m=audio 6002 RTP/SAVP 8;" + crypto_line);
    channels_descriptor answer(sip_side::app);
    answer.record = sip_shape_answer(app.record, offer);
    EXPECT_EQ(sip_select_for_offer(offer, answer, {}).audio.port, 6002);
    EXPECT_EQ(lines_of(sdp::encode(answer.record, {.one_coder_per_stream = true,
                                                   .srtp_streams = answer.srtp_streams})),
              "m=audio 0 RTP/AVP 8;m=audio 4000 RTP/SAVP 8");

    app.drop_srtp();
    EXPECT_EQ(streams_of(app.record), "1:G711A");
}

TEST(sip_coders, keying_leaves_one_method_of_key_exchange) {
    using namespace srtp_keying;
    const auto with = [](std::string_view ways) { // K: an SDES key, F: a fingerprint
        channels record;
        record.key.suite = ways.find('K') == ways.npos ? 0 : srtp_suite::aes128_80;
        if (ways.find('F') != ways.npos)
            record.audio.fingerprint = {1, 2, 3};
        return record;
    };
    const auto ways_of = [](const channels& record) {
        return std::string(record.key.suite ? "K" : "") +
               (channels_has_fingerprint(record) ? "F" : "");
    };
    const struct {
        uint8_t keying;
        bool own;
        const char *offer, *answer, *result;
    } cases[] = {
        {sdes_dtls, true, "KF", "KF", "K/K"}, {none, true, "KF", "KF", "K/K"},
        {dtls_sdes, true, "KF", "KF", "F/F"}, {dtls_sdes, true, "K", "KF", "K/KF"},
        {sdes_dtls, true, "F", "KF", "F/F"},  {sdes_dtls, true, "", "KF", "/"},
        {dtls, true, "K", "KF", "/"},         {sdes, true, "F", "KF", "/"},
        {no_srtp, true, "KF", "KF", "/"},     {no_srtp, false, "KF", "KF", "/KF"},
    };
    for (const auto& c : cases) {
        channels offer = with(c.offer), answer = with(c.answer);
        sip_settle_keying(offer, answer, {c.keying, c.own, c.own});
        EXPECT_EQ(ways_of(offer) + "/" + ways_of(answer), c.result)
            << srtp_mode_name(c.keying) << " " << c.offer;
    }
}

TEST(sip_coders, only_a_complete_101_in_a_format_list_is_blanked) {
    const std::pair<std::string, std::string> cases[] = {
        {"m=audio 10100 RTP/AVP 8 101 0", "m=audio 10100 RTP/AVP 8     0"},
        {"m=audio 101 RTP/AVP 1010 101", "m=audio 101 RTP/AVP 1010    "},
        {"m=audio 5004 RTP/AVP 8\r\na=x 1 2 101", "m=audio 5004 RTP/AVP 8\r\na=x 1 2 101"},
        {"m=\r\nm=audio 1 RTP/AVP 101 8\r\n", "m=\r\nm=audio 1 RTP/AVP     8\r\n"},
    };
    for (const auto& [given, result] : cases) {
        std::string sdp = "v=0\r\n" + given;
        strip_sdp_dtmf(sdp);
        EXPECT_EQ(sdp, "v=0\r\n" + result);
    }
}

} // namespace
