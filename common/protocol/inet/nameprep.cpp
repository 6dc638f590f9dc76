#include "common/protocol/inet/nameprep.h"

#include <algorithm>

namespace tarv_os {

namespace {

bool maps_to_nothing(char16_t c) { // true for the characters in RFC 3454, table B.1
    return c == 0xad || c == 0x34f || c == 0x1806 || (c >= 0x180b && c <= 0x180d) ||
           (c >= 0x200b && c <= 0x200d) || c == 0x2060 || (c >= 0xfe00 && c <= 0xfe0f) ||
           c == 0xfeff;
}

// RFC 3454, table B.3: the case folding of Unicode 3.2. In a range, every character or every second
// one moves by the same distance as the first.
struct folded_range {
    char16_t first, last, step, first_folded;
};
constexpr folded_range folded_ranges[] = {
    {0x0041, 0x005a, 1, 0x0061}, {0x00b5, 0x00b5, 1, 0x03bc}, {0x00c0, 0x00d6, 1, 0x00e0},
    {0x00d8, 0x00de, 1, 0x00f8}, {0x0100, 0x012e, 2, 0x0101}, {0x0132, 0x0136, 2, 0x0133},
    {0x0139, 0x0147, 2, 0x013a}, {0x014a, 0x0176, 2, 0x014b}, {0x0178, 0x0178, 1, 0x00ff},
    {0x0179, 0x017d, 2, 0x017a}, {0x017f, 0x017f, 1, 0x0073}, {0x0181, 0x0181, 1, 0x0253},
    {0x0182, 0x0184, 2, 0x0183}, {0x0186, 0x0186, 1, 0x0254}, {0x0187, 0x0187, 1, 0x0188},
    {0x0189, 0x018a, 1, 0x0256}, {0x018b, 0x018b, 1, 0x018c}, {0x018e, 0x018e, 1, 0x01dd},
    {0x018f, 0x018f, 1, 0x0259}, {0x0190, 0x0190, 1, 0x025b}, {0x0191, 0x0191, 1, 0x0192},
    {0x0193, 0x0193, 1, 0x0260}, {0x0194, 0x0194, 1, 0x0263}, {0x0196, 0x0196, 1, 0x0269},
    {0x0197, 0x0197, 1, 0x0268}, {0x0198, 0x0198, 1, 0x0199}, {0x019c, 0x019c, 1, 0x026f},
    {0x019d, 0x019d, 1, 0x0272}, {0x019f, 0x019f, 1, 0x0275}, {0x01a0, 0x01a4, 2, 0x01a1},
    {0x01a6, 0x01a6, 1, 0x0280}, {0x01a7, 0x01a7, 1, 0x01a8}, {0x01a9, 0x01a9, 1, 0x0283},
    {0x01ac, 0x01ac, 1, 0x01ad}, {0x01ae, 0x01ae, 1, 0x0288}, {0x01af, 0x01af, 1, 0x01b0},
    {0x01b1, 0x01b2, 1, 0x028a}, {0x01b3, 0x01b5, 2, 0x01b4}, {0x01b7, 0x01b7, 1, 0x0292},
    {0x01b8, 0x01b8, 1, 0x01b9}, {0x01bc, 0x01bc, 1, 0x01bd}, {0x01c4, 0x01c4, 1, 0x01c6},
    {0x01c5, 0x01c5, 1, 0x01c6}, {0x01c7, 0x01c7, 1, 0x01c9}, {0x01c8, 0x01c8, 1, 0x01c9},
    {0x01ca, 0x01ca, 1, 0x01cc}, {0x01cb, 0x01db, 2, 0x01cc}, {0x01de, 0x01ee, 2, 0x01df},
    {0x01f1, 0x01f1, 1, 0x01f3}, {0x01f2, 0x01f4, 2, 0x01f3}, {0x01f6, 0x01f6, 1, 0x0195},
    {0x01f7, 0x01f7, 1, 0x01bf}, {0x01f8, 0x021e, 2, 0x01f9}, {0x0220, 0x0220, 1, 0x019e},
    {0x0222, 0x0232, 2, 0x0223}, {0x0345, 0x0345, 1, 0x03b9}, {0x0386, 0x0386, 1, 0x03ac},
    {0x0388, 0x038a, 1, 0x03ad}, {0x038c, 0x038c, 1, 0x03cc}, {0x038e, 0x038f, 1, 0x03cd},
    {0x0391, 0x03a1, 1, 0x03b1}, {0x03a3, 0x03ab, 1, 0x03c3}, {0x03c2, 0x03c2, 1, 0x03c3},
    {0x03d0, 0x03d0, 1, 0x03b2}, {0x03d1, 0x03d1, 1, 0x03b8}, {0x03d5, 0x03d5, 1, 0x03c6},
    {0x03d6, 0x03d6, 1, 0x03c0}, {0x03d8, 0x03ee, 2, 0x03d9}, {0x03f0, 0x03f0, 1, 0x03ba},
    {0x03f1, 0x03f1, 1, 0x03c1}, {0x03f2, 0x03f2, 1, 0x03c3}, {0x03f4, 0x03f4, 1, 0x03b8},
    {0x03f5, 0x03f5, 1, 0x03b5}, {0x0400, 0x040f, 1, 0x0450}, {0x0410, 0x042f, 1, 0x0430},
    {0x0460, 0x0480, 2, 0x0461}, {0x048a, 0x04be, 2, 0x048b}, {0x04c1, 0x04cd, 2, 0x04c2},
    {0x04d0, 0x04f4, 2, 0x04d1}, {0x04f8, 0x04f8, 1, 0x04f9}, {0x0500, 0x050e, 2, 0x0501},
    {0x0531, 0x0556, 1, 0x0561}, {0x1e00, 0x1e94, 2, 0x1e01}, {0x1e9b, 0x1e9b, 1, 0x1e61},
    {0x1ea0, 0x1ef8, 2, 0x1ea1}, {0x1f08, 0x1f0f, 1, 0x1f00}, {0x1f18, 0x1f1d, 1, 0x1f10},
    {0x1f28, 0x1f2f, 1, 0x1f20}, {0x1f38, 0x1f3f, 1, 0x1f30}, {0x1f48, 0x1f4d, 1, 0x1f40},
    {0x1f59, 0x1f5f, 2, 0x1f51}, {0x1f68, 0x1f6f, 1, 0x1f60}, {0x1fb8, 0x1fb9, 1, 0x1fb0},
    {0x1fba, 0x1fbb, 1, 0x1f70}, {0x1fbe, 0x1fbe, 1, 0x03b9}, {0x1fc8, 0x1fcb, 1, 0x1f72},
    {0x1fd8, 0x1fd9, 1, 0x1fd0}, {0x1fda, 0x1fdb, 1, 0x1f76}, {0x1fe8, 0x1fe9, 1, 0x1fe0},
    {0x1fea, 0x1feb, 1, 0x1f7a}, {0x1fec, 0x1fec, 1, 0x1fe5}, {0x1ff8, 0x1ff9, 1, 0x1f78},
    {0x1ffa, 0x1ffb, 1, 0x1f7c}, {0x2126, 0x2126, 1, 0x03c9}, {0x212a, 0x212a, 1, 0x006b},
    {0x212b, 0x212b, 1, 0x00e5}, {0x2160, 0x216f, 1, 0x2170}, {0x24b6, 0x24cf, 1, 0x24d0},
    {0xff21, 0xff3a, 1, 0xff41}};

// A character that is replaced by several others.
struct unfolding {
    char16_t character;
    const char16_t* folded;
};
constexpr unfolding unfoldings[] = {{0x00df, u"ss"},
                                    {0x0130, u"i\u0307"},
                                    {0x0149, u"\u02bcn"},
                                    {0x01f0, u"j\u030c"},
                                    {0x0390, u"\u03b9\u0308\u0301"},
                                    {0x03b0, u"\u03c5\u0308\u0301"},
                                    {0x0587, u"\u0565\u0582"},
                                    {0x1e96, u"h\u0331"},
                                    {0x1e97, u"t\u0308"},
                                    {0x1e98, u"w\u030a"},
                                    {0x1e99, u"y\u030a"},
                                    {0x1e9a, u"a\u02be"},
                                    {0x1f50, u"\u03c5\u0313"},
                                    {0x1f52, u"\u03c5\u0313\u0300"},
                                    {0x1f54, u"\u03c5\u0313\u0301"},
                                    {0x1f56, u"\u03c5\u0313\u0342"},
                                    {0x1f80, u"\u1f00\u03b9"},
                                    {0x1f81, u"\u1f01\u03b9"},
                                    {0x1f82, u"\u1f02\u03b9"},
                                    {0x1f83, u"\u1f03\u03b9"},
                                    {0x1f84, u"\u1f04\u03b9"},
                                    {0x1f85, u"\u1f05\u03b9"},
                                    {0x1f86, u"\u1f06\u03b9"},
                                    {0x1f87, u"\u1f07\u03b9"},
                                    {0x1f88, u"\u1f00\u03b9"},
                                    {0x1f89, u"\u1f01\u03b9"},
                                    {0x1f8a, u"\u1f02\u03b9"},
                                    {0x1f8b, u"\u1f03\u03b9"},
                                    {0x1f8c, u"\u1f04\u03b9"},
                                    {0x1f8d, u"\u1f05\u03b9"},
                                    {0x1f8e, u"\u1f06\u03b9"},
                                    {0x1f8f, u"\u1f07\u03b9"},
                                    {0x1f90, u"\u1f20\u03b9"},
                                    {0x1f91, u"\u1f21\u03b9"},
                                    {0x1f92, u"\u1f22\u03b9"},
                                    {0x1f93, u"\u1f23\u03b9"},
                                    {0x1f94, u"\u1f24\u03b9"},
                                    {0x1f95, u"\u1f25\u03b9"},
                                    {0x1f96, u"\u1f26\u03b9"},
                                    {0x1f97, u"\u1f27\u03b9"},
                                    {0x1f98, u"\u1f20\u03b9"},
                                    {0x1f99, u"\u1f21\u03b9"},
                                    {0x1f9a, u"\u1f22\u03b9"},
                                    {0x1f9b, u"\u1f23\u03b9"},
                                    {0x1f9c, u"\u1f24\u03b9"},
                                    {0x1f9d, u"\u1f25\u03b9"},
                                    {0x1f9e, u"\u1f26\u03b9"},
                                    {0x1f9f, u"\u1f27\u03b9"},
                                    {0x1fa0, u"\u1f60\u03b9"},
                                    {0x1fa1, u"\u1f61\u03b9"},
                                    {0x1fa2, u"\u1f62\u03b9"},
                                    {0x1fa3, u"\u1f63\u03b9"},
                                    {0x1fa4, u"\u1f64\u03b9"},
                                    {0x1fa5, u"\u1f65\u03b9"},
                                    {0x1fa6, u"\u1f66\u03b9"},
                                    {0x1fa7, u"\u1f67\u03b9"},
                                    {0x1fa8, u"\u1f60\u03b9"},
                                    {0x1fa9, u"\u1f61\u03b9"},
                                    {0x1faa, u"\u1f62\u03b9"},
                                    {0x1fab, u"\u1f63\u03b9"},
                                    {0x1fac, u"\u1f64\u03b9"},
                                    {0x1fad, u"\u1f65\u03b9"},
                                    {0x1fae, u"\u1f66\u03b9"},
                                    {0x1faf, u"\u1f67\u03b9"},
                                    {0x1fb2, u"\u1f70\u03b9"},
                                    {0x1fb3, u"\u03b1\u03b9"},
                                    {0x1fb4, u"\u03ac\u03b9"},
                                    {0x1fb6, u"\u03b1\u0342"},
                                    {0x1fb7, u"\u03b1\u0342\u03b9"},
                                    {0x1fbc, u"\u03b1\u03b9"},
                                    {0x1fc2, u"\u1f74\u03b9"},
                                    {0x1fc3, u"\u03b7\u03b9"},
                                    {0x1fc4, u"\u03ae\u03b9"},
                                    {0x1fc6, u"\u03b7\u0342"},
                                    {0x1fc7, u"\u03b7\u0342\u03b9"},
                                    {0x1fcc, u"\u03b7\u03b9"},
                                    {0x1fd2, u"\u03b9\u0308\u0300"},
                                    {0x1fd3, u"\u03b9\u0308\u0301"},
                                    {0x1fd6, u"\u03b9\u0342"},
                                    {0x1fd7, u"\u03b9\u0308\u0342"},
                                    {0x1fe2, u"\u03c5\u0308\u0300"},
                                    {0x1fe3, u"\u03c5\u0308\u0301"},
                                    {0x1fe4, u"\u03c1\u0313"},
                                    {0x1fe6, u"\u03c5\u0342"},
                                    {0x1fe7, u"\u03c5\u0308\u0342"},
                                    {0x1ff2, u"\u1f7c\u03b9"},
                                    {0x1ff3, u"\u03c9\u03b9"},
                                    {0x1ff4, u"\u03ce\u03b9"},
                                    {0x1ff6, u"\u03c9\u0342"},
                                    {0x1ff7, u"\u03c9\u0342\u03b9"},
                                    {0x1ffc, u"\u03c9\u03b9"},
                                    {0xfb00, u"ff"},
                                    {0xfb01, u"fi"},
                                    {0xfb02, u"fl"},
                                    {0xfb03, u"ffi"},
                                    {0xfb04, u"ffl"},
                                    {0xfb05, u"st"},
                                    {0xfb06, u"st"},
                                    {0xfb13, u"\u0574\u0576"},
                                    {0xfb14, u"\u0574\u0565"},
                                    {0xfb15, u"\u0574\u056b"},
                                    {0xfb16, u"\u057e\u0576"},
                                    {0xfb17, u"\u0574\u056d"}};

void append_folded(std::u16string& out, char16_t c) {
    const auto several = std::ranges::lower_bound(unfoldings, c, {}, &unfolding::character);
    const auto range = std::ranges::lower_bound(folded_ranges, c, {}, &folded_range::last);
    if (several != std::end(unfoldings) && several->character == c)
        out += several->folded;
    else if (range != std::end(folded_ranges) && c >= range->first &&
             (c - range->first) % range->step == 0)
        out += static_cast<char16_t>(range->first_folded + (c - range->first));
    else
        out += c;
}

} // namespace

std::u16string nameprep(std::u16string_view label) {
    std::u16string prepared;
    for (const char16_t c : label)
        if (!maps_to_nothing(c))
            append_folded(prepared, c);
    return prepared;
}

} // namespace tarv_os
