#pragma once

#include "common/lib/bytes.h"

namespace tarv_os {

// The checksum of IEEE 802.3. 0 starts one; the last result goes on with it.
uint32_t crc32(uint32_t crc, byte_view bytes);

} // namespace tarv_os
