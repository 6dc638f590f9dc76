#pragma once

#include "common/lib/bytes.h"

namespace tarv_os {

// The IEEE 802.3 checksum. `crc` is 0 for the first bytes, then the previous result.
uint32_t crc32(uint32_t crc, byte_view bytes);

} // namespace tarv_os
