#include "common/protocol/sip/message/sip_text.h"

#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_number.h"
#include "common/voip/ras_event.h"
#include "test/unit/kernel_answers.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(sip_text, tokens) {
    const struct {
        const char *text, *separators, *tokens;
    } cases[] = {
        {R"("A, B" <sip:a@h;transport=tcp>;tag=1)", ",",
         R"("A, B" <sip:a@h;transport=tcp>;tag=1|)"},
        {R"("A; B" <sip:a@h;transport=tcp>;tag=1)", ";",
         R"("A; B" <sip:a@h;transport=tcp>|tag=1|)"},
        {"a ,, \t,b,", ",", "a|b|"},
        {",a", ",", "|a|"},
        {R"("a\",b" x,"c\\",'d')", ",", R"("a\",b" x|c\\|d|)"},
        {"[::1]:5060:(a:b)", ":", "[::1]|5060|(a:b)|"},
        {"a,<b,c", ",", "a|<b,c|"},
        {R"(a,"b\)", ",", R"(a|"b\|)"},
        {R"("A" <sip:a@h>;b="c")", ",", R"("A" <sip:a@h>;b="c"|)"},
        {"\"", ",", "\"|"},
        {nullptr, ",", ""},
    };
    for (const auto& c : cases) {
        std::string tokens;
        for (const std::string_view token : sip_tokens(c.text, c.separators))
            tokens.append(token).append("|");
        EXPECT_EQ(tokens, c.tokens);
    }
}

TEST(sip_text, lines_and_pairs) {
    std::string_view text = "a\r\nb\n\nc\rd";
    for (const char* line : {"a", "b", "", "c", "d"})
        EXPECT_EQ(sip_next_line(text), line);
    EXPECT_FALSE(sip_next_line(text));

    const auto pair = sip_split_pair(" realm = \"a=b\"\r\n", '=', sip_quotes::remove);
    ASSERT_TRUE(pair);
    EXPECT_EQ(pair->name, "realm");
    EXPECT_EQ(pair->value, "a=b");
    EXPECT_FALSE(sip_split_pair("lr", '='));
}

TEST(sip_text, pieces_of_an_address) {
    const struct {
        const char *text, *uri, *with_params, *name_addr, *tag;
    } cases[] = {
        {"Al <sip:a@h;lr?x=1>;tag=7;y", "sip:a@h", "sip:a@h;lr", "<sip:a@h;lr?x=1>", "7"},
        {"sip:a(@h TAG = abc", "sip:a(@h TAG = abc", nullptr, nullptr, "abc"},
        {"sip:a@h;xtag=1;tags=2", "sip:a@h", nullptr, nullptr, ""},
        {"sip:a@h;tag=", "sip:a@h", nullptr, nullptr, ""},
        {"<sip:a@h;tag=1", "sip:a@h", nullptr, nullptr, "1"},
        {"<sip:a@h;tag=1>", "sip:a@h", "sip:a@h;tag=1", nullptr, ""},
        {R"("\" <sip:boss@x>;tag=1" <sip:eve@x>;tag=2)", "sip:eve@x", "sip:eve@x", "<sip:eve@x>",
         "2"},
        {R"("Al <sip:a@h>;tag=3)", "sip:a@h", "sip:a@h", "<sip:a@h>", "3"},
    }; // null stands for the whole `text`
    for (const auto& c : cases) {
        EXPECT_EQ(sip_get_uri(c.text), c.uri);
        EXPECT_EQ(sip_get_uri_with_params(c.text), c.with_params ? c.with_params : c.text);
        EXPECT_EQ(sip_get_name_addr(c.text), c.name_addr ? c.name_addr : c.text);
        EXPECT_EQ(sip_get_tag(c.text), c.tag) << c.text;
    }
    EXPECT_EQ(sip_get_uri("<sip:a@h>", 5), "sip:a");
    EXPECT_EQ(sip_get_tag("<sip:a@h>;tag=12345", 3), "123");
}

TEST(sip_text, escapes_are_never_split) {
    EXPECT_EQ(sip_escape_user("a+b#\xc3\xa4@"), "a+b%23%C3%A4%40");
    EXPECT_EQ(sip_escape_user("ab#c", 4), "ab");
    EXPECT_EQ(sip_escape_quoted(R"(a"b\)"), R"(a\"b\\)");
    EXPECT_EQ(sip_escape_quoted(R"(a"b)", 2), "a");
    EXPECT_EQ(sip_remove_backslashes(R"(a\"b\\c\)"), R"(a"b\c)");
    EXPECT_EQ(sip_unescape("%2b+%00%4x%%41%4"), "++%4x%A%4");
    EXPECT_EQ(sip_unescape_to_ucs2("a+%C3%A4"), u"a ä");
}

static std::string octets_of(const party_number& number) {
    return std::string(byte_view(number.view()).characters());
}

TEST(sip_number, texts_and_party_numbers) {
    EXPECT_EQ(octets_of(sip_digits_to_q931("+4930*1#")), "\x90"
                                                         "4930*1#");
    EXPECT_EQ(octets_of(sip_digits_to_q931("12345", 5)), "\x80"
                                                         "123");
    EXPECT_FALSE(sip_digits_to_q931("12a"));
    EXPECT_EQ(sip_digits_to_q931(std::string(300, '1'), 1000).digit_count(), 254);
    EXPECT_EQ(octets_of(sip_digits_to_q931_presentation("+49x1", true, 6)), "\x10\xa0"
                                                                            "49x");
    EXPECT_FALSE(sip_digits_to_q931_presentation("", false));
    EXPECT_EQ(sip_q931_to_text(sip_digits_to_q931_presentation("+4930", false), 4), "+493");
    EXPECT_EQ(sip_q931_to_text({}), "");
    EXPECT_EQ(sip_parse_number("99999999999"), 0xffffffffu);
    EXPECT_FALSE(sip_parse_number("x1"));
}

TEST(sip_number, aliases_after_longer_ones) {
    packet aliases;
    alias_list_put_e164(aliases, "123456789");
    alias_list_put(aliases, alias_entry::of_name(u"Jörg"));
    EXPECT_EQ(sip_tlv_text(aliases, 0, 5), "12345");
    EXPECT_EQ(sip_tlv_text(aliases, 1, 5), "Jörg");
    EXPECT_FALSE(sip_tlv_text(aliases, 2));
}

TEST(sip_identifiers, call_id_and_sequence) {
    EXPECT_EQ(sip_make_call_id(ip_addr::v4(10, 0, 0, 1), {0xab, 1}),
              "ab010000000000000000000000000000@10.0.0.1");
    kernel_answers kernel;
    kernel.random = 0;
    const uint32_t first = sip_next_sequence();
    EXPECT_NE(first, 0u);
    EXPECT_EQ(sip_next_sequence(), first + 1);
    EXPECT_EQ(sip_next_sequence(first), first + 2);
    EXPECT_EQ(sip_next_sequence(0x7f7fffff), 0x7f800000u); // the shared numbers have started again
    EXPECT_EQ(sip_next_sequence(0x7fffffff), first + 4);
    EXPECT_EQ(sip_first_sequence(0xf1234567), 0x71234567u);
    EXPECT_EQ(sip_first_sequence(0x7ffffffe), 0xfffffeu);
}

TEST(sip_identifiers, random_choices_follow_the_weights) {
    const uint16_t nothing[] = {0, 0}, weights[] = {0, 1, 0, 3};
    EXPECT_EQ(sip_weighted_pick(nothing), 0u);
    int picked[4] = {};
    for (int i = 0; i < 4000; ++i)
        ++picked[sip_weighted_pick(weights)];
    EXPECT_EQ(picked[0] + picked[2], 0);
    EXPECT_NEAR(picked[1], 1000, 150);
}

TEST(sip_identifiers, passwords_are_hidden_with_rc4) {
    EXPECT_EQ(sip_rc4_crypt("Key", "Plaintext", 4), "\xbb\xf3\x16\xe8");
}
