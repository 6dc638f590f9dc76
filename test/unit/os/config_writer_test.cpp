#include "common/os/config_writer.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(config_writer, a_value_in_a_form_remains_one_word) {
    const std::pair<const char*, const char*> cases[] = {
        {"192.0.2.1%3A255.255.255.0%2Cx", "192.0.2.1:255.255.255.0,x"},
        {"a+b%20/trace", "a+b%20/trace"},
        {"1%0d%0Areset%09", "1%0D%0Areset%09"},
        {"%2Ftrace/2", "%2Ftrace/2"},
        {"\"a b\"", "%22a%20b%22"},
        {"%7Bx{%00%4", "%7Bx{%4"},
    };
    for (const auto& [submitted, word] : cases)
        EXPECT_EQ(config_line_value(submitted), word);
    EXPECT_EQ(config_line_word("a%41 b"), "a%41%20b");
}

TEST(config_writer, a_closed_store_does_not_block_later_forms) {
    serial module("MODULE"), requester("ADMIN");
    auto store = std::make_unique<serial>("STORE");
    config_writer writer;
    writer.write(module, &requester, {"change X0"}, store.get());
    EXPECT_TRUE(writer.busy());
    store.reset();
    EXPECT_FALSE(writer.busy());
    writer.write(module, &requester, {});
    EXPECT_FALSE(writer.count_result());
    EXPECT_TRUE(writer.count_result());
    serial_queue_run();
}
