// Tags and lengths in the Basic Encoding Rules.
#pragma once

#include "common/lib/asn1/descriptors.h"
#include "common/lib/asn1/streams.h"

namespace tarv_os {

constexpr uint16_t ber_constructed = 0x2000; // tag bit of elements that contain others
constexpr int ber_indefinite = -1;           // length of contents that end with two zero octets

uint16_t ber_default_tag(asn1_type type); // 0 for types that don't occur in BER
uint16_t ber_tag_of(const asn1& type);
bool ber_same_tag(uint16_t a, uint16_t b); // compares two tags without the bit ber_constructed

struct ber_header {
    uint16_t tag;
    int length;
};
ber_header ber_read_header(packet_asn1_in& in);
// Inserts a header before the octet at `begin`.
void ber_insert_header(packet_asn1_out& out, int begin, uint16_t tag);

void ber_skip(int length, packet_asn1_in& in);

// Calls do_element(header) for each element of constructed contents.
template <class Element>
void ber_for_each(int length, packet_asn1_in& in, Element do_element) {
    const int end = in.position() + length;
    while (!in.failed() && (length == ber_indefinite || in.position() < end)) {
        const ber_header h = ber_read_header(in);
        if (length == ber_indefinite && !h.tag && !h.length)
            return;
        do_element(h);
    }
}

} // namespace tarv_os
