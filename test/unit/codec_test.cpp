#include "common/lib/codec.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(codec, base64) {
    const struct {
        std::string bytes, text;
    } cases[] = {{"", ""}, {"\xff", "/w=="}, {"\xff\xff", "//8="}, {"user:pw", "dXNlcjpwdw=="}};
    for (const auto& c : cases) {
        EXPECT_EQ(base64_encode(c.bytes), c.text);
        EXPECT_EQ(base64_decode(c.text), c.bytes);
    }
    EXPECT_EQ(base64_decode("QUJD QUJD"), "ABC");
    EXPECT_EQ(base64_decode("QUJDRA"), "ABC");
    EXPECT_EQ(base64_decode("QUJDREVG", 4), "ABCD");
    EXPECT_EQ(base64_decode_bounded("QUJDREVG", 4), "ABC");
    EXPECT_EQ(base64_decode("========"), "");
}

TEST(codec, crc32) {
    EXPECT_EQ(crc32(0, "123456789"), 0xcbf43926);
    EXPECT_EQ(crc32(crc32(0, "1234"), "56789"), 0xcbf43926);
}

TEST(codec, uuid) {
    EXPECT_EQ(create_name_based_sha1_uuid("6ba7b810-9dad-11d1-80b4-00c04fd430c8", "example.com"),
              "8DA348EC-0204-5DD0-AB19-d7631bd6ddc7");
    EXPECT_EQ(uuid_from_text("6ba7b810-9dad-1"), (guid{0x10, 0xb8, 0xa7, 0x6b, 0xad, 0x9d, 0x01}));
}
