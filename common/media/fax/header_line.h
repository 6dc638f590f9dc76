// The line at the top of each page that shows its sender and date.
#pragma once

#include "common/media/fax/fax_document.h"
#include "common/media/fax/t4.h"

namespace tarv_os {

struct header_line_values {
    const fax_identities& identities;
    uint32_t page = 0;  // counted from 1
    uint32_t pages = 0; // 0 if unknown
    uint32_t width = 0; // in pixels
};

// Replaces each field "$[-][width]letter" in the pattern by its value. Returns Latin-1.
std::string header_line_text(std::string_view pattern, const header_line_values& values);

t4_code header_line_row(std::string_view text, int row, uint32_t width);

} // namespace tarv_os
