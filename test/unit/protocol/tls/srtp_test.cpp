#include "common/protocol/tls/srtp_session.h"
#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

srtp_key key_of(uint16_t suite) {
    srtp_key key{.suite = suite};
    const std::string material =
        bytes("e1f97a0d3e018be0d64fa32c06de4139 0ec675ad498afeebb6960b3aabe6"
              "00112233445566778899aabbccddeeff");
    std::copy(material.begin(), material.end(), key.material.begin());
    return key;
}

std::unique_ptr<srtp_session> session(uint16_t suite = srtp_suite::aes128_80) {
    return srtp_session_create(key_of(suite), key_of(suite));
}

packet rtp(uint16_t sequence_number, const char* payload = "some voice") {
    std::string all = bytes("8000 0000 decafbad cafebabe");
    all[2] = static_cast<char>(sequence_number >> 8);
    all[3] = static_cast<char>(sequence_number);
    return packet(all + payload);
}

// A sender and a receiver. Packets may get lost between them.
struct stream {
    std::unique_ptr<srtp_session> sender = session();
    std::unique_ptr<srtp_session> receiver = session();

    packet send(uint16_t sequence_number) {
        packet p = rtp(sequence_number);
        EXPECT_TRUE(sender->protect_rtp(p));
        return p;
    }
    bool receive(packet p, uint16_t sequence_number) {
        return receiver->unprotect_rtp(p) && p.equal(rtp(sequence_number));
    }
    bool pass(uint16_t sequence_number) { return receive(send(sequence_number), sequence_number); }
};

} // namespace

TEST(srtp, packets_match_the_standard) {
    packet voice(bytes("800f1234decafbadcafebabe") + std::string(16, '\xab'));
    packet report(bytes("81c8000bcafebabe") + std::string(16, '\xab'));
    const packet plain_voice = voice, plain_report = report;
    const auto sender = session(), receiver = session();
    sender->protect_rtp(voice);
    EXPECT_EQ(hex(voice), "800f1234decafbadcafebabe4e55dc4ce79978d88ca4d215949d2402"
                          "b78d6acc99ea179b8dbb");
    sender->protect_rtcp(report);
    EXPECT_EQ(hex(report), "81c8000bcafebabeb19c219a086b6c7ae61d8e0bfeb4be3f80000000"
                           "5631d6cfc906cdb30f41");
    EXPECT_TRUE(receiver->unprotect_rtp(voice));
    EXPECT_TRUE(receiver->unprotect_rtcp(report));
    EXPECT_EQ(hex(voice), hex(plain_voice));
    EXPECT_EQ(hex(report), hex(plain_report));

    packet second = plain_report;
    sender->protect_rtcp(second);
    EXPECT_EQ(hex(second).substr(48, 8), "80000001"); // encryption flag and packet index
}

TEST(srtp, every_suite_has_its_tag_and_rejects_changed_or_truncated_packets) {
    const std::map<uint16_t, int> tags{
        {srtp_suite::aes128_32, 4}, {srtp_suite::aes192_80, 10}, {srtp_suite::aes256_32, 4}};
    for (const auto& [suite, tag] : tags) {
        packet voice = rtp(1), report(bytes("81c8000b cafebabe 01020304"));
        const auto sender = session(suite);
        sender->protect_rtp(voice);
        sender->protect_rtcp(report);
        EXPECT_EQ(voice.length(), rtp(1).length() + tag);
        EXPECT_EQ(report.length(), 12 + 4 + tag);
        for (int i = 0; i <= voice.length(); ++i) {
            std::string changed = voice.str();
            changed[i % changed.size()] ^= 1;
            packet forged(changed), cut = voice.copy_head(i);
            EXPECT_FALSE(session(suite)->unprotect_rtp(forged)) << i;
            EXPECT_TRUE(forged.empty());
            EXPECT_EQ(session(suite)->unprotect_rtp(cut), i == voice.length()) << i;
        }
        for (int i = 0; i <= report.length(); ++i) {
            packet cut = report.copy_head(i);
            EXPECT_EQ(session(suite)->unprotect_rtcp(cut), i == report.length()) << i;
        }
    }
}

TEST(srtp, sources_and_extensions_stay_readable) {
    const std::string sources = bytes("82000001 decafbad cafebabe 11111111 22222222");
    const std::string extension = bytes("90000001 decafbad cafebabe bede0001 33333333");
    for (const std::string& header : {sources, extension}) {
        packet p(header + "voice");
        EXPECT_TRUE(session()->protect_rtp(p));
        EXPECT_EQ(p.str().substr(0, header.size()), header);
        EXPECT_NE(p.str().substr(header.size(), 5), "voice");
        EXPECT_TRUE(session()->unprotect_rtp(p));
        EXPECT_EQ(p.str(), header + "voice");
        packet cut(header.substr(0, header.size() - 1));
        EXPECT_FALSE(session()->protect_rtp(cut));
    }
}

TEST(srtp, sequence_numbers_may_wrap_despite_losses) {
    stream s;
    const packet replayed = s.send(0xff00);
    EXPECT_TRUE(s.receive(replayed, 0xff00));
    EXPECT_TRUE(s.pass(0xfffe));
    const packet late = s.send(0xffff);
    for (uint32_t lost = 0x10000; lost < 0x10000 + 300; ++lost)
        s.send(static_cast<uint16_t>(lost));
    EXPECT_TRUE(s.pass(300));
    EXPECT_TRUE(s.receive(late, 0xffff)); // the late packet has its own rollover counter
    EXPECT_TRUE(s.receive(replayed, 0xff00));
    for (uint32_t next = 301; next < 3 * 0x10000; next += 0x3000)
        EXPECT_TRUE(s.pass(static_cast<uint16_t>(next))) << next;
}

TEST(srtp, another_source_starts_its_own_packet_count) {
    stream s;
    for (uint32_t n = 0xff00; n < 0x10100; n += 0x80)
        EXPECT_TRUE(s.pass(static_cast<uint16_t>(n)));
    const std::string other = bytes("80000100 decafbad 00000007") + "voice";
    packet voice(other);
    session()->protect_rtp(voice);
    EXPECT_TRUE(s.receiver->unprotect_rtp(voice));
    EXPECT_EQ(voice.str(), other);
}

TEST(srtp, after_a_renegotiation_a_source_may_continue_or_restart_its_count) {
    for (const bool begins_anew : {false, true}) {
        stream s;
        for (uint32_t n = 0xff00; n < 0x10100; n += 0x80)
            EXPECT_TRUE(s.pass(static_cast<uint16_t>(n)));
        if (begins_anew)
            s.sender = session();
        EXPECT_EQ(s.pass(0x100), !begins_anew);
        for (const uint16_t next : {0x180, 0x200}) {
            s.receiver->expect_new_sequence();
            s.receiver->expect_new_sequence(); // the source was silent after the first call
            EXPECT_TRUE(s.pass(next)) << begins_anew;
        }
    }
}

TEST(srtp, without_a_suite_packets_pass_unchanged) {
    packet p = packet("x");
    const auto plain = session(srtp_suite::none);
    EXPECT_TRUE(plain->protect_rtp(p) && plain->unprotect_rtp(p) && plain->protect_rtcp(p) &&
                plain->unprotect_rtcp(p));
    EXPECT_EQ(p.str(), "x");
}
