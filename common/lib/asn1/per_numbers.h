// Numbers and lengths in the Packed Encoding Rules.
#pragma once

#include "common/lib/asn1/descriptors.h"
#include "common/lib/asn1/streams.h"

namespace tarv_os {

// Reads a length, which takes one octet below 128, and two octets up to 16383. Longer values come
// in fragments, which our messages don't have.
int per_get_length(packet_asn1_in& in);
// Inserts the length at `position`.
void per_put_length(packet_asn1_out& out, int position, uint32_t length);

// Reads a length or a number of elements, in the form that the descriptor selects.
uint32_t per_get_number(packet_asn1_in& in, int form);
void per_put_number(packet_asn1_out& out, int form, uint32_t number);

// Reads the length of a string, which isn't encoded if the string has a fixed size.
int per_get_length(const asn1_string& type, packet_asn1_in& in);
void per_put_length(const asn1_string& type, int length, packet_asn1_out& out);

// An INTEGER of `width` bits, or in one of the other forms that asn1_int lists.
uint32_t per_get_integer(packet_asn1_in& in, int width);
void per_put_integer(packet_asn1_out& out, int width, uint32_t number);

// Reads the number of an extension: a 0 bit, then 6 bits. Our messages have at most 64 extensions.
int per_get_extension(packet_asn1_in& in);
void per_put_extension(packet_asn1_out& out, uint32_t number);

} // namespace tarv_os
