#include "common/lib/asn1/per_numbers.h"

#include <algorithm>

namespace tarv_os {

int per_get_length(packet_asn1_in& in) {
    const uint32_t first = in.get_number(1);
    if (first < 0x80)
        return static_cast<int>(first);
    const uint32_t second = in.get_byte();
    if (first < 0xc0)
        return static_cast<int>((first & 0x3f) << 8 | second);
    in.fail(); // fragments, which our messages don't have
    return 0;
}

void per_put_length(packet_asn1_out& out, int position, uint32_t length) {
    if (length >= 0x4000)
        return out.fail();
    const uint8_t octets[] = {static_cast<uint8_t>(length >> 8 | 0x80),
                              static_cast<uint8_t>(length)};
    out.insert(position, length < 0x80 ? byte_view(&octets[1], 1) : byte_view(octets));
}

uint32_t per_get_number(packet_asn1_in& in, int form) {
    if (form == 0)
        return per_get_length(in);
    if (form <= 8)
        return in.get_bits(form);
    if (form == 9)
        return in.get_number(1);
    if (form == 16)
        return in.get_number(2);
    return in.get_number(static_cast<int>(in.get_bits(2)) + 1);
}

void per_put_number(packet_asn1_out& out, int form, uint32_t number) {
    if (form > 0 && form <= 8)
        return out.put_bits(number, form);
    if (form == 0 || form == 9 || form == 16)
        out.align();
    if (form == 0)
        return per_put_length(out, out.length(), number);
    if (form == 9 || form == 16)
        return out.put_bits(number, form == 9 ? 8 : 16);
    const int n = out.octets_in(number);
    out.put_bits(n - 1, 2);
    out.put_number(number, n);
}

int per_get_length(const asn1_string& type, packet_asn1_in& in) {
    if (type.has_fixed_size())
        return type.lower;
    const uint32_t more = per_get_number(in, type.length_form);
    return type.lower + static_cast<int>(std::min(more, 0xffffu)); // no context holds more
}

void per_put_length(const asn1_string& type, int length, packet_asn1_out& out) {
    if (!type.has_fixed_size())
        return per_put_number(out, type.length_form, length - type.lower);
    if (length != type.lower)
        out.fail();
}

uint32_t per_get_integer(packet_asn1_in& in, int width) {
    if (width)
        return per_get_number(in, width > 8 && width <= 16 ? 16 : width);
    const uint32_t n = in.get_number(1);
    return in.get_number(static_cast<int>(n));
}

void per_put_integer(packet_asn1_out& out, int width, uint32_t number) {
    if (width)
        return per_put_number(out, width > 8 && width <= 16 ? 16 : width, number);
    const int n = out.octets_in(number);
    out.put_number(n, 1);
    out.put_number(number, n);
}

int per_get_extension(packet_asn1_in& in) {
    if (in.get_bit())
        in.fail();
    return static_cast<int>(in.get_bits(6));
}

void per_put_extension(packet_asn1_out& out, uint32_t number) {
    out.put_bit(false);
    out.put_bits(number, 6);
}

} // namespace tarv_os
