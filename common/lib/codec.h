// Small codecs: base64, CRC-32, name-based UUIDs.
#pragma once

#include "common/os/kernel.h"

#include <span>
#include <string>
#include <string_view>

namespace tarv_os {

inline std::span<const uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string base64_encode(std::span<const uint8_t> bytes);
inline std::string base64_encode(std::string_view bytes) {
    return base64_encode(bytes_of(bytes));
}

// Ends at the first character outside the alphabet, or at the limit.
std::string base64_decode(std::string_view text, size_t limit = std::string_view::npos);
// The same without a part of a group when the limit is reached.
std::string base64_decode_bounded(std::string_view text, size_t limit);

// The checksum of IEEE 802.3. 0 starts one; the last result goes on with it.
uint32_t crc32(uint32_t crc, std::span<const uint8_t> bytes);
inline uint32_t crc32(uint32_t crc, std::string_view bytes) {
    return crc32(crc, bytes_of(bytes));
}

// In the layout of a Microsoft GUID: the first three groups little-endian.
guid uuid_from_text(std::string_view text); // what is missing is zero
std::string create_name_based_sha1_uuid(std::string_view namespace_text, std::string_view name);

} // namespace tarv_os
