#include "common/lib/format.h"

#include "common/lib/oid.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(format, directives) {
    const uint8_t dump[] = {0x41, 0x00, 0x80, 0x7a};
    const uint8_t number[] = {5, 0x21, 0xa0, '1', '2', '3'};
    const std::array<uint8_t, 6> mac{0x02, 0x00, 0x00, 0x01, 0x02, 0xff};
    const std::tm date{
        .tm_sec = 5, .tm_min = 4, .tm_hour = 3, .tm_mday = 2, .tm_mon = 0, .tm_year = 126};
    ip_addr longest;
    longest.bytes.fill(0xab);
    const ip_addr v6{{0x20, 0x01, 0x0d, 0xb8, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1}};
    const struct {
        std::string made, expected;
    } cases[] = {
        {lib_string("%5i|%-5i|%05i", -42, -42, -42), "  -42|-42  |-0042"},
        {lib_string("%.4i|%.0i|%08.3i", 7, 0, 5), "0007||     005"},
        {lib_string("%x|%#x|%#x|%#X|%#010x", -1, -1, 255, 255, 255),
         "ffffffff|-1|0xff|0XFF|0x000000ff"},
        {lib_string("%+i/%+u", 7, 7), "+7/7"},
        {lib_string("%llu %hu", 1ull << 40, 70000), "1099511627776 4464"},
        {lib_string("%s|%.2s|%-4s|%3s|%s", "ab", "abc", "ab", "a",
                    static_cast<const char*>(nullptr)),
         "ab|ab|ab  |  a|(NULL)"},
        {lib_string("%a %#a %a", v6, v6, ip_addr{}), "2001:db8::1:0:0:1 [2001:db8::1:0:0:1] ::"},
        {lib_string("%#a|%-9a|%a", ip_addr::v4(10, 0, 0, 1), ip_addr{{0, 1}},
                    static_cast<const ip_addr*>(nullptr)),
         "10.0.0.1|1::      |NULL"},
        {lib_string("%#a", longest), "[abab:abab:abab:abab:abab:abab:abab:abab]"},
        {lib_string("%A %m", mac, mac), "2.0.0.1 02-00-00-01-02-ff"},
        {lib_string("%d %D", date, date), "02.01.2026-03:04:05 20260102-030405"},
        {lib_string("%.*H", 3, dump), "410080"},
        {lib_string("%.*#H", 4, dump),
         "41 00 80 7a" + std::string(42, ' ') + "A..z" + std::string(12, ' ')},
        {lib_string("%E", "a b/\xc3\xbc"), "a+b%2F%C3%BC"},
        {lib_string("%e", "a+b%26c%00"), "a b&c"},
        {lib_string("%.*S", 2, u"\u00fc\u20acx"), "\xc3\xbc\xe2\x82\xac"},
        {lib_string("%o", oid_make(1, 3, 6, 1, 300)), "1.3.6.1.300"},
        {lib_string("%.*U|%s", 2, u"a\u00fcb", std::string_view()), "a%FC|"},
        {lib_string("%n|%-6n|", number, number), "NR123|NR123 |"},
        {lib_string("%t|%c|%%|%q", 3, 'x'), "   |x|%|q"},
        {lib_string("%I|%I", id8{'E', 'T', 'H', '0'}, id8{}), "ETH0|*"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.made, c.expected);
}

TEST(format, output_ends_at_a_piece_that_does_not_fit) {
    char out[8];
    EXPECT_EQ(lib_snprintf(out, 8, "ab%scd", "xyzuvw"), 2u);
    EXPECT_STREQ(out, "ab");
    EXPECT_EQ(lib_snprintf(out, 4, "%s", "sixchr"), 0u);
    EXPECT_STREQ(out, "");
}
