#pragma once

#include "common/lib/bytes.h"

namespace tarv_os {

// The IEEE 802.3 checksum. Start with 0, and continue with the last result.
uint32_t crc32(uint32_t crc, byte_view bytes);

} // namespace tarv_os
