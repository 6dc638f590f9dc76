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
        std::string address; // of to_ip
        size_t end;
        std::string strict; // of to_ip6_prefix, with its prefix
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

TEST(str, url_texts) {
    EXPECT_EQ(str::url_encode("a b&c/\xc3\xbc"), "a+b%26c%2F%C3%BC");
    EXPECT_EQ(str::url_encode("ab&c", 4), "ab");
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
}
