#pragma once

#include "common/lib/bytes.h"

#include <string>
#include <string_view>

namespace tarv_os {

// UTF-16 with two bytes per unit, the low byte first. Decoding ignores a single byte at the end.
std::string utf16le_encode(std::u16string_view units);
std::u16string utf16le_decode(byte_view bytes);

} // namespace tarv_os
