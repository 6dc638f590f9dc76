// Checks that apply to messages of both encodings.
#pragma once

#include "common/lib/asn1/codec.h"
#include "test/unit/hex.h"

#include <functional>
#include <gtest/gtest.h>

namespace tarv_os {

template <class Context>
packet encode(Context& context, const asn1& type) {
    packet message;
    packet_asn1_out out(message);
    context.write(type, out);
    return message;
}

// Returns false for a malformed message.
template <class Context>
bool decode(Context& context, const asn1& type, const packet& message) {
    packet_asn1_in in(message);
    context.read(type, in);
    return !in.failed();
}

// `put` sets the values, and `octets` is their encoding. Values decoded from it must encode to the
// same octets.
template <class Context>
struct message_case {
    const asn1& type;
    std::function<void(Context&)> put;
    std::string octets;
};

template <class Context>
void expect_messages(std::initializer_list<message_case<Context>> cases) {
    for (const auto& c : cases) {
        Context writing(20, 500), reading(20, 500);
        c.put(writing);
        EXPECT_EQ(hex(encode(writing, c.type).str()), c.octets);
        EXPECT_TRUE(decode(reading, c.type, packet(bytes(c.octets)))) << c.octets;
        EXPECT_EQ(hex(encode(reading, c.type).str()), c.octets);
    }
}

struct number_case {
    const asn1& type;
    int32_t value;
    const char* octets;
};

template <class Context>
void expect_numbers(std::initializer_list<number_case> cases) {
    for (const auto& c : cases) {
        Context writing(1, 0), reading(1, 0);
        c.type.put_int(writing, c.value);
        EXPECT_EQ(hex(encode(writing, c.type).str()), c.octets) << c.value;
        EXPECT_TRUE(decode(reading, c.type, packet(bytes(c.octets)))) << c.octets;
        EXPECT_EQ(c.type.get_int(reading), c.value) << c.octets;
    }
}

// A truncated message must count as malformed. A message with one changed bit may decode to other
// values, which must then encode to the same bytes again.
template <class Context>
void expect_robust(const asn1& type, const packet& message) {
    for (int n = 0; n < message.length(); ++n) {
        Context context(100, 1000);
        EXPECT_FALSE(decode(context, type, message.copy_head(n))) << "cut behind " << n;
    }
    for (int bit = 0; bit < 8 * message.length(); ++bit) {
        std::string octets = message.str();
        octets[bit / 8] ^= 0x80 >> bit % 8;
        Context first(100, 1000), second(100, 1000);
        const packet other = decode(first, type, packet(octets)) ? encode(first, type) : packet();
        if (!other || !decode(second, type, other))
            continue;
        EXPECT_TRUE(encode(second, type).equal(other)) << "bit " << bit;
    }
}

} // namespace tarv_os
