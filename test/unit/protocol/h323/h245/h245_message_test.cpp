// Check the bytes of new rows with tools/show_h323.sh.
#include "common/protocol/h323/h245/h245_message.h"
#include "common/protocol/h323/h245/ice_description.h"
#include "common/protocol/h323/h245/media_key.h"
#include "test/unit/debug_recorder.h"
#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

using kind = h245_capability::kind;
const transport_address rtp{ip_addr::v4(192, 0, 2, 2), 4000}, rtcp{rtp.ip, 4001};
const transport_address rtp6{str::to_ip("2001:db8::2").address, 4000};
constexpr guid device{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1};

h245_open_channel element_of_type(h245_data_type data) {
    return {.data = std::move(data)};
}

TEST(h245_message, has_these_bytes_and_no_shorter_ones) {
    const struct {
        h245_message message;
        const char* bytes;
    } rows[] = {
        {h245_determination{60, 0x345678}, "01 00 3c 80 34 56 78"},
        {h245_determination_ack{true}, "2080"},
        {h245_determination_ack{false}, "20a0"},
        {h245_determination_reject{}, "2100"},
        {h245_capability_set{1}, "02 00 01 06 00 08 81 75 00 0a"},
        {h245_capability_set{2,
                             {{0, kind::media, {coder::g711u, 30}},
                              {1, kind::security, {.h235_suite = 0x22}, 0},
                              {2, kind::media, {coder::g723_53, 60}},
                              {3, kind::media, {coder::g729ab, 20}},
                              {4, kind::media, {coder::g726_32}},
                              {5, kind::media, {coder::t38udp}},
                              {6, kind::strings},
                              {7, kind::dtmf}},
                             {{1, 2, 3, 4, 5}, {6, 7}}},
         "0230020600088175 000a0780000030c0 1d800001811c4008 170800070008816b 00045a0c01600700 "
         "08816b00045b3840 0000800002320001 c000033408010180 00043020fe00270f 010a8000054a0808 "
         "8600805801000140 0090800006830130 8000078301400080 0101040001000200 0300040005010006 "
         "0007"},
        {h245_capability_ack{7}, "218007"},
        {h245_capability_request{}, "4480"},
        {h245_open_channel{.data = h245_media{coder::g711a, 20},
                           .rtp = {{.media_guaranteed = false,
                                    .control = rtcp,
                                    .control_guaranteed = false,
                                    .silence = false}}},
         "03 00 00 00 0c 20 13 80 0b 0f 00 01 00 c0 00 02 02 0f a1 00"},
        {h245_open_channel{.number = 4,
                           .reverse = true,
                           .data = h245_media{coder::g729a, 30},
                           .rtp = {{.media = rtp6, .payload_type = 127}},
                           .h235_key = octets("key")},
         "03c000040604004d 6002801710400108 20010db800000000 0000000000000002 0fa0f80480070000 "
         "00026b6579"},
        {h245_open_ack{0, 3, rtp, rtcp}, "22c000000480135c 0400c00002020fa0 00c00002020fa101 0100"},
        {h245_open_reject{0, h245_open_reject::data_type_not_supported}, "2300000020"},
        {h245_open_reject{0, h245_open_reject::master_slave_conflict}, "230000008400"},
        {h245_close_channel{0}, "04 80 00 00 80 80 01 00"},
        {h245_close_ack{1}, "23800001"},
        {h245_close_request{2}, "05000002"},
        {h245_close_request_ack{2}, "24000002"},
        {h245_mode_request{1, coder::g711u}, "08000100000860"},
        {h245_mode_request{1, coder::g723_53}, "08000100000970"},
        {h245_mode_request{1, coder::g729a}, "08000100000940"},
        {h245_mode_request{1, coder::t38udp}, "08000100000d0408 8600805801000140 0060"},
        {h245_mode_ack{1}, "27000100"},
        {h245_delay_request{0}, "090000"},
        {h245_delay_response{9}, "280009"},
        {h245_end_command{}, "4a40"},
        {h245_user_input{"12#"}, "6d4003313223"},
        {h245_user_input{"5", true}, "6d810206a0"},
        {h245_not_supported{octets(bytes("023001"))}, "7080055003023001"},
    };
    debug_recorder quiet;
    for (const auto& row : rows) {
        const std::string whole = bytes(row.bytes);
        EXPECT_EQ(hex(h245_encode(row.message)), hex(whole));
        const auto read = h245_decode(packet(whole));
        ASSERT_TRUE(read && read->index() == row.message.index()) << row.bytes;
        EXPECT_EQ(hex(h245_encode(*read)), hex(whole));
        for (size_t length = 0; length < whole.size(); ++length)
            EXPECT_FALSE(h245_decode(packet(whole.substr(0, length)))) << row.bytes << length;
    }
}

TEST(h245_message, encodes_each_codec_in_its_own_form) {
    const struct {
        h245_media sent;
        const char* bytes;
        std::optional<h245_media> read = sent;
    } rows[] = {
        {{coder::g711u, 30}, "0000000c601d8100"},
        {{coder::g711a, 0}, "0000000c20138100", {{coder::g711a, 20}}},
        {{coder::g711a, 300}, "0000000c20ff8100", {{coder::g711a, 256}}},
        {{coder::g722, 20}, "0000000ca0018100"},
        {{coder::g723_63, 20, true}, "0000000d0000c080 00", {{coder::g723_53, 30, true}}},
        {{coder::g729, 5}, "0000000d40008100", {{coder::g729, 10}}},
        {{coder::g729b, 60}, "0000000e00010581 00"},
        {{.coder = coder::g711a, .packet_time = 20, .h235_suite = 0x21},
         "00000020401c4008 170800070008816b 00045a0c01600700 08816b00045c3840 41138100"},
        {{.coder = coder::dtmf, .payload_type = 101}, "0000000c10fe0027 0f0215658100"},
        {{.coder = coder::switch_pcm, .switch_id = 7, .switch_device = device},
         "0000000c10fe0027 0f181c0000000000 0007000000000000 0000000002000000 00018100"},
        {{coder::t38udp}, "0000001104108600 805c0100014007c0 0200c80148400090 8100"},
        {{coder::t38tcp}, "0000001104088500 8058010001400090 8100", {}},
        {{coder::h264}, "0000000a000a0000 0700088171000001 8100"},
        {{.coder = coder::jrfb, .payload_type = 98}, "0000001008fe0027 0f022a624003e881 00"},
    };
    for (const auto& row : rows) {
        const packet encoded = fast_start_encode(element_of_type(row.sent));
        EXPECT_EQ(hex(encoded), hex(bytes(row.bytes)));
        const h245_open_channel read = fast_start_decode(encoded).value();
        EXPECT_EQ(read.media() ? std::optional(*read.media()) : std::nullopt, row.read)
            << row.bytes;
    }
}

TEST(h245_message, omits_codecs_without_an_h245_form) {
    EXPECT_FALSE(fast_start_encode(element_of_type(h245_media{coder::ilbc, 20})));
    EXPECT_FALSE(fast_start_encode(element_of_type(h245_media{})));
    EXPECT_FALSE(
        fast_start_encode(element_of_type(h245_media{.coder = coder::g722, .h235_suite = 0x21})));
    EXPECT_FALSE(h245_encode(h245_mode_request{1, coder::g726_32}));
    EXPECT_TRUE(
        fast_start_encode(element_of_type(h245_wrapped_item{7, octets(std::string(2044, 'v'))})));
    EXPECT_FALSE(
        fast_start_encode(element_of_type(h245_wrapped_item{7, octets(std::string(2045, 'v'))})));
}

TEST(h245_message, truncated_or_unknown_vendor_data_give_no_codec) {
    const std::string head = "00 0000 0c 10 fe00270f";
    for (const char* data : {"01 2c", "02 ff 00", "04 1c 000000", "04 00 00 21 00"}) {
        const auto read = fast_start_decode(packet(bytes(head + data + "81 00")));
        EXPECT_EQ(read.value().data.index(), 0) << data;
    }
    EXPECT_TRUE(fast_start_decode(packet(bytes(head + "01 0a 81 00"))).value().media());
}

TEST(h245_message, reads_a_foreign_set_with_the_standard_encryption_capability) {
    const auto read = h245_decode(packet(
        bytes("02 30 01 06 00 08 81 75 00 0A 01 80 00 00 20 C0 13 80 00 01 81 0F 20 00 40 09 60 86 "
              "48 01 65 03 04 01 02 00 00 00 80 01 00 01 00 00 00 01")));
    const auto& set = std::get<h245_capability_set>(read.value());
    ASSERT_EQ(set.table.size(), 2);
    EXPECT_EQ(set.table[0].media, (h245_media{coder::g711u, 20}));
    EXPECT_EQ(set.table[1].what, kind::security);
    EXPECT_EQ(set.alternatives, (std::vector<std::vector<uint16_t>>{{0, 1}}));
}

TEST(h245_message, a_set_of_256_entries_fits) {
    h245_capability_set set{.alternatives = {{}}};
    for (uint16_t number = 0; number < 256; ++number) {
        set.table.push_back({number, kind::security, {.h235_suite = 0x21}, number});
        set.alternatives[0].push_back(number);
    }
    const auto read = std::get<h245_capability_set>(h245_decode(h245_encode(set)).value());
    EXPECT_EQ(read.table.back().secured, 255);
    EXPECT_EQ(read.alternatives, set.alternatives);
}

TEST(h245_media_key, is_sent_encrypted_and_must_have_the_length_of_its_suite) {
    srtp_key key{.tag = 1, .suite = srtp_suite::aes128_80};
    std::fill_n(key.material.begin(), 30, 0x5a);
    const des_block protection{1, 2, 3, 4, 5, 6, 7, 8}, other{9, 9, 9};

    const octets sent = key_encode(key, protection);
    EXPECT_EQ(hex(sent), hex(bytes("802fa0072b060104 01ce0f002023225b ff2099953d2cf3e4 "
                                   "706e76ec5e631299 76df674b26c9fca8 95a274f7ba134fe4 70")));
    EXPECT_EQ(key_decode(sent, key.suite, protection), key);
    EXPECT_EQ(key_decode(sent, key.suite, other), srtp_key{});
    EXPECT_EQ(key_decode(sent, srtp_suite::aes256_80, protection), srtp_key{});

    h245_sdes_key element = sdes_key_encode(key, "secret");
    EXPECT_EQ(hex(element.material), hex(rc4(std::span(key.material).first(30), "secret")));
    EXPECT_EQ(sdes_key_decode(element, "secret"), key);
    EXPECT_EQ(sdes_key_encode(key, {}).material[0], 0x5a);
    element.suite = srtp_suite::aes192_32;
    EXPECT_EQ(sdes_key_decode(element, "secret"), srtp_key{});
}

TEST(h245_ice, has_these_bytes) {
    candidate_section section{.lite = true, .fingerprint = {0xab, 0xcd}, .usr = "u", .pwd = "pw"};
    section.candidates = {{.addr = rtp.ip, .rtp_port = 4000, .rtcp_port = 4001, .rtp_priority = 1},
                          {rtp6.ip, rtp.ip, 1, 2, 3, 4, 0x7e0000ff, 256, candidate_type::srflx}};
    const std::string whole =
        bytes("f8 08 75 02 7077 04 abcd 20"
              "00 00000000000000000000ffffc0000202 0fa0 0fa1 0001 0000"
              "70 01 20010db8000000000000000000000002 0001 0002 c07e0000ff 400100"
              "00000000000000000000ffffc0000202 0003 0004"
              "01 0180");
    EXPECT_EQ(hex(ice_encode(section)), hex(whole));
    EXPECT_EQ(hex(ice_encode(ice_decode(whole).value())), hex(whole));
    for (size_t length = 0; length < whole.size(); ++length)
        EXPECT_FALSE(ice_decode(whole.substr(0, length))) << length;
    EXPECT_TRUE(ice_encode({.usr = "u"}).empty());
}

} // namespace
