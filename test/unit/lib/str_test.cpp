#include "common/lib/str.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(str, c_numbers) {
    const struct {
        const char* text;
        int base;
        int32_t number;
        uint32_t without_sign;
        size_t end;
    } cases[] = {
        {"42", 10, 42, 42, 2},
        {" -0x1fz", 0, -31, static_cast<uint32_t>(-31), 6},
        {"0x1f", 16, 31, 31, 4},
        {"0x1f", 10, 0, 0, 1},
        {"0x", 0, 0, 0, 1},
        {"0178", 0, 15, 15, 3},
        {"2147483648", 0, INT32_MAX, 0x80000000, 10},
        {"-2147483648", 0, INT32_MIN, 0x80000000, 11},
        {"4294967296", 0, INT32_MAX, UINT32_MAX, 10},
        {"-99999999999999999999", 0, INT32_MIN, UINT32_MAX, 21},
        {"x", 0, 0, 0, 0},
        {"-", 0, 0, 0, 0},
        {nullptr, 0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        size_t end, end_without_sign;
        EXPECT_EQ(str::to_int(c.text, c.base, &end), c.number) << c.text;
        EXPECT_EQ(str::to_unsigned(c.text, c.base, &end_without_sign), c.without_sign) << c.text;
        EXPECT_EQ(end, c.end) << c.text;
        EXPECT_EQ(end_without_sign, c.end) << c.text;
    }
}

TEST(str, addresses) {
    const struct {
        const char* text;
        std::string address; // result of to_ip()
        size_t end;
        std::string strict; // result of to_ip6_prefix(), with the prefix length
    } cases[] = {
        {"192.0.2.1:5060", "192.0.2.1", 9, ""},
        {"10.0.0.1", "10.0.0.1", 8, "10.0.0.1/0"},
        {"10.0.0.256", "", 0, ""},
        {"10.example.com", "", 0, ""},
        {"10", "", 0, ""},
        {"", "", 0, ""},
        {"2001:db8::1/64", "2001:db8::1", 11, "2001:db8::1/64"},
        {"2001:db8::1/129", "2001:db8::1", 11, ""},
        {"[2001:db8::1]:5060", "2001:db8::1", 13, ""},
        {"[2001:db8::1", "", 0, ""},
        {"::", "::", 2, "::/0"},
        {"fe80::", "fe80::", 6, "fe80::/0"},
        {"::ffff:192.0.2.1", "192.0.2.1", 16, "192.0.2.1/0"},
        {"64:ff9b::192.0.2.1", "64:ff9b::c000:201", 18, "64:ff9b::c000:201/0"},
        {"1:2:3:4:5:6:7:8", "1:2:3:4:5:6:7:8", 15, "1:2:3:4:5:6:7:8/0"},
        {"1:2:3:4:5:6:7:8:9", "1:2:3:4:5:6:7:8", 15, ""},
        {"1:2:3:4:5:6:7:1.2.3.4", "", 0, ""},
        {"1:2:3:4:5:6:7:", "", 0, ""},
        {"1:2:3", "", 0, ""},
        {"1::2::3", "", 0, ""},
        {"1:::2", "", 0, ""},
        {":1::2", "", 0, ""},
        {"12345::", "", 0, ""},
        {"1::2:", "1::2", 4, ""},
    };
    for (const auto& c : cases) {
        const str::ip_text found = str::to_ip(c.text);
        EXPECT_EQ(found ? lib_string("%a", found.address) : "", c.address) << c.text;
        EXPECT_EQ(found.end, c.end) << c.text;
        const str::ip_text strict = str::to_ip6_prefix(c.text);
        EXPECT_EQ(strict ? lib_string("%a/%i", strict.address, strict.prefix) : "", c.strict)
            << c.text;
    }
    const str::ip_text network = str::to_ip("10.1.0.0/16,", str::ip_prefix::read);
    EXPECT_EQ(network.prefix, 16);
    EXPECT_EQ(network.end, 11u);
}

TEST(str, comparisons) {
    EXPECT_EQ(str::casecmp("Call-ID", "CALL-id"), 0);
    EXPECT_LT(str::casecmp("abc", "abcd"), 0);
    EXPECT_EQ(str::n_casecmp("abcd", "ABCe", 3), 0);
    EXPECT_NE(str::casecmp("\xe4", "\xc4"), 0);
    EXPECT_EQ(str::casecmp_null("\xe4", "\xc4"), 0);
    EXPECT_LT(str::casecmp_null(nullptr, ""), 0);
    EXPECT_EQ(str::casecmp_null(nullptr, nullptr), 0);
}

TEST(str, finding_and_cutting) {
    EXPECT_TRUE(str::equal_nocase("Via", "vIA"));
    EXPECT_FALSE(str::equal_nocase("Via", "Vias"));
    EXPECT_FALSE(str::equal_nocase("[", "{"));
    EXPECT_EQ(str::after_prefix("Expires=60", "expires="), "60");
    EXPECT_EQ(str::after_prefix("lr", "LR"), "");
    EXPECT_EQ(str::after_prefix("expires", "expires="), std::nullopt);
    EXPECT_EQ(str::trim("\t a b\r\n"), "a b");
    EXPECT_EQ(str::trim(" \r\n"), "");
    EXPECT_EQ(str::split(",a,,b,"), (std::vector<std::string_view>{"", "a", "", "b", ""}));
    EXPECT_TRUE(str::split("").empty());
    EXPECT_EQ(str::to_decimal("010;x"), 10u);
    EXPECT_EQ(str::to_decimal("x"), std::nullopt);
}

TEST(str, case_tables) {
    const struct {
        char16_t lower, upper;
    } pairs[] = {{'a', 'A'},     {0xe9, 0xc9},   {0xff, 0x178},  {0x101, 0x100}, {0x13a, 0x139},
                 {0x14b, 0x14a}, {0x17e, 0x17d}, {0x44f, 0x42f}, {0x45f, 0x40f}};
    for (const auto& p : pairs) {
        EXPECT_EQ(str::upper_case[p.lower], p.upper);
        EXPECT_EQ(str::lower_case[p.upper], p.lower);
        EXPECT_EQ(str::upper_case[p.upper], p.upper);
    }
    for (const char16_t alone : {0xd7, 0xf7, 0xdf, 0x138, 0x149, 0x3b1, 0x7ff})
        EXPECT_EQ(str::upper_case[alone], alone);
    EXPECT_EQ(str::lower_case[0x130], 0x130);
}

TEST(str, utf8_comparison) {
    const struct {
        const char *a, *b;
        int order;
    } cases[] = {
        {"M\xc3\xbcller", "m\xc3\x9cLLER", 0},
        {"\xd0\xb6", "\xd0\x96", 0},
        {"ab", "abc", -1},
        {"z", "\xc3\xa4", -1},   // shorter UTF-8 sequences come first
        {"a\xfcx", "A\xfcX", 1}, // malformed UTF-8 is compared by bytes
        {"\xe2\x82\xac", "\xe2\x82\xad", -1},
    };
    for (const auto& c : cases) {
        const int order = str::utf8_casecmp(c.a, c.b);
        EXPECT_EQ((order > 0) - (order < 0), c.order) << c.a;
    }
    EXPECT_EQ(str::n_utf8_casecmp("\xc3\xbcx", "\xc3\x9cy", 2), 0);
    EXPECT_EQ(str::ucs2_n_casecmp(u"\u00fcA", u"\u00dca"), 0);
    EXPECT_LT(str::ucs2_n_casecmp(u"ab", u"ABC"), 0);
}

TEST(str, wildcards) {
    const struct {
        const char *pattern, *text;
        bool matches;
    } cases[] = {
        {"a*c", "ABC", true},
        {"a*c", "ac", true},
        {"a*c", "ab", false},
        {"*", "", true},
        {"", "a", false},
        {"a**b*", "axxbxx", true},
        {"*ab", "aab", true},
        {"*\\2A", "12*", true},
        {"1\\2a", "12", false},
        {"\xc3\xbc*",
         "\xc3\x9c"
         "ber",
         true},
        {"M\xfc*", "m\xfcller", true},
        {"M\xfcller", "M\xf6ller", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(str::wildcard_match(c.pattern, c.text), c.matches) << c.pattern << " " << c.text;
    std::string pattern;
    for (int i = 0; i < 100; ++i)
        pattern += "*a";
    // This match must not take exponential time.
    EXPECT_FALSE(str::wildcard_match(pattern + "b", std::string(10'000, 'a')));
}

TEST(str, keywords) {
    const char* rest;
    EXPECT_TRUE(str::match_prefix("tel:", "tel:123", &rest));
    EXPECT_STREQ(rest, "123");
    EXPECT_FALSE(str::match_prefix("tel:", "tel:123"));
    EXPECT_FALSE(str::match_prefix("tel:", "TEL:123", &rest));
    EXPECT_TRUE(str::match_prefix_nocase("tel:", "TEL:"));
    EXPECT_FALSE(str::match_prefix_nocase("tel:", nullptr));
    EXPECT_TRUE(str::is_true("ON") && str::is_true("True"));
    EXPECT_FALSE(str::is_true("1") || str::is_true(nullptr));
    EXPECT_EQ(str::diff_pos("abc", "abd"), 2);
    EXPECT_EQ(str::diff_pos("abc", "abc"), -1);
    EXPECT_EQ(str::diff_pos("abc", "ab"), 2);
}

TEST(str, copies_within_a_limit) {
    EXPECT_EQ(str::copy("0123456789", 3), "012");
    EXPECT_EQ(str::copy_utf8("ab\xc3\xbc", 3), "ab");
    EXPECT_EQ(str::copy_utf8("ab\xc3\xbc", 4), "ab\xc3\xbc");
    EXPECT_EQ(str::copy_utf8_valid("a\xc3\xbc\xfcz", 9), "a\xc3\xbc");
    EXPECT_EQ(str::xml_escape("<a b='\"&'>"), "&lt;a b=&apos;&quot;&amp;&apos;&gt;");
    EXPECT_EQ(str::xml_escape("a<b", 4), "a");
    EXPECT_EQ(str::escape_quotes("it's \\ \"x\""), "it\\'s \\\\ \\\"x\\\"");
    EXPECT_EQ(str::escape_quotes("ab'", 3), "ab");
    EXPECT_EQ(str::url_escape_light("a b\r\n{\xc3\xbc&"), "a+b%0D%0A%7B\xc3\xbc&");
    EXPECT_EQ(str::collapse_blanks("  a   b c "), "a b c");
    EXPECT_EQ(str::to_upper("abc", 2), "ABc");
    EXPECT_EQ(str::to_id8("ETH0"), (id8{'E', 'T', 'H', '0'}));
}

TEST(str, hexadecimal_texts) {
    std::array<uint8_t, 4> bytes;
    bytes.fill(0xee);
    size_t end;
    EXPECT_EQ(str::hex_to_bytes("01aBf", bytes, &end), 2u);
    EXPECT_EQ(end, 4u);
    EXPECT_EQ(bytes, (std::array<uint8_t, 4>{0x01, 0xab}));
    EXPECT_EQ(str::hex_to_bytes("0102030405", bytes), 4u);

    EXPECT_EQ(str::parse_mac("02-00-00-01-02-fF:", &end),
              (mac_addr{0x02, 0x00, 0x00, 0x01, 0x02, 0xff}));
    EXPECT_EQ(end, 17u);
    for (const char* bad :
         {"", "02-00-00-01-02", "02-00-00-01-02-", "02-00-00-01-02-ff-", "020000"})
        EXPECT_FALSE(str::parse_mac(bad)) << bad;
}

TEST(str, url_texts) {
    EXPECT_EQ(str::url_encode("a b&c/\xc3\xbc"), "a+b%26c%2F%C3%BC");
    EXPECT_EQ(str::url_encode("ab&c", 4), "ab");
    EXPECT_EQ(str::url_encode("a\xe4\xbd\xa0", 9), "a");
    EXPECT_EQ(str::url_encode("\xe4\xbd\xa0\xe4\xbd\xa0", 17), "%E4%BD%A0");
    EXPECT_EQ(str::url_decode("%41%00%42+%c3%BC"), "AB \xc3\xbc");
    EXPECT_EQ(str::url_decode("100%"), "100%");
    EXPECT_EQ(str::url_decode("%4x%%41"), "%4x%A");
}

TEST(str, utf8) {
    EXPECT_TRUE(str::is_utf8("a\xc3\xbc\xe2\x82\xac\xf0\x9f\x98\x80"));
    for (const char* bad : {"", "\xfc", "a\xc3", "\x80", "\xe2\x82z", "\xf8\x80\x80\x80"})
        EXPECT_FALSE(str::is_utf8(bad));
    EXPECT_EQ(str::latin1_to_utf8("M\xfcller"), "M\xc3\xbcller");
    EXPECT_EQ(str::latin1_to_utf8("M\xfcller", 2), "M");
    EXPECT_EQ(str::utf8_to_ucs2("a\xc3\xbc\xe2\x82\xac\xf0\x9f\x98\x80\xc3\xbc"
                                "b\xfc"
                                "c"),
              u"a\u00fc\u20ac\U0001f600\u00fcbc");
    EXPECT_EQ(str::utf8_to_ucs2("a\xf0\x9f\x98\x80", 2), u"a");
    EXPECT_EQ(str::utf8_to_ucs2("\xf7\xbf\xbf\xbf"), u"");
    EXPECT_EQ(str::utf8_to_ucs2("abc", 2), u"ab");
    EXPECT_EQ(str::ucs2_to_utf8(u"a\u00fc\u20ac\0b"), "a\xc3\xbc\xe2\x82\xac");
    EXPECT_EQ(str::ucs2_to_utf8(u"a\u20ac", 3), "a");
    EXPECT_EQ(str::ucs2_to_utf8(u"\U00020bb7\u7530"), "\xf0\xa0\xae\xb7\xe7\x94\xb0");
    EXPECT_EQ(str::ucs2_to_latin1(u"a\u20ac\u00fc"), "a\xac\xfc");
    EXPECT_EQ(str::latin1_to_ucs2("a\xfc"), u"a\u00fc");
    EXPECT_EQ(str::to_latin1("a\xc3\xbc"
                             "b"),
              "a\xfc"
              "b");
    EXPECT_EQ(str::to_latin1("\xc3\xbc\xe2\x82\xac\xc3\xbc"), "\xfc\xe2\x82\xac\xc3\xbc");
}

TEST(str, punycode) {
    const struct {
        const char *label, *encoded;
    } cases[] = {
        {"m\xc3\xbcnchen", "mnchen-3ya"},
        {"b\xc3\xbc"
         "cher",
         "bcher-kva"},
        {"\xe4\xbb\x96\xe4\xbb\xac\xe4\xb8\xba\xe4\xbb\x80\xe4\xb9\x88\xe4\xb8\x8d\xe8\xaf\xb4\xe4"
         "\xb8\xad\xe6\x96\x87",
         "ihqwcrb4cv8a8dqg056pqjye"}, // RFC 3492, 7.1 (B)
        {"\xf0\x9f\x98\x80", "e28h"},
        {"ascii", ""},
        {"m\xfcnchen", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(str::punycode_encode_utf8(c.label), c.encoded) << c.label;
    EXPECT_EQ(str::punycode_encode_utf8("m\xc3\xbcnchen", 9), "");
    const bool capitals[] = {true, true, false};
    EXPECT_EQ(str::punycode_encode(U"b\u00fcE", str::no_limit, capitals), "Be-xkA");
}
