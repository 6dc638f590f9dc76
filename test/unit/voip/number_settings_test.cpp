#include "common/voip/number_settings.h"

#include <gtest/gtest.h>

using namespace tarv_os;

static number_settings site(std::initializer_list<std::pair<const char*, const char*>> values) {
    number_settings made;
    for (const auto& [keyword, value] : values)
        EXPECT_TRUE(made.set(keyword, value));
    return made;
}

static const number_settings office =
    site({{"cc", "49"}, {"ac", "5550"}, {"ntp", "0"}, {"itp", "00"}, {"col", "0"}});

TEST(number_settings, fields) {
    number_settings s = office;
    EXPECT_EQ(s.cor, "0");
    EXPECT_TRUE(s.set("/COR", "9"));
    EXPECT_TRUE(s.set("col", "1234567"));
    EXPECT_EQ(s.cor, "9");
    EXPECT_EQ(s.col, "12345");
    EXPECT_FALSE(s.set("xyz", "1"));
}

TEST(number_settings, dialled_numbers) {
    const number_settings italy = site({{"cc", "39"}, {"itp", "00"}});
    const number_settings unset = site({{"ntp", "0"}, {"ac", "5550"}});
    const struct {
        const number_settings& from;
        const char *dialled, *international, *pattern, *alternative;
    } cases[] = {
        {office, "00199555", "+49199555", "+49*1*9*9*5*5*5", nullptr},
        {office, "0555", "+495550555", "+49*5550*5*5*5", "005550555"},
        {office, "005550555", "+495550555", "+49*5*5*5*0*5*5*5", "0555"},
        {office, "00043123", "+43123", "+43*1*2*3", nullptr},
        {office, "123", nullptr, nullptr, nullptr}, // an extension
        {office, "0", nullptr, nullptr, nullptr},
        {office, "*21", nullptr, nullptr, nullptr},
        {office, "", nullptr, nullptr, nullptr},
        {italy, "0612", "+390612", "+39*0*6*1*2", nullptr},
        {italy, "004912", "+4912", "+49*1*2", nullptr},
        {unset, "05550555", nullptr, nullptr, "555"},
    };
    const auto text = [](const char* s) {
        return s ? std::optional<std::string>(s) : std::nullopt;
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.from.convert(c.dialled, number_form::international), text(c.international))
            << c.dialled;
        EXPECT_EQ(c.from.convert(c.dialled, number_form::pattern), text(c.pattern)) << c.dialled;
        EXPECT_EQ(c.from.convert(c.dialled, number_form::alternative), text(c.alternative))
            << c.dialled;
    }
    EXPECT_FALSE(office.convert("00199555", number_form::pattern, 14));
    EXPECT_FALSE(office.convert("0" + std::string(200, '1'), number_form::pattern));
}

TEST(number_settings, numbers_to_dial) {
    const struct {
        const char *number, *digits;
    } cases[] = {
        {"+4955501209123", "01209123"}, {"+49199555", "00199555"},
        {"+490199555", "00199555"},     {"+43123456", "00043123456"},
        {"+430123456", "00043123456"},  {"+39012", "00039012"},
        {"+49 (0)5550 / 55", "055"},    {"123", "123"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(office.normalize_and_dial(c.number, own_extensions::as_others), c.digits)
            << c.number;
    for (const char* too_short : {"+4", "+49", "+49555", ""})
        EXPECT_FALSE(office.make_dialable(too_short, own_extensions::as_others)) << too_short;
    EXPECT_FALSE(office.make_dialable("+49199555", own_extensions::as_others, 7));
}

TEST(number_settings, own_extensions) {
    number_settings s = office;
    s.set("pbx", "120-9,,+43 1 55");
    EXPECT_EQ(s.match_pbx("+4955501209123"), "123");
    EXPECT_EQ(s.match_pbx("+4315520"), "20");
    EXPECT_FALSE(s.match_pbx("+4955501209"));
    EXPECT_FALSE(s.match_pbx("+495550555"));
    EXPECT_EQ(s.make_dialable("+4955501209123", own_extensions::recognised), "123");
    EXPECT_EQ(s.make_dialable("+4955501209123", own_extensions::as_others), "01209123");
}

TEST(number_settings, country_codes) {
    const struct {
        const char* digits;
        size_t length;
    } cases[] = {{"1212", 1}, {"7495", 1}, {"4989", 2}, {"3531", 3}, {"2712", 2}, {"8521", 3},
                 {"0123", 0}, {"49", 0},   {"4", 0},    {"4*1", 0},  {"", 0}};
    for (const auto& c : cases)
        EXPECT_EQ(e164_country_code_length(c.digits), c.length) << c.digits;
}
