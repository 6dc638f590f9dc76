#include "common/protocol/sip/message/sip_message.h"

#include "common/protocol/sip/message/sip_body.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "test/unit/debug_recorder.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

const std::string request_start = "INVITE sip:b@h SIP/2.0\r\n";
const std::string mandatory_lines =
    "Via: V\r\nFrom: F\r\nTo: sip:b@h;user=phone\r\nCall-ID: I\r\nCSeq: 1 INVITE\r\n";
const std::string smallest_request = request_start + mandatory_lines;

class sip_message : public testing::Test {
protected:
    bool decode(std::string_view wire) { return message.decode(packet(wire)); }
    void decode_request(const std::string& lines = "", const std::string& body = "") {
        ASSERT_TRUE(decode(smallest_request + lines + "\r\n" + body));
    }
    void decode_with_body(const std::string& content_type, const std::string& body) {
        decode_request(content_type + lib_string("l: %u\r\n", body.size()), body);
    }
    static std::string encoded(SIPMessage& m) {
        packet wire;
        return m.encode(wire) || !wire.empty() ? wire.str() : "refused";
    }
    std::string values(sip_header row) const {
        std::string all;
        for (const std::string_view value : message.headers(row))
            all.append(value).append("|");
        return all;
    }
    std::string last_line() const { return debug.blocks.empty() ? "" : debug.blocks.back(); }

    debug_recorder debug;
    SIPMessage message;
};

} // namespace

TEST_F(sip_message, values_are_stored_in_their_rows) {
    ASSERT_TRUE(decode("SIP/2.0 180 Ringing Now\r\nv: A\r\nVIA : B, C \r\nV: D\r\nno colon\r\n"
                       "Subject: a\r\n b\r\nSupported:\r\nSoutd: <sip:x;lr>\r\n\r\n"));
    EXPECT_EQ(message.response_code(), 180u);
    EXPECT_STREQ(message.get_header(sip_header::response_comment), "Ringing Now");
    EXPECT_EQ(values(sip_header::via), "A|B, C|");
    EXPECT_EQ(values(sip_header::unknown), "D|<sip:x;lr>|");
    EXPECT_STREQ(message.get_header(sip_header::subject), "a   b");
    EXPECT_STREQ(message.get_header(sip_header::supported), "");
    EXPECT_EQ(message.get_header(sip_header::route), nullptr);
    EXPECT_EQ(message.get_header(sip_header::via, 2), nullptr);
    EXPECT_EQ(message.get_header(sip_header(200)), nullptr);
}

TEST_F(sip_message, is_sent_in_the_order_of_the_table) {
    ASSERT_TRUE(decode(request_start + "CSeq: 1 INVITE\r\nX-Foo: 1\r\nt: sip:b@h;user=phone\r\n"
                                       "from: F\r\nCall-ID: I\r\nVia: V\r\n\r\n"));
    for (int again = 0; again < 2; ++again)
        EXPECT_EQ(encoded(message), smallest_request + "Content-Length: 0\r\n\r\n");
}

TEST_F(sip_message, a_compact_response_with_all_headers_needs_no_extra_memory) {
    decode_request();
    SIPMessage response(100, {.compact = true});
    response.set_status_line(486);
    for (const auto row : {sip_header::via, sip_header::from, sip_header::to, sip_header::cseq})
        response.copy_header(message, row);
    EXPECT_EQ(encoded(response), "refused");
    EXPECT_EQ(last_line(), "SIP: Call-ID missing");

    response.copy_header(message, sip_header::call_id);
    response.add_to_tag(7);
    response.set_to_display_name("A\"l");
    response.set_auth_header(sip_header::proxy_authorization, "Digest x");
    response.set_raw_headers("X-Raw: 1\r\n");
    response.append_body_data("body");
    EXPECT_EQ(encoded(response),
              "SIP/2.0 486 Busy Here\r\nProxy-Authorization: Digest x\r\nv: V\r\nf: F\r\n"
              "t: \"A\\\"l\" <sip:b@h;user=phone>;tag=7\r\ni: I\r\nCSeq: 1 INVITE\r\nl: "
              "4\r\nX-Raw: 1\r\n\r\nbody");
}

TEST_F(sip_message, framer_and_decoder_agree_on_the_length_of_the_body) {
    const std::pair<const char*, uint32_t> cases[] = {
        {"Content-Length: 4\r\n\r\n", 4},
        {"Content-Length: 20\r\n\r\n", 20},
        {"\r\n", 0},
        {"l:4\n\n", 4},
        {"X: 1\rl: 4\n\r\n", 4},
        {"L: 4\r\n\r\n", 0},
        {"Cxxxxxx-Lxxxxh: 4\r\n\r\n", 0},
        {"Content-Length:\r\n\t4\r\n\r\n", 4},
        {"X: 1\r\n Content-Length: 4\r\n\r\n", 0},
        {"l: 3\r\nContent-Length: 4\r\n\r\n", 3},
        {"l: 4294967300\r\n\r\n", 0xffffffff},
    };
    const std::string body = "0123456789";
    for (const auto& [lines, length] : cases) {
        packet wire(smallest_request + lines + body);
        int block = 0, end = 0;
        ASSERT_TRUE(wire.find_empty_line(block, end));
        EXPECT_EQ(sip_content_length(wire.str().substr(0, block)), length) << lines;
        for (const int framed : {0, block}) {
            wire.set_sort_key(framed);
            ASSERT_TRUE(message.decode(wire));
            EXPECT_EQ(message.get_body().str(), body.substr(0, length)) << lines;
        }
    }
}

TEST_F(sip_message, without_a_length_a_body_ends_with_its_datagram) {
    const std::string head = smallest_request + "Content-Type: text/plain\r\n";
    packet wire(head + "\r\nHello");
    ASSERT_TRUE(message.decode(wire));
    EXPECT_EQ(message.get_body().str(), "Hello");
    // A stream stores the length of the header here.
    wire.set_sort_key(static_cast<int>(head.size()));
    ASSERT_TRUE(message.decode(wire));
    EXPECT_TRUE(message.get_body().empty());
}

TEST_F(sip_message, survives_truncation_at_every_byte) {
    const std::string head = smallest_request + "Subject: a\r\n b\r\nl: 4\r\n\r\n",
                      wire = head + "body";
    for (size_t length = 0; length <= wire.size(); ++length) {
        SIPMessage cut(length);
        ASSERT_EQ(cut.decode(packet(wire.substr(0, length))), length >= head.size());
        EXPECT_EQ(cut.get_body().length(), std::max<int>(0, length - head.size()));

        const std::string closed = head.substr(0, length) + "\r\n\r\n";
        SIPMessage ended(closed.size());
        EXPECT_EQ(ended.decode(packet(closed)), length > strlen("INVITE "));
        EXPECT_EQ(ended.validate(), length >= head.find("CSeq:") + 5);
    }
}

TEST_F(sip_message, hostile_messages) {
    std::string vias, colons;
    for (int i = 0; i < 25; ++i)
        vias += "Via: " + std::string(200, 'v') + "\r\n";
    for (int i = 0; i < 4000; ++i)
        colons += ":\n";
    const struct {
        std::string block;
        bool decodes;
        const char* line; // last trace line after an attempt to forward the message
    } cases[] = {
        {"\r\n", false, "ERROR: SIP message too large: 4 bytes"},
        {smallest_request + std::string(8192, 'x') + "\r\n", false,
         "ERROR: SIP message too large: 8289 bytes"},
        {"INVITE\r\n" + mandatory_lines, false, ""},
        {"\r\n" + smallest_request, false, ""},
        {"\"INVITE sip:b@h SIP/2.0\r\n" + mandatory_lines, false, ""},
        {request_start + '\0' + mandatory_lines, true, "SIP: Via missing"},
        {request_start + "Via: V\r\n From: F\r\n", true, "SIP: From missing"},
        {smallest_request + vias, true, "Buffer overflow!"},
        {smallest_request + colons, true, ""},
    };
    for (const auto& c : cases) {
        debug.blocks.clear();
        ASSERT_EQ(decode(c.block + "\r\n"), c.decodes) << c.block;
        if (c.decodes) {
            EXPECT_EQ(encoded(message) == "refused", *c.line != 0);
        }
        EXPECT_EQ(last_line(), c.line);
    }
    EXPECT_EQ(message.count_header(sip_header::unknown), 21u);

    ASSERT_TRUE(decode("SIP/2.0 200 OK\r\nRequest-Method: BYE\r\n\r\n"));
    EXPECT_FALSE(message.has_header(sip_header::request_method));
}

TEST_F(sip_message, no_text_can_start_a_new_line) {
    decode_request();
    const std::string evil = SIP_URI("sip:a%0D%0AX-Evil:1@h").user + ":1";
    message.replace_header(sip_header::to, evil);
    message.set_to_display_name(evil);
    message.add_header(sip_header::subject, evil);
    message.set_auth_header(sip_header::authorization, evil);
    message.set_raw_headers(sip_raw_header_line("X", evil) + sip_raw_header_line(" V", "1") +
                            sip_raw_header_line("Route:", "2") + "\r\nl: 3\r\n Y: 4");
    EXPECT_EQ(
        encoded(message),
        request_start +
            "Authorization: a  X-Evil:1\r\nVia: V\r\nFrom: F\r\nTo: \"a  X-Evil:1\" a  X-Evil:1\r\n"
            "Call-ID: I\r\nCSeq: 1 INVITE\r\nContent-Length: 0\r\nSubject: a  X-Evil:1\r\nX: a  "
            "X-Evil:1\r\nY: 4\r\n\r\n");
}

TEST_F(sip_message, the_buffer_has_the_configured_size) {
    const unsigned before = SIPMessage::allocations().alloc_size;
    {
        SIPMessage small(9);
        EXPECT_EQ(SIPMessage::allocations().alloc_size, before + 10);
        EXPECT_TRUE(small.decode(packet("A b 56789\r\n\r\n")));
        EXPECT_FALSE(small.decode(packet("A b 567890\r\n\r\n")));
    }
    EXPECT_EQ(SIPMessage::allocations().alloc_size, before);

    SIPMessage small(9);
    EXPECT_FALSE(small.add_header(sip_header::via, text()));
    EXPECT_TRUE(small.add_header(sip_header::via, "1234"));
    EXPECT_FALSE(small.replace_header(sip_header::via, "12345"));
    EXPECT_EQ(last_line(), "ERROR: SIP message buffer (10) exceeded! (5,6,0)");
    EXPECT_EQ(small.header(sip_header::via), "1234");
    EXPECT_TRUE(small.add_header(sip_header::via, "1234"));
}

TEST_F(sip_message, a_full_buffer_leaves_no_body_without_its_length) {
    SIPMessage full(smallest_request.size() - 2);
    ASSERT_TRUE(full.decode(packet(smallest_request + "\r\n")));
    full.set_body_text("v=0");
    EXPECT_EQ(encoded(full), smallest_request + "Content-Length: 3\r\n\r\nv=0");
}

TEST_F(sip_message, replacing) {
    decode_request("Via: W\r\n");
    message.replace_header(sip_header::via, "X");
    EXPECT_EQ(values(sip_header::via), "X|W|");
    message.replace_header(sip_header::via, "longer");
    EXPECT_EQ(values(sip_header::via), "longer|");

    message.add_to_tag(7);
    message.replace_header(sip_header::to, std::string(40, 'x'));
    EXPECT_EQ(values(sip_header::to), "<sip:b@h;user=phone>;tag=7|");
    message.replace_header(sip_header::to, "<sip:c@h>");
    EXPECT_EQ(values(sip_header::to), "<sip:c@h>|");
}

TEST_F(sip_message, traces_show_950_characters) {
    std::string block = smallest_request + "Subject: ";
    block.resize(951, 's');
    SIPMessage traced(0, {.trace = true});
    EXPECT_TRUE(last_line().starts_with("SIP allocations="));
    ASSERT_TRUE(traced.decode(packet(block + "\r\n\r\n")));
    EXPECT_EQ(last_line(), "SIP-Recv(950/952):\r\n" + block.substr(0, 950) + "...\r\n...");
    EXPECT_TRUE(traced.header(sip_header::subject).ends_with("ss"));

    traced.replace_header(sip_header::subject, "");
    const std::string sent = encoded(traced);
    EXPECT_EQ(last_line(), lib_string("SIP-Send(%u/%u):\r\n%s", sent.size(), sent.size(), sent));
}

TEST_F(sip_message, adding_a_body_adds_its_headers) {
    SIP_Body body(sip_content_type::pidf, {.charset = "UTF-8", .cmd = "x"});
    EXPECT_FALSE(message.set_body(body));
    EXPECT_FALSE(message.set_body_text(""));
    EXPECT_EQ(body.printf("<a n='%u'/>", 1), 10u);
    EXPECT_TRUE(message.set_body(body));
    EXPECT_EQ(values(sip_header::content_type), R"(application/pidf+xml;charset="UTF-8";cmd="x"|)");
    EXPECT_EQ(values(sip_header::content_length), "10|");
    EXPECT_STREQ(message.get_body_part(sip_content_type::pidf), "<a n='1'/>");

    const std::pair<const char*, size_t> counts[] = {
        {"a\r\n\r\nb", 3}, {"a\n\nb", 2}, {"a", 1}, {"a\n", 1}, {"", 0}};
    for (const auto& [text, lines] : counts)
        EXPECT_EQ(SIP_Body(str::view(text)).count_lines(), lines) << text;
}

TEST_F(sip_message, finding_the_sdp) {
    const std::string mixed = "c: multipart/mixed; Boundary=\"b\"\r\n";
    const std::string sdp = "--b\r\ncontent-type: application/sdp\r\n\r\nv=0\r\n";
    const std::string other =
        "--b\r\nContent-Type: application/isup\r\n\r\n" + std::string(2, '\0');
    const struct {
        std::string content_type, body;
        const char* found;
    } cases[] = {
        {"c: application/sdp;x=1\r\n", "v=0", "v=0"},
        {"", "v=0", "v=0"},
        {"c: text/plain\r\n", "v=0", nullptr},
        {"c: what/ever\r\n", "v=0", nullptr},
        {mixed, other + other + "--b\r\nX: 1\r\n\r\n" + sdp + "--b--", "v=0\r\n"},
        {mixed, other + other + other + sdp + "--b--", nullptr},
        {mixed, sdp, nullptr},
        {mixed, "--b\r\nContent-Type: application/sdp\r\n--b--", nullptr},
        {mixed, "--b\r\nContent-Type: application/sdp;charset=UTF-8\r\n\r\nv=0--b--", nullptr},
        {mixed, std::string(16383, ' ') + sdp + "--b--", nullptr},
        {"c: multipart/mixed\r\n", sdp + "--b--", nullptr},
        {"c: multipart/related;boundary=b\r\n", sdp + "--b--", nullptr},
        {"c: multipart/alternative;boundary=b\r\n",
         "--b\r\nContent-Type: application/sdp\r\nContent-Disposition: session; "
         "ms-proxy-2007fallback\r\n\r\nold" +
             sdp + "--b--",
         "v=0\r\n"},
    };
    for (const auto& c : cases) {
        decode_with_body(c.content_type, c.body);
        EXPECT_STREQ(message.get_body_part(sip_content_type::sdp), c.found) << c.body;
    }
}

TEST_F(sip_message, parts_stay_with_their_message) {
    decode_with_body(
        "c: multipart/mixed;boundary=b\r\n",
        "--b\r\nContent-Type: application/sdp\r\n\r\nv=0\r\n"
        "--b\r\nContent-ID: <1@h>\r\nContent-Type: application/pidf+xml\r\n\r\n<a/>\r\n--b--");
    const char* sdp = message.get_body_part(sip_content_type::sdp);
    SIPMessage another;
    another.set_body_text("other");
    EXPECT_STREQ(another.get_body_part(sip_content_type::sdp), "other");
    const sip_body_part* location = message.find_body_part(sip_content_type::pidf);
    ASSERT_TRUE(location);
    EXPECT_EQ(location->text, "<a/>\r\n");
    EXPECT_EQ(location->content_id, "<1@h>");
    EXPECT_STREQ(sdp, "v=0\r\n");
}
