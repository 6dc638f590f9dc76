#include "common/lib/enum_words.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(enum_words, numbers_and_words_unknown_to_the_enum) {
    enum class light : uint8_t { none, red, green };
    constexpr enum_words<light> words{nullptr, "red", "green"};
    EXPECT_STREQ(words[light::green], "green");
    EXPECT_EQ(words[light::none], nullptr);
    EXPECT_STREQ(words[light{3}], "");
    EXPECT_STREQ(words.word_of(light{255}, "?"), "?");

    EXPECT_EQ(words.value_of("red"), light::red);
    EXPECT_EQ(words.value_of(""), light::none);
    EXPECT_EQ(words.value_of("Red"), std::nullopt);
    EXPECT_EQ(words.value_of_nocase("Red"), light::red);
    EXPECT_EQ(words.value_of_nocase("blue"), std::nullopt);
}
