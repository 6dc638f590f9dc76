// The font for the header line of fax pages.
#pragma once

#include <array>
#include <cstdint>

namespace tarv_os {

constexpr int fax_glyph_size = 16; // width and height
// One value per row; the lowest bit is the leftmost pixel.
using fax_glyph = std::array<uint16_t, fax_glyph_size>;

// Indexed by Latin-1 code; missing characters are blank.
extern const std::array<fax_glyph, 256> fax_font;

} // namespace tarv_os
