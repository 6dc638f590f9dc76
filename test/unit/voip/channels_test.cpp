#include "common/voip/channel_event.h"
#include "test/unit/hex.h"
#include "test/unit/kernel_answers.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

const ip_addr here = ip_addr::v4(10, 0, 0, 1);
const ip_addr there = ip_addr::v4(10, 0, 0, 2);

// Makes an entry for each codec in "G729A G711A", with its position as payload type.
std::vector<coder_entry> coders_of(std::string_view names) {
    std::vector<coder_entry> made;
    while (!names.empty()) {
        const size_t end = std::min(names.find(' '), names.size());
        const auto place = static_cast<uint16_t>(made.size());
        made.push_back({.coder = coder_from_name(names.substr(0, end)), .pt = place});
        names.remove_prefix(std::min(end + 1, names.size()));
    }
    return made;
}

std::string names_of(const channels& c) {
    std::string names;
    for (const coder_entry& entry : c.coders)
        names.append(names.empty() ? "" : " ").append(coder_text(entry.coder));
    return names;
}

channels full_descriptor() {
    channels c{.type = channels_type::remote, .id = 0x01020304, .flags = channels::no_ice};
    c.device.fill(0xdd);
    c.key = {.tag = 1, .suite = srtp_suite::aes128_80};
    c.key.material.fill(0x55);
    c.audio = {.lite = true, .fingerprint = {0xab, 0xcd}, .usr = "user", .pwd = "secret"};
    c.audio.candidates = {{.addr = here, .rtp_port = 5004, .rtcp_port = 5005, .foundation = "1"},
                          {.addr = there,
                           .related_addr = here,
                           .rtp_port = 6000,
                           .rtcp_port = 6001,
                           .related_rtp_port = 5004,
                           .rtp_priority = 7,
                           .type = candidate_type::srflx}};
    c.t38.candidates = {{.addr = here, .rtp_port = 5006, .foundation = "2"}};
    c.coders = {{.coder = coder::g711a,
                 .number = 1,
                 .xmit = 20,
                 .recv = 30,
                 .rate = 8000,
                 .addr = here,
                 .port = 5004,
                 .flags = coder_entry::silence_compression,
                 .pt = 8},
                {.coder = coder::dtmf, .multicast_addr = there, .multicast_port = 9, .pt = 101}};
    return c;
}

std::string trace_of(const packet& p, size_t limit = 10000) {
    trace_text out(limit);
    channels_trace(out, p);
    EXPECT_FALSE(out.overflowed());
    return out.str();
}

} // namespace

TEST(channels, packet_has_its_exact_layout) {
    const std::string p = full_descriptor().encode().str();
    ASSERT_EQ(p.size(), 732u + 3 * 82 + 2 * 52);
    const std::string v4 = "00000000000000000000ffff0a0000";
    const struct {
        size_t at;
        std::string bytes;
    } parts[] = {
        {0, "0200 04030201 02000000 dddd"},
        {26, "0100 2200 00000000 5555"},
        {80, "02 01 02 abcd0000"},
        {80 + 67, hex("user") + "00"},
        {80 + 99, hex("secret") + "00"},
        {569, "01 00 00"},
        {732 + 82, v4 + "02" + v4 + "01 7017 7117 8c13 0000 07000000 00000000 01 0000"},
        {732 + 2 * 82 + 32, "8e13 0000"},
        {732 + 3 * 82, "0100 0100 1400 1e00 401f0000" + v4 + "01 0000"},
        {732 + 3 * 82 + 44, "8c13 0000 0100 0800 1500"},
    };
    for (const auto& [at, expected] : parts) {
        const std::string part = bytes(expected);
        EXPECT_EQ(hex(p.substr(at, part.size())), hex(part)) << at;
    }
}

TEST(channels, a_truncated_packet_gives_its_complete_fields) {
    const channels whole = full_descriptor();
    const packet p = whole.encode();
    for (int length = 0; length <= p.length(); ++length) {
        const channels c = channels::decode(p.copy_head(length));
        EXPECT_EQ(c.type, length >= 2 ? whole.type : channels_type::none);
        EXPECT_EQ(c.flags, length >= 10 ? whole.flags : 1);
        EXPECT_EQ(c.key, length >= 80 ? whole.key : srtp_key{});
        EXPECT_EQ(c.audio.usr, length >= 243 ? whole.audio.usr : bounded_text<32>());
        EXPECT_EQ(c.audio.candidates.size(), std::clamp((length - 732) / 82, 0, 2));
        EXPECT_EQ(c.t38.candidates.size(), length >= 732 + 3 * 82);
        EXPECT_EQ(c.coders.size(), std::max(length - 732 - 3 * 82, 0) / 52);
    }
    EXPECT_TRUE(channels::decode(p).encode().equal(p));
    EXPECT_EQ(channels::decode(packet_from_type(channels_type::h323)).encode().length(), 732);
}

TEST(channels, a_packet_with_excessive_lengths_is_read_within_bounds) {
    channels c = full_descriptor();
    c.t38.candidates.clear();
    std::string p = c.encode().str();
    p[80] = 12;                            // candidates of the audio section
    p[82] = '\xff';                        // length of its fingerprint
    std::fill_n(p.begin() + 147, 32, 'u'); // a user name without a terminator
    p.insert(732, std::string(10 * 82, '\0'));
    p.append(40 * 52, '\1');
    const channels read = channels::decode(packet(p));
    EXPECT_EQ(read.audio.candidates.size(), candidate_section::max_candidates);
    EXPECT_EQ(read.audio.fingerprint.length, 64);
    EXPECT_EQ(read.audio.usr.view(), std::string(31, 'u'));
    EXPECT_EQ(read.coders.size(), channels::max_coders);
    EXPECT_EQ(read.coders[0].coder, coder::g711a);
    EXPECT_EQ(read.coders[1].coder, coder::dtmf);
}

TEST(channels, trace_hides_secrets_and_is_truncated_to_its_size) {
    EXPECT_EQ(trace_of({}), "\r\n      CHANNELS:-");
    const std::string text = trace_of(full_descriptor().encode());
    EXPECT_EQ(text,
              "\r\n      CHANNELS:REMOTE,id(1020304),guid(dddddddddddddddddddddddddddddddd)"
              ",flags(2)"
              "\r\n      KEY:01002200********"
              "\r\n    1:G711A/8000(8) s xmit(20) recv(30) 10.0.0.1:5004 ([::]:0) flags=1"
              "\r\n    0:DTMF/0(101) . xmit(0) recv(0) [::]:0 (10.0.0.2:9) flags=0"
              "\r\n      CANDIDATES:AUDIO,count(2),fingerprint(abcd),usr(user)"
              ",pwd(********),lite"
              "\r\n    1:HOST addr([10.0.0.1]:5004/5005)"
              "\r\n     :SRFLX addr([10.0.0.2]:6000/6001) related([10.0.0.1]:5004/0) prio(7/0)"
              "\r\n      CANDIDATES:T38,count(1),fingerprint(),usr(),pwd()"
              "\r\n    2:HOST addr([10.0.0.1]:5006/0)");
    EXPECT_EQ(trace_of(full_descriptor().encode(), 50), text.substr(0, 50));
}

TEST(channels, selection_prefers_our_own_codec) {
    struct selection {
        const char* offer;
        coder_config general;
        const char* result;
        coder_config nearby = {};
    };
    const selection cases[] = {
        {"", {.coder = coder::g729a}, "G729A"},
        {"G711A G729 G729A", {.coder = coder::g729}, "G729 G729A G711A"},
        {"G711A G711u G729", {.coder = coder::g722}, "G711A G711u G729"},
        {"G711A G729 G711u", {.coder = coder::g722}, "G711A G711u G729"},
        {"G711A G729 G711u", {.coder = coder::g722, .exclusive = true}, "G711A"},
        {"G723-63 G723-53", {.coder = coder::g723_53, .exclusive = true}, "G723-63 G723-53"},
        {"DTMF G711A", {.coder = coder::g729}, "G711A DTMF"},
        {"DTMF G711A", {.coder = coder::g729, .exclusive = true}, "DTMF"},
        {"G711A H264 DATA", {}, "G711A H264 DATA"},
        {"G711A H264 DATA", {.audio_only = true}, "G711A"},
        {"G711A H264 DATA", {.coder = coder::g711a, .exclusive = true}, "G711A H264 DATA"},
        {"G711A T38UDP", {}, "G711A"},
        {"G711A T38UDP DTMF", {.fax = true}, "G711A T38UDP DTMF"},
        {"G711A T38UDP", {.coder = coder::t38tcp}, "T38UDP G711A"},
        {"G711A SWITCH-PCM", {}, "SWITCH-PCM G711A"},
        {"G711A SWITCH-PCM", {.switch_pcm = false}, "G711A"},
        {"G711A G729", {.coder = coder::g711a}, "G729 G711A", {.coder = coder::g729}},
    };
    for (const auto& c : cases) {
        channels offer{.coders = coders_of(c.offer)};
        offer.select(c.general, c.nearby, peer_place::nearby, {.addr = here, .port = 5004});
        EXPECT_EQ(names_of(offer), c.result) << c.offer;
    }
}

TEST(channels, selection_fills_in_addresses_and_packet_sizes) {
    channels offer{.type = channels_type::local, .coders = coders_of("G729 G711A T38UDP GSM DTMF")};
    offer.coders[1].xmit = 30;
    offer.coders[1].recv = 40;
    offer.coders[1].port = 7000;
    offer.coders[1].addr = there;
    const coder_config general{.coder = coder::g729, .frame = 20, .fax = true};
    const coder_config nearby{.coder = coder::gsm, .frame = 60, .sc = true};
    offer.select(general, nearby, peer_place::remote, {here, 5004, 5006, there, 9000});
    const char* const expected[] = {
        "0:G729/0(0) . xmit(20) recv(20) 10.0.0.1:5004 (10.0.0.2:9000) flags=0",
        "0:G711A/0(1) . xmit(30) recv(40) 10.0.0.2:7000 (10.0.0.2:9000) flags=4",
        "0:GSM/0(3) s xmit(60) recv(60) 10.0.0.1:5004 (10.0.0.2:9000) flags=1",
        "0:T38UDP/0(0) . xmit(0) recv(0) 10.0.0.1:5006 ([::]:0) flags=0",
        "0:DTMF/0(4) . xmit(0) recv(0) 10.0.0.1:5004 ([::]:0) flags=0",
    };
    ASSERT_EQ(offer.coders.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i)
        EXPECT_EQ(coder_entry_text(offer.coders[i]), expected[i]);

    offer.set_media_addr(here, 6000, 6002);
    EXPECT_EQ(offer.coders[0].port, 6000);
    EXPECT_EQ(offer.coders[1].port, 7000); // another device receives this audio

    channels fax{.coders = coders_of("T38UDP")};
    fax.select({.coder = coder::t38udp}, {}, peer_place::remote, {here, 5004, 5006});
    EXPECT_EQ(fax.coders[0].port, 5006);
}

TEST(channels, merging_takes_the_ice_data_of_the_incoming_media) {
    const channels incoming = full_descriptor();
    channels speech{.id = 1};
    speech.add_packet(incoming.encode());
    EXPECT_EQ(names_of(speech), "G711A DTMF");
    EXPECT_EQ(speech.id, 1u);
    EXPECT_EQ(speech.key, incoming.key);
    EXPECT_EQ(speech.audio.usr, incoming.audio.usr);
    EXPECT_TRUE(speech.t38.empty());

    channels fax{.coders = std::vector<coder_entry>(channels::max_coders)};
    fax.add_packet(channels{.t38 = incoming.t38, .coders = coders_of("T38UDP")}.encode());
    EXPECT_EQ(fax.coders.size(), channels::max_coders);
    EXPECT_FALSE(fax.t38.empty());
    EXPECT_EQ(fax.key, srtp_key{});
}

TEST(channels, the_first_match_moves_to_the_front) {
    const struct {
        const char* own;
        const char* other;
        bool same_device;
        std::optional<size_t> match;
        const char* result;
    } cases[] = {
        {"G711A G723-63", "GSM G723-53", true, 1, "G723-63 G711A"},
        {"G711A", "G711u", true, {}, "G711A"},
        {"DTMF", "DTMF", true, {}, "DTMF"},
        {"G711A SWITCH-PCM", "SWITCH-PCM G711A", true, 0, "SWITCH-PCM G711A"},
        {"G711A SWITCH-PCM", "SWITCH-PCM G711A", false, 1, "G711A SWITCH-PCM"},
    };
    for (const auto& c : cases) {
        channels own{.coders = coders_of(c.own)};
        channels other{.coders = coders_of(c.other)};
        other.device[0] = !c.same_device;
        EXPECT_EQ(own.match_first(other), c.match) << c.other;
        EXPECT_EQ(names_of(own), c.result);
    }
    channels own{.coders = {{.coder = coder::gsm, .xmit = 40}}};
    own.match_first({.coders = {{.coder = coder::gsm, .xmit = 40, .recv = 30}}});
    EXPECT_EQ(own.coders[0].xmit, 30);
    EXPECT_EQ(own.coders[0].recv, 40);
    own.coders[0].rate = 8000;
    EXPECT_FALSE(own.match_first({.coders = coders_of("GSM")}));
}

TEST(channels, changing_a_packet_does_not_affect_its_other_owners) {
    const packet p = channels{.coders = coders_of("G729 H264 G711A DTMF H264")}.encode();
    packet changed = p;
    channels_packet_set_type(changed, channels_type::local);
    EXPECT_EQ(channels_packet_peek(changed).type, channels_type::local);
    EXPECT_EQ(channels_packet_peek(p).type, channels_type::none);
    EXPECT_EQ(channels_packet_peek({}).type, channels_type::none);

    const packet relayed = channels_to_relay(p);
    EXPECT_EQ(channels_packet_peek(relayed).type, channels_type::relay);
    EXPECT_EQ(names_of(channels::decode(relayed)), "G729 G711A DTMF H264");
    EXPECT_EQ(names_of(channels::decode(channels_packet_restrict(p, coder::g729ab))),
              "G729 - - DTMF -");
    EXPECT_FALSE(channels_packet_restrict({}, coder::g711a));
}

TEST(channels, usable_codecs) {
    const uint64_t all = ~uint64_t{0};
    const struct {
        const char* coders;
        uint64_t wanted;
        bool any, by_switch, by_other_switch;
    } cases[] = {
        {"", 0, true, true, true},
        {"DTMF", all, false, false, false},
        {"DTMF G711A", all, true, false, false},
        {"DTMF G711A", video_coders, false, false, false},
        {"SWITCH-PCM", all, true, true, false},
    };
    for (const auto& c : cases) {
        channels offer{.device = this_device(), .coders = coders_of(c.coders)};
        EXPECT_EQ(channels_packet_has_coder(offer.encode(), c.wanted, usable::any), c.any);
        EXPECT_EQ(channels_packet_has_coder(offer.encode(), c.wanted, usable::switch_only),
                  c.by_switch);
        offer.device = {};
        EXPECT_EQ(channels_packet_has_coder(offer.encode(), c.wanted, usable::switch_only),
                  c.by_other_switch);
    }
}

TEST(channels, codecs_of_an_object_become_a_local_descriptor) {
    struct speaker final : channel_ctrl {
        coder_list get_coders() override { return {{coder::g711a, coder::t38udp}, true}; }
    } one, another;
    const channels c = channels::decode(one.make_channels({.dtmf = true, .red = true}));
    EXPECT_EQ(names_of(c), "G711A T38UDP DTMF RED");
    EXPECT_EQ(coder_entry_text(c.coders[0]),
              "0:G711A/8000(8) . xmit(0) recv(0) [::]:0 ([::]:0) flags=0");
    EXPECT_EQ(c.coders[1].pt, no_payload_type);
    EXPECT_EQ(c.type, channels_type::local);
    EXPECT_EQ(c.flags, 1u);
    EXPECT_EQ(c.device, this_device());
    const channels speech = channels::decode(another.make_channels({.skip_special = true}));
    EXPECT_EQ(names_of(speech), "G711A");
    EXPECT_NE(speech.id, c.id);
}

TEST(channels, keys_and_ice_credentials_use_random_numbers_of_the_kernel) {
    kernel_answers answers;
    answers.random = 0x00010203;
    answers.step = 0x04040404;
    srtp_key key;
    srtp_key_ensure(key, 0, 1);
    EXPECT_EQ(key.tag, 1);
    EXPECT_EQ(key.suite, srtp_suite::aes128_32);
    EXPECT_EQ(hex(key.material), "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1f23" +
                                     std::string(32, '0'));
    const srtp_key before = key;
    srtp_key_ensure(key, 2, srtp_suite::aes256_80);
    EXPECT_EQ(key, before);

    answers.random = 0x40c18203;
    answers.step = 0x04040404;
    channels c = full_descriptor();
    c.t38.candidates.clear();
    c.new_ice_credentials();
    EXPECT_EQ(c.audio.usr.view(), "abcd");
    EXPECT_EQ(c.audio.pwd.view(), "efghijklmnopqrstuvwxyz");
    EXPECT_TRUE(c.t38.pwd.empty());
    EXPECT_EQ(answers.random, 0x40c18203 + 7 * 0x04040404u);
}

TEST(srtp_key, names_of_suites_and_modes) {
    EXPECT_EQ(srtp_suite_from_name("AES256_80"), srtp_suite::aes256_80);
    EXPECT_EQ(srtp_suite_from_name(nullptr), srtp_suite::aes128_32);
    EXPECT_STREQ(srtp_suite_name(srtp_suite::aes192_32), "aes192_32");
    EXPECT_STREQ(srtp_suite_name(srtp_suite::none), "");
    EXPECT_EQ(srtp_mode_from_name("no_srtp"), srtp_keying::no_srtp);
    EXPECT_EQ(srtp_mode_from_name("none"), srtp_keying::sdes_dtls);
    EXPECT_STREQ(srtp_mode_name(srtp_keying::dtls_sdes), "dtls_sdes");
    EXPECT_EQ(srtp_suite_default(srtp_keying::none, 0), srtp_suite::aes128_32);
    EXPECT_EQ(srtp_suite_default(srtp_keying::no_srtp, 0), srtp_suite::none);
}

TEST(coder, families_and_payload_types) {
    const struct {
        uint16_t a, b;
        bool related, exclusive;
    } pairs[] = {
        {coder::g711a, coder::g711u, true, false},  {coder::g723_53, coder::g723_63, true, true},
        {coder::g729, coder::g729ab, true, true},   {coder::g726_40, coder::g726_16, true, false},
        {coder::t38tcp, coder::t38udp, true, true}, {coder::dtmf, coder::dtmf, false, false},
        {coder::g711u, coder::g711u, true, true},   {coder::g729, coder::g726_40, false, false},
    };
    for (const auto& p : pairs) {
        EXPECT_EQ(coder_compatible(p.a, p.b, coder_match::related), p.related) << p.a;
        EXPECT_EQ(coder_compatible(p.b, p.a, coder_match::exclusive), p.exclusive) << p.a;
    }
    const struct {
        uint16_t coder;
        uint32_t rate;
        uint16_t fixed, type;
    } types[] = {
        {coder::g711u, 8000, 0, 0},
        {coder::l16, 44100, 11, 11},
        {coder::l16, 8000, no_payload_type, no_payload_type},
        {coder::dtmf, 8000, no_payload_type, 101},
        {coder::t38udp, 8000, no_payload_type, no_payload_type},
        {99, 8000, no_payload_type, no_payload_type},
    };
    for (const auto& t : types) {
        EXPECT_EQ(coder_static_payload_type(t.coder, t.rate), t.fixed) << t.coder;
        EXPECT_EQ(coder_payload_type(t.coder, t.rate), t.type) << t.coder;
    }
    EXPECT_EQ(coder_from_name("g711a"), coder::undefined);
    EXPECT_STREQ(coder_text(coder::count), "-");
}
