#pragma once

#include "common/lib/bytes.h"

#include <string>
#include <string_view>

namespace tarv_os {

// Two bytes a character, the low one first. A last byte alone is no character.
std::string utf16le_encode(std::u16string_view units);
std::u16string utf16le_decode(byte_view bytes);

} // namespace tarv_os
