#include "common/voip/alias_list.h"

#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(alias_list, returns_texts_and_ends_at_an_invalid_length) {
    packet list;
    alias_list_put_e164(list, "4711");
    alias_list_put_h323(list, "abc");
    alias_list_put_h323(list, {});
    EXPECT_EQ(hex(list.str()), "0000040034373131"
                               "01000600610062006300");
    EXPECT_EQ(alias_list_get(list, 1)->name(), u"abc");
    EXPECT_FALSE(alias_list_get(list, 2));

    EXPECT_EQ(alias_list_take_h323(list), "abc");
    EXPECT_EQ(hex(list.str()), "0000040034373131");
    EXPECT_EQ(alias_list_take_h323(list), "");
    EXPECT_EQ(alias_list_take_e164(list), "4711");
    EXPECT_FALSE(list);

    alias_list_put_h323(list, std::string(150, 'x'));
    EXPECT_EQ(alias_list_take_h323(list), std::string(127, 'x'));

    packet cut(bytes("0000 0100 31 0000 0500 3132"));
    EXPECT_FALSE(alias_list_get(cut, 1));
    EXPECT_EQ(alias_list_entries(cut).size(), 1u);
    EXPECT_EQ(alias_list_take_first(cut)->value, "1");
    EXPECT_FALSE(alias_list_take_first(cut));
}
