#include "common/protocol/ldap/net/ldap_message.h"

#include "test/unit/hex.h"

#include <gtest/gtest.h>

namespace tarv_os {

using outcome = ldap_message::outcome;

static std::string wire_form(const ldap_message& message) {
    packet bytes;
    message.write(bytes);
    return bytes.str();
}

static std::vector<ldap_message> sample_messages() {
    const ldap_query query{
        {.base = "cn=PBX0",
         .scope = 2,
         .attributes = {"cn", "e164"},
         .paged = {{200, std::string("a\0b", 3)}},
         .sort = {{"usn"}},
         .size_limit = 25,
         .notify_search = true},
        *ldap_filter::parse("(&(cn=a*b*c)(|(dn=*x)(!(hide=*))(usn>=5)(h323~=a))(e164=1))")};
    return {{1, ldap_bind_request{3, "cn=a", "pw"}},
            {128, query},
            {3, ldap_entry{"cn=a", {{"cn", "a"}, {"pbx", std::string(300, 'x')}, {"pbx", "y"}}}},
            {4, ldap_response{ldap_operation::search, 4, {{0, "next"}}}},
            {5, ldap_other_request{ldap_operation::modify}},
            {6, ldap_abandon_request{128}},
            {70000, ldap_unbind_request{}}};
}

TEST(ldap_messages, a_bind_in_bytes) {
    EXPECT_EQ(hex(wire_form(sample_messages()[0])), "3012020101600d0201030404636e3d6180027077");
}

TEST(ldap_messages, are_read_from_a_stream_split_at_every_byte) {
    std::string all;
    for (const ldap_message& message : sample_messages())
        all += wire_form(message);

    for (size_t cut = 0; cut <= all.size(); ++cut) {
        packet stream;
        std::string again;
        ldap_message message;
        for (const std::string& piece : {all.substr(0, cut), all.substr(cut)}) {
            stream.put_tail(piece);
            outcome read;
            while ((read = message.read(stream)) == outcome::complete)
                again += wire_form(message);
            ASSERT_EQ(read, outcome::incomplete) << cut;
        }
        ASSERT_EQ(again, all) << cut;
    }
}

TEST(ldap_messages, malformed_messages_are_refused) {
    for (const char* digits : {
             "3105020101420000",                 // the message isn't a sequence
             "30800201014200",                   // a sequence of indefinite length
             "308400100001",                     // a sequence of more than a megabyte
             "30050201ff4200",                   // a negative message id
             "3003020101",                       // no operation
             "30050201017e00",                   // an unknown operation
             "300c020101600302010304000400",     // a bind without its name
             "300d0201016006020103040380000000", // a name longer than the bind
         }) {
        packet stream(bytes(digits));
        EXPECT_EQ(ldap_message().read(stream), outcome::malformed) << digits;
    }

    ldap_filter deep = *ldap_filter::parse("(cn=*)");
    for (int depth = 2; depth <= ldap_filter::max_depth + 1; ++depth) {
        deep = {ldap_filter::kind::negation, {deep}};
        packet stream(wire_form({1, ldap_query{.filter = deep}}));
        EXPECT_EQ(ldap_message().read(stream),
                  depth <= ldap_filter::max_depth ? outcome::complete : outcome::malformed);
    }
}

// A message with one wrong byte may be refused, but an accepted message must be usable.
TEST(ldap_messages, survive_any_wrong_byte) {
    const ldap_entry entry{"", {{"cn", "abc"}, {"dn", "x"}, {"usn", "7"}, {"e164", "1"}}};
    for (const ldap_message& sample : sample_messages()) {
        const std::string valid = wire_form(sample);
        for (size_t at = 0; at < std::min<size_t>(valid.size(), 250); ++at)
            for (const int wrong : {0, 1, 0x7f, 0x80, 0x84, 0xa0, 0xa2, 0xa4, 0xa9, 0xff}) {
                std::string bytes = valid;
                bytes[at] = static_cast<char>(wrong);
                packet stream(bytes);
                ldap_message message;
                if (message.read(stream) != outcome::complete)
                    continue;
                if (const auto* query = std::get_if<ldap_query>(&message.content))
                    query->filter.matches(entry);
                packet again(wire_form(message));
                EXPECT_EQ(message.read(again), outcome::complete) << at << ' ' << wrong;
            }
    }
}

} // namespace tarv_os
