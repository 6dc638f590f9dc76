// Small codecs: base64, UTF-16 as bytes, CRC-32, name-based UUIDs, and conversions of single
// values.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/ip_addr.h"
#include "common/os/kernel.h"

#include <string>
#include <string_view>

namespace tarv_os {

std::string base64_encode(byte_view bytes);
// Ends at the first character outside the alphabet, or at the limit.
std::string base64_decode(std::string_view text, size_t limit = std::string_view::npos);
// The same without a part of a group when the limit is reached.
std::string base64_decode_bounded(std::string_view text, size_t limit);

// Two bytes a character, the low one first. A last byte alone is no character.
std::string utf16le_encode(std::u16string_view units);
std::u16string utf16le_decode(byte_view bytes);

// The checksum of IEEE 802.3. 0 starts one; the last result goes on with it.
uint32_t crc32(uint32_t crc, byte_view bytes);

// In the layout of a Microsoft GUID: the first three groups little-endian.
guid uuid_from_text(std::string_view text); // what is missing is zero
std::string create_name_based_sha1_uuid(std::string_view namespace_text, std::string_view name);

mac_addr
ip6_multicast_mac(const ip_addr& address); // the Ethernet address of an IPv6 multicast group

} // namespace tarv_os
