#include "common/protocol/sip/transport/sip_stream.h"
#include "test/unit/debug_recorder.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

using texts = std::vector<std::string>;

class sip_framing : public testing::Test {
protected:
    // Returns each message as "HEADER LENGTH:TEXT", and each refused one as "refused HEADER
    // LENGTH".
    texts feed(std::string_view bytes, size_t piece_size) {
        texts found;
        for (size_t at = 0; at < bytes.size(); at += piece_size) {
            stream.put(packet(bytes.substr(at, piece_size)));
            while (const auto piece = stream.next())
                found.push_back(piece->message ? lib_string("%u:", piece->message.sort_key()) +
                                                     piece->message.str()
                                               : lib_string("refused %u", piece->too_large.size()));
            EXPECT_LE(stream.buffered(), sip_stream::max_buffer + piece_size);
        }
        return found;
    }

    static std::string header_of(size_t length, std::string start = "A b\r\n") {
        start += "X: ";
        start.resize(length, 'x');
        return start + "\r\n\r\n";
    }

    debug_recorder debug;
    sip_stream stream;
    const std::string good = "BYE x\r\n\r\n";
};

} // namespace

TEST_F(sip_framing, finds_the_same_messages_wherever_the_stream_is_split) {
    const struct {
        std::string before, header, rest;
    } messages[] = {
        {"\r\n\r\n", "A b\r\nContent-Length: 4", "\r\n\r\nbody"},
        {"", "A b\r\nl:9", "\r\n\r\nC d\r\n\r\n\r\n"}, // the body must not be read as a message
        {"\r\n", "A b\nContent-Length  :  2", "\n\nxy"},
        {"\n\r\n\r\n\r\n", "A b\r\nContent-Length:\r\n 3", "\r\n\r\nxyz"},
        {"", "A b\r\nContent-Length: 1\r\nContent-Length: 5", "\r\n\nx"},
        {"", "A b\r\nX: 1\r\n Content-Length: 5\r\nContent-Lengxh: 5", "\n\r\r\n"},
        {"", "A", "\r\n\r\n"},
    };
    std::string bytes;
    texts expected;
    for (const auto& [before, header, rest] : messages) {
        bytes += before + header + rest;
        expected.push_back(lib_string("%u:", header.size()) + header + rest);
    }
    for (size_t cut = 1; cut <= bytes.size(); ++cut) {
        EXPECT_EQ(feed(bytes, cut), expected) << "pieces of " << cut;
        texts found = feed(bytes.substr(0, cut), cut);
        std::ranges::copy(feed(bytes.substr(cut), bytes.size()), std::back_inserter(found));
        EXPECT_EQ(found, expected) << "cut at " << cut;
        EXPECT_EQ(stream.buffered(), 0u);
    }
    EXPECT_EQ(debug.blocks, texts());
}

TEST_F(sip_framing, refuses_a_header_that_is_too_large_and_continues_after_its_body) {
    const std::string largest = header_of(8190);
    const std::string too_large = header_of(8191, "A b\r\nl: 9\r\n") + "BYE y\r\n\r\n";
    for (const size_t piece_size : {1, 2000, 8196, 30000}) {
        debug.blocks = {};
        EXPECT_EQ(feed(largest + too_large + good, piece_size),
                  (texts{"8190:" + largest, "refused 8191", "5:" + good}));
        EXPECT_EQ(debug.blocks, texts{"Error: SIP message header too large: 8191 bytes"});
    }
}

TEST_F(sip_framing, drops_a_header_that_never_ends) {
    const std::string endless(sip_stream::max_buffer + 1, '\r');
    EXPECT_EQ(feed("x" + endless + good, 1), (texts{"refused 204801", "5:" + good}));
}

TEST_F(sip_framing, skips_a_body_that_is_too_large_and_continues_after_it) {
    const std::string header = header_of(100, "A b\r\nl: 209000\r\n");
    EXPECT_EQ(feed(header + std::string(209000, 'b') + good, 2000), texts{"5:" + good});
    EXPECT_EQ(debug.blocks,
              (texts{"SIP: Discarding: 2000 (206000,209104)",
                     "SIP: Discarding: 3104 (206000,209104)", "SIP: Discarded: 209104 bytes",
                     "SIP: Discarded: " + header.substr(0, 100) + "..."}));
}

TEST_F(sip_framing, waits_for_a_body_whose_length_would_overflow) {
    for (const char* length : {"4294967196", "4294967296", "99999999999999999999999"}) {
        stream = {};
        const std::string header = header_of(96, lib_string("A b\r\nl: %s\r\n", length));
        EXPECT_EQ(feed(header + good + std::string(500000, 'b') + good, 2000), texts()) << length;
    }
}

TEST(sip_too_large, answers_an_invite_with_the_headers_that_identify_it) {
    const auto answer = [](std::string_view lines) {
        return sip_too_large_answer("INVITE sip:b@h SIP/2.0\r\n" + std::string(lines)).str();
    };
    const std::string status = "SIP/2.0 513 Message Too Large\r\n";
    const std::string end = "Content-Length: 0\r\n\r\n";
    EXPECT_EQ(answer("VIA: a,\r\n b\r\nv: c\r\nTopic: x\r\n To: y\r\nto : <sip:b@h>\nFrom: f\r\n"
                     "CSeq: 1 INVITE\r\nCall-ID: 7"),
              status + "VIA: a,\r\n b\r\nto : <sip:b@h>;tag=1928301774\r\nFrom: f\r\n" +
                  "CSeq: 1 INVITE\r\nCall-ID: 7\r\n" + end);
    EXPECT_EQ(answer("To: <sip:b@h>;tag=1"), status + "To: <sip:b@h>;tag=1\r\n" + end);
    EXPECT_FALSE(sip_too_large_answer("OPTIONS sip:b@h SIP/2.0\r\nTo: <sip:b@h>"));
}
