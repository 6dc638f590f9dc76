#include "common/lib/command_line.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(command_line, words) {
    const struct {
        std::string line;
        word_rule rule;
        size_t most;
        std::vector<std::string> words;
        size_t end;
    } cases[] = {
        {"cmd  \"a b\"  c\r\nnext", word_rule::quotes, 3, {"cmd", "\"a b\"", "c"}, 15},
        {"cmd  a  b\r\n", word_rule::blanks, 2, {"cmd", "a"}, 11},
        {" \"a b\"", word_rule::blanks, 9, {"\"a", "b\""}, 7},
        {"x [a {b} [c d]] y", word_rule::quotes_and_groups, 9, {"x", "[a {b} [c d]]", "y"}, 18},
        {"x {a b] \"c d\" y\n}",
         word_rule::quotes_and_groups,
         9,
         {"x", "{a", "b]", "\"c d\"", "y"},
         16},
        {"\n", word_rule::blanks, 9, {}, 1},
    };
    for (const auto& c : cases) {
        std::string line = c.line;
        const command_words found = lib_tokenize(line.data(), c.most, c.rule);
        EXPECT_EQ(std::vector<std::string>(found.words.begin(), found.words.end()), c.words);
        EXPECT_EQ(found.end, c.end) << c.line;
    }
}

TEST(command_line, options) {
    const char* const words[] = {"SIP0", "/name", "my%20%20b%FCro+", "x", "/reg.addr", "/off"};
    EXPECT_STREQ(str::args_value(words, "/name"), "my%20%20b%FCro+");
    EXPECT_STREQ(str::args_value(words, "/reg.addr"), "");
    EXPECT_STREQ(str::args_value(words, "/off"), "");
    EXPECT_EQ(str::args_value(words, "/x"), nullptr);

    static const char* const keywords[] = {"reg", "reg.", "name"};
    const struct {
        size_t index;
        int keyword;
        std::optional<std::string> value;
    } groups[] = {{0, -1, {}}, {1, 2, "my b\u00fcro"}, {4, 1, {}}, {5, -1, {}}};
    size_t index = 0;
    for (const auto& expected : groups) {
        const auto group =
            str::args_next(words, index, keywords, str::args_form::url_decoded_blanks_collapsed);
        ASSERT_TRUE(group);
        EXPECT_EQ(group->index, expected.index);
        EXPECT_EQ(group->keyword, expected.keyword);
        EXPECT_EQ(group->value, expected.value);
    }
    EXPECT_FALSE(str::args_next(words, index, keywords));
}
