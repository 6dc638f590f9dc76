#pragma once

#include "common/lib/bytes.h"

#include <string>
#include <string_view>

namespace tarv_os {

// Two bytes per unit, the low byte first. A single byte at the end is ignored.
std::string utf16le_encode(std::u16string_view units);
std::u16string utf16le_decode(byte_view bytes);

} // namespace tarv_os
