// Identifiers as plain bytes.
#pragma once

#include <array>
#include <cstdint>

namespace tarv_os {

using guid = std::array<uint8_t, 16>;
using mac_addr = std::array<uint8_t, 6>;

} // namespace tarv_os
