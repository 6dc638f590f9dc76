#include "common/lib/codec/base64.h"
#include "common/lib/codec/crc32.h"
#include "common/lib/codec/uuid.h"

#include "common/lib/oid.h"
#include "common/lib/str.h"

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

TEST(codec, object_identifiers) {
    const struct {
        oid made;
        std::vector<uint8_t> contents;
        std::vector<uint32_t> arcs;
    } cases[] = {
        {oid_make(1, 3, 6, 1), {0x2b, 6, 1}, {1, 3, 6, 1}},
        {oid_make(1, 3, 6, 1, 4, 1, 66000),
         {0x2b, 6, 1, 4, 1, 0x84, 0x83, 0x50},
         {1, 3, 6, 1, 4, 1, 66000}},
        {oid_make(2, 20, 300), {100, 0x82, 0x2c}, {2, 20, 300}},
        {oid_make(2, UINT32_MAX), {0x90, 0x80, 0x80, 0x80, 0x4f}, {2, UINT32_MAX}},
        {oid{}, {}, {}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(std::vector(c.made.view().begin(), c.made.view().end()), c.contents);
        EXPECT_EQ(c.made.decode(), c.arcs);
    }
    const oid mib = oid_make(1, 3, 6, 1, 2, 1);
    EXPECT_EQ(oid_make(1, 3, 6, 1, 2, 1, 7, 300).match_prefix(mib),
              (std::vector<uint32_t>{7, 300}));
    EXPECT_TRUE(mib.match_prefix(mib).empty());

    const std::vector<uint32_t> too_long(40, 1);
    oid refused = mib;
    EXPECT_FALSE(refused.set(too_long));
    EXPECT_EQ(refused.length, 0);
}
