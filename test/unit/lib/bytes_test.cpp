#include "common/lib/bytes.h"

#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

template <std::endian order>
static void expect_numbers_as(const char* digits) {
    std::vector<uint8_t> message;
    basic_byte_writer<order>(message).u16(0x0102).u24(0xff030405).u48(0x060708090a0b);
    EXPECT_EQ(hex(message), digits);

    for (size_t length = 0; length <= message.size(); ++length) {
        basic_byte_reader<order> in(byte_view(message).first(length));
        uint16_t a = 0;
        uint32_t b = 0;
        uint64_t c = 0;
        EXPECT_EQ(in.u16(a) && in.u24(b) && in.u48(c), length == 11);
        EXPECT_EQ(a, length < 2 ? 0 : 0x0102);
        EXPECT_EQ(b, length < 5 ? 0u : 0x030405);
        EXPECT_EQ(c, length < 11 ? 0u : 0x060708090a0b);
        EXPECT_EQ(length - in.left().size(), length < 2    ? 0u
                                             : length < 5  ? 2
                                             : length < 11 ? 5
                                                           : 11);
    }
}

TEST(bytes, numbers_in_either_byte_order_are_read_whole_or_not_at_all) {
    expect_numbers_as<std::endian::big>("0102030405060708090a0b");
    expect_numbers_as<std::endian::little>("02010504030b0a09080706");
}
