#include "common/lib/asn1/ber_header.h"

#include <algorithm>
#include <array>

namespace tarv_os {

uint16_t ber_default_tag(asn1_type type) {
    switch (type) {
    case asn1_type::boolean:
        return 1;
    case asn1_type::integer:
    case asn1_type::int16:
        return 2;
    case asn1_type::bit_string:
        return 3;
    case asn1_type::octet_string:
    case asn1_type::raw:
        return 4;
    case asn1_type::null:
        return 5;
    case asn1_type::object_identifier:
        return 6;
    case asn1_type::enumerated:
        return 10;
    case asn1_type::sequence:
    case asn1_type::sequence_of:
        return 16 | ber_constructed;
    case asn1_type::set_of:
        return 17 | ber_constructed;
    case asn1_type::numeric_string:
        return 18;
    case asn1_type::ia5_string:
        return 22;
    case asn1_type::signed_integer:
    case asn1_type::extensible_integer:
    case asn1_type::int8:
    case asn1_type::octet_array:
    case asn1_type::word_string:
    case asn1_type::choice:
    case asn1_type::any:
    case asn1_type::shared:
    case asn1_type::unknown:
        return 0;
    }
    return 0;
}

uint16_t ber_tag_of(const asn1& type) {
    return type.tag() ? type.tag() : ber_default_tag(type.type());
}

bool ber_same_tag(uint16_t a, uint16_t b) {
    return ((a ^ b) & ~ber_constructed) == 0;
}

static uint16_t ber_read_tag(packet_asn1_in& in) {
    const uint32_t first = in.get_byte();
    uint32_t number = first & 0x1f;
    if (number == 0x1f) {
        number = 0;
        for (uint32_t octet = 0x80; octet & 0x80 && !in.failed();) {
            octet = in.get_byte();
            number = number << 7 | (octet & 0x7f);
            if (number > 0x1fff) // larger than any tag that we know
                in.fail();
        }
    }
    return static_cast<uint16_t>((first & 0xe0) << 8 | number);
}

static int ber_read_length(packet_asn1_in& in) {
    const int first = in.get_byte();
    if (first == 0x80)
        return ber_indefinite;
    int64_t length = first < 0x80 ? first : 0;
    for (int n = first - 0x80; n > 0 && length <= in.remaining(); --n)
        length = length << 8 | in.get_byte();
    if (length <= in.remaining())
        return static_cast<int>(length);
    in.fail();
    return 0;
}

ber_header ber_read_header(packet_asn1_in& in) {
    const uint16_t tag = ber_read_tag(in);
    return {tag, ber_read_length(in)};
}

void ber_insert_header(packet_asn1_out& out, int begin, uint16_t tag) {
    std::array<uint8_t, 8> octets;
    uint8_t* at = octets.data();
    const auto put = [&](uint32_t octet) { *at++ = static_cast<uint8_t>(octet); };
    const uint32_t leading = tag >> 8 & 0xe0;
    const uint32_t number = tag & 0x1fff;
    put(leading | std::min(number, 31u));
    if (number >= 128)
        put(number >> 7 | 0x80);
    if (number >= 31)
        put(number & 0x7f);
    const uint32_t length = out.length() - begin;
    const int n = out.octets_in(length);
    if (length >= 0x80)
        put(0x80 | n);
    for (int i = n; i > 0; --i)
        put(length >> 8 * (i - 1));
    out.insert(begin, {octets.data(), static_cast<size_t>(at - octets.data())});
}

void ber_skip(int length, packet_asn1_in& in) {
    if (length != ber_indefinite)
        return in.skip(length);
    for (int open = 1; open && !in.failed();) { // no recursion: a peer could overflow the stack
        const ber_header h = ber_read_header(in);
        if (h.length == ber_indefinite)
            ++open;
        else if (!h.tag && !h.length)
            --open;
        else
            in.skip(h.length);
    }
}

} // namespace tarv_os
