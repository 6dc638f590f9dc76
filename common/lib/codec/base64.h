#pragma once

#include "common/lib/bytes.h"

#include <string>
#include <string_view>

namespace tarv_os {

std::string base64_encode(byte_view bytes);
// Decodes up to the first character outside the alphabet, and returns at most `limit` bytes.
std::string base64_decode(std::string_view text, size_t limit = std::string_view::npos);
// Like base64_decode(), but leaves out a group of characters that would exceed the limit.
std::string base64_decode_bounded(std::string_view text, size_t limit);

} // namespace tarv_os
