#include "common/protocol/sip/message/sip_uri.h"

#include "common/protocol/sip/message/sip_address.h"
#include "test/unit/debug_recorder.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(sip_uri, users_and_hosts) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("Al" <sip:%2B4930@10.0.0.1:5070;user=phone>)", "1|Al|+4930||10.0.0.1|5070"},
        {"SIPS:al:secret@[2001:db8::1]:5070", "2||al|secret|[2001:db8::1]|5070"},
        {"sip:[::1", "1||||[::1|"},
        {"tel:+4930", "3||+4930|||"},
        {"sip:+4930", "1||||+4930|"},
        {"sip:4930;isub=12@h;user=phone", "1||4930||h|"},
        {"sip:4930;tgrp=t;trunk-context=x@h:5062;lr", "1||4930||h|5062"},
        {"sips:12;phone-context=site@h:5062", "2||12||h|5062"},
        {"mailto:al@h", "7||al||h|"},
        {"al@h", "0||al||h|"},
        {R"("<sip:boss@x>" <sip:eve@x>)", "1|<sip:boss@x>|eve||x|"},
        {R"("anonymous" <sip:Anonymous@h>)", "1||||h|"},
    };
    for (const auto& [text, fields] : cases) {
        const SIP_URI uri(text);
        EXPECT_EQ(lib_string("%u|%s|%s|%s|%s|%s", uri.scheme, uri.display_name, uri.user,
                             uri.password, uri.host, uri.port),
                  fields);
        EXPECT_EQ(uri.anonymous, text == std::end(cases)[-1].first);
    }
    for (const char* nothing : {"", "<>", ":"})
        EXPECT_FALSE(SIP_URI().parse(nothing)) << nothing;
    EXPECT_EQ(SIP_URI("sip:" + std::string(600, 'h')).host.size(), 507u);
}

constexpr std::string_view full_uri =
    R"("A \"B\"" <sip:a@[::1]:70000;LR;Cause=302;transport=tcp;target=b;maddr=m)"
    R"(?a=%31&Replaces=x%3Bto-tag%3D1&reason=r&d=4&e=5>;ttl=1)";

TEST(sip_uri, parameters_and_headers) {
    const SIP_URI uri(full_uri);
    EXPECT_EQ(uri.get_display_name(), "A \"B\"");
    EXPECT_TRUE(uri.loose_routing);
    EXPECT_EQ(lib_string("%u|%s|%s|%s|%s|%s", uri.cause, uri.transport, uri.target, uri.maddr,
                         uri.user_param, uri.ttl),
              "302|tcp|b|m|ip|");
    EXPECT_EQ(uri.headers,
              (std::vector<std::string>{"a=1", "Replaces=x;to-tag=1", "reason=r", "d=4"}));
    EXPECT_EQ(uri.replaces, "x;to-tag=1");
    EXPECT_EQ(uri.reason, "r");
    EXPECT_EQ(uri.get_host_addr(), str::to_ip("::1").address);
    EXPECT_EQ(uri.get_port(5060), 70000 - 65536);
    EXPECT_EQ(SIP_URI("sip:example.com:").get_port(5061), 5061);
    EXPECT_EQ(SIP_URI("sip:example.com").get_host_addr(), ip_addr{});
}

TEST(sip_uri, survives_truncation_at_every_byte) {
    for (size_t length = 0; length < full_uri.find('>'); ++length)
        EXPECT_TRUE(SIP_URI(full_uri.substr(0, length)).display_name.empty());
    const std::string_view bare = full_uri.substr(full_uri.find("sip:"));
    for (size_t length = 6; length < bare.size(); ++length)
        EXPECT_EQ(SIP_URI(bare.substr(0, length)).user, "a");
}

TEST(sip_uri, the_user_is_a_number_or_a_name) {
    EXPECT_EQ(SIP_URI("sip:%2B4930@h").get_party(), (sig_party{.number = {0x90, "4930"}}));
    EXPECT_EQ(SIP_URI("sip:*1%23@h").get_party(), (sig_party{.number = {0x80, "*1#"}}));
    EXPECT_EQ(SIP_URI("sip:J%EF%BF%B6rg@h").get_party(), (sig_party{.name = {u"Jörg"}}));
    EXPECT_TRUE(SIP_URI("sip:+@h").get_party().empty());
    const sig_party hidden = SIP_URI("sip:al@h").get_number({.anonymous = true});
    EXPECT_EQ(hidden, (sig_party{.number = party_number(std::array<uint8_t, 2>{0, 0xa0})}));
}

TEST(sip_uri, tel) {
    const SIP_Tel_URI uri("tel:+49-30;ISUB=123;ext=7;x=1;tgrp=g;trunk-context=t");
    EXPECT_EQ(uri.get_number(), party_number(0x90, "49-30"));
    EXPECT_EQ(uri.get_subaddress(4), octets("\xa0"
                                            "12",
                                            3));
    EXPECT_EQ(uri.ext + uri.tgrp + uri.trunk_context, "7gt");
    EXPECT_FALSE(SIP_Tel_URI("tel:").get_number());
}

TEST(sip_uri, names_that_are_uris) {
    EXPECT_TRUE(sip_is_sip_uri(u"sips:al@h"));
    EXPECT_FALSE(sip_is_sip_uri(u"al@h"));
    EXPECT_TRUE(sip_has_domain_part("al@example.com"));
    for (const char* other : {"a.l@h", "al@a.b;x", "a@b@c.d", "a.b"})
        EXPECT_FALSE(sip_has_domain_part(other)) << other;

    debug_recorder debug;
    EXPECT_EQ(sip_uri_from_ucs2(u"sip:Jö rg@h:1"), "sip:J%C3%B6%20rg@h:1");
    EXPECT_EQ(sip_uri_from_ucs2(u"sip:al@host", 8), "sip:al@h");
    EXPECT_EQ(debug.blocks, std::vector<std::string>{"Buffer too small"});
}

TEST(sip_address, uris_and_name_addrs) {
    const party_number number(0x90, "49#");
    sip_address over_tcp =
        sip_address::from_number_and_host(str::to_ip("::1").address, 5070, "12", "A\"");
    over_tcp.transport = "tcp";
    const struct {
        sip_address address;
        const char *uri, *name_addr;
    } cases[] = {
        {{"h", "a b", u"Jörg"}, "sip:a%20b@h", R"("Jörg" <sip:a%20b@h>)"},
        {{"h", "", u"Al"}, "sip:h", "<sip:Al@h>"},
        {{"", "12"}, "sip:12;user=phone", "<sip:12;user=phone>"},
        {over_tcp, "sip:12@[::1]:5070;user=phone;transport=tcp",
         R"("A\"" <sip:12@[::1]:5070;user=phone;transport=tcp>)"},
        {sip_address::from_party("h", {number}, "Al"), "sip:+49%23@h;user=phone",
         R"("Al" <sip:+49%23@h;user=phone>)"},
        {sip_address::from_party("h", {party_number::from_text("R12")}, "Al"), "sip:h",
         "<sip:anonymous@h>"},
        {sip_address::from_party("h", {.name = {u"al"}}), "sip:al@h", "<sip:al@h>"},
        {sip_address::from_party_block("h", {number}), "sip:+49#@h;user=phone",
         "<sip:+49#@h;user=phone>"},
        {sip_address::from_number_and_name("h", {0x80, "12"}, u"", "site"), "sip:12@h;user=phone",
         "<sip:12;phone-context=site@h;user=phone>"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.address.to_uri(), c.uri);
        EXPECT_EQ(c.address.to_name_addr(), c.name_addr);
    }
    EXPECT_EQ(over_tcp.to_short_uri(), "sip:12@[::1]");
    EXPECT_EQ(over_tcp.to_uri(sip_user_param::drop), "sip:12@[::1]:5070;transport=tcp");
    EXPECT_EQ(over_tcp.to_tel_uri(), "tel:12");
    EXPECT_EQ(std::end(cases)[-1].address.to_tel_uri(sip_brackets::with),
              "<tel:12;phone-context=site>");
    EXPECT_EQ(sip_address("h", std::string(200, '#')).user.size(), 126u);
}
