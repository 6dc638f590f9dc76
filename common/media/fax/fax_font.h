// The font for the header line of fax pages.
#pragma once

#include <array>
#include <cstdint>

namespace tarv_os {

constexpr int fax_glyph_size = 16;                      // in both directions
using fax_glyph = std::array<uint16_t, fax_glyph_size>; // its rows; the lowest bit is leftmost

extern const std::array<fax_glyph, 256> fax_font; // Latin-1; what it lacks is blank

} // namespace tarv_os
