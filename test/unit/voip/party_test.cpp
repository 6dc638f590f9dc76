#include "common/voip/cause.h"
#include "common/voip/cause_names.h"
#include "common/voip/party.h"

#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

static party_number number(const char* octets) {
    return party_number(byte_view(bytes(octets)));
}

TEST(party_number, is_read_from_text) {
    const struct {
        std::string text;
        const char* octets;
        const char* printed;
    } cases[] = {
        {"+4930", "91 34393330", "I4930"},
        {"I4930", "90 34393330", "I4930"},
        {"R", "00a0", "R"},
        {"R12", "00a0 3132", "R12"},
        {"12a3", "80 3132", "12"},
        {"*21#", "80 2a323123", "*21#"},
        {"", "80", ""},
        {std::string(40, '5'), "80 353535353535353535353535353535353535353535353535353535353535",
         "555555555555555555555555555555"},
    };
    for (const auto& [text, octets, printed] : cases) {
        const party_number read = party_number::from_text(text);
        EXPECT_EQ(hex(read.view()), hex(bytes(octets))) << text;
        EXPECT_EQ(lib_string("%n", read), printed);
    }
    EXPECT_FALSE(party_number::from_text(nullptr));
    EXPECT_EQ(party_number::from_ucs2(u"R12+"), number("00a0 3132"));
    // UCS-2 text may begin with 'R', but not with '+'.
    EXPECT_EQ(party_number::from_ucs2(u"+12"), number("80"));
}

TEST(party_number, knows_its_digits_and_presentation) {
    const struct {
        const char* octets;
        const char* digits;
        bool restricted;
    } cases[] = {
        {"", "", false},
        {"80", "", false},
        {"00", "", false},
        {"00a0", "", true},
        {"80 3132", "12", false},
        {"00a0 31", "1", true},
        {"00c0 3132", "12", false},
    };
    for (const auto& [octets, digits, restricted] : cases) {
        EXPECT_EQ(number(octets).digits(), digits) << octets;
        EXPECT_EQ(number(octets).is_restricted(), restricted) << octets;
        EXPECT_EQ(static_cast<bool>(number(octets).if_digits()), *digits != 0) << octets;
    }
}

TEST(party_number, changes_keep_it_within_255_octets) {
    const struct {
        const char* before;
        void (*change)(party_number&);
        const char* after;
    } cases[] = {
        {"80 35", [](party_number& n) { n.set_restricted(true); }, "00a0 35"},
        {"00a0 35", [](party_number& n) { n.set_restricted(false); }, "0080 35"},
        {"00c1 35", [](party_number& n) { n.set_restricted(true); }, "00a1 35"},
        {"", [](party_number& n) { n.set_restricted(true); }, "00a0"},
        {"80 35", [](party_number& n) { n.set_restricted(false); }, "80 35"},
        {"00a0 35", [](party_number& n) { n.drop_octet3a(); }, "80 35"},
        {"91 35", [](party_number& n) { n.drop_octet3a(); }, "91 35"},
        {"00a0 3536", [](party_number& n) { n.append("7"); }, "00a0 353637"},
        {"", [](party_number& n) { n.append("7"); }, "80 37"},
        {"", [](party_number& n) { n.append(""); }, ""},
        {"", [](party_number& n) { n.append(number("91 37")); }, "91 37"},
        {"90 35", [](party_number& n) { n.append(number("00a0 37")); }, "90 3537"},
        {"00a0 35", [](party_number& n) { n.prefix("00"); }, "00a0 303035"},
        {"", [](party_number& n) { n.prefix("0"); }, "80 30"},
        {"00a0 353637", [](party_number& n) { n.strip_digits(2); }, "00a0 37"},
        {"00a0 353637", [](party_number& n) { n.strip_digits(9); }, "00a0"},
        {"80 35", [](party_number& n) { n.append(std::string(254, '1')); }, "80 35"},
        {"80 35", [](party_number& n) { n.prefix(std::string(254, '1')); }, "80 35"},
    };
    for (const auto& [before, change, after] : cases) {
        party_number changed = number(before);
        const party_number copy = changed;
        change(changed);
        EXPECT_EQ(changed, number(after)) << before << " -> " << after;
        EXPECT_EQ(copy, number(before));
    }
    party_number full = number("80");
    full.append(std::string(254, '1'));
    EXPECT_EQ(full.length(), 255);
    EXPECT_FALSE(party_number(party_number::unknown, std::string(255, '1')));
}

TEST(party_number, is_compared_by_its_digits) {
    const struct {
        const char *a, *b;
        int difference, longer;
        prefix_match match;
    } cases[] = {
        {"123", "1234", 0, -1, prefix_match::more_digits_wanted},
        {"+123", "R123", 0, 0, prefix_match::match},
        {"1234", "12", 0, 2, prefix_match::match},
        {"125", "123", 2, 0, prefix_match::none},
        {"", "1", 0, -1, prefix_match::more_digits_wanted},
    };
    for (const auto& [a, b, difference, longer, match] : cases) {
        const auto x = party_number::from_text(a), y = party_number::from_text(b);
        EXPECT_EQ(party_number_compare(x, y).difference, difference) << a << " " << b;
        EXPECT_EQ(party_number_compare(x, y).longer, longer) << a << " " << b;
        EXPECT_EQ(party_number_prefix_match(x, y), match) << a << " " << b;
    }
}

TEST(sig_party, accepts_only_digits_as_a_number) {
    EXPECT_EQ(sig_party::from_text("1234"), (sig_party{.number = number("80 31323334")}));
    EXPECT_EQ(sig_party::from_text("+1234"), (sig_party{.name = ucs2_text::from_utf8("+1234")}));
    EXPECT_EQ(sig_party::from_text("J\xc3\xb6rg").name.view(), u"J\u00f6rg");
    EXPECT_TRUE(sig_party::from_text("").empty());
}

TEST(element, keeps_only_values_that_fit) {
    const std::array<uint8_t, 5> five{1, 2, 3, 4, 5};
    EXPECT_TRUE(element<4>(five).empty());
    EXPECT_EQ(hex(element<5>(five).view()), "0102030405");
    EXPECT_EQ(hex(bounded_octets<4>(five).view()), "01020304");
    EXPECT_EQ(bounded_text<4>("12345"), "123");
    EXPECT_EQ(hex(pstring_from_text("12345", 4)), "313233");
    EXPECT_EQ(hex(ie_from_text("12345", 0x04, 4)), "043132");
    EXPECT_FALSE(pstring_from_text("", 4));
    EXPECT_EQ(hex(ie_from_text("", 0x04, 4)), "04");
}

TEST(cause, is_found_after_octet_3a) {
    const struct {
        cause_ie cause;
        int value;
        const char* text;
        bool busy, normal;
        bool failure, failure_but_for_the_number;
    } cases[] = {
        {cause_ie::of(17), 17, "User busy", true, false, false, false},
        {cause_ie::of(18), 18, "No user responding", false, false, true, false},
        {{0x00, 0x80, 0xa2}, 34, "No circuit/channel available", false, false, true, true},
        {{}, 0, "No cause", false, true, false, false},
        {{0x80}, 0, "Unknown cause 0x00", false, false, false, false},
        {{0x00, 0x91}, 0, "Unknown cause 0x00", false, false, false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.cause.value(), c.value) << c.text;
        EXPECT_EQ(c.cause.text(), c.text);
        EXPECT_EQ(c.cause.is(17), c.busy) << c.text;
        EXPECT_EQ(c.cause.is(0x90), c.normal) << c.text;
        EXPECT_EQ(cause_in_failure_set(c.cause, failure_causes::all), c.failure) << c.text;
        EXPECT_EQ(cause_in_failure_set(c.cause, failure_causes::not_the_number),
                  c.failure_but_for_the_number)
            << c.text;
    }
    EXPECT_EQ(cause_text(0x91), "User busy");
    EXPECT_EQ(cause_text(0x23), "Unknown cause 0x23");
    EXPECT_EQ(cause_text(127), "Interworking, unspecified");
}
