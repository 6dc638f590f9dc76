// The bytes that a Range header asks for (RFC 2616, 14.35.1). Only its first range counts.
#pragma once

#include "common/lib/str.h"

namespace tarv_os {

struct byte_range {
    uint32_t first = 0; // also where the header leaves it out
    uint32_t last = UINT32_MAX;

    static std::optional<byte_range> read(std::string_view header) {
        header = str::after_prefix(header, "bytes=").value_or(header);
        std::string_view range = str::take_until(header, ",");
        if (!str::contains(range, "-"))
            return {};
        const uint32_t first = str::to_unsigned(str::take_until(range, "-"), 10);
        return byte_range{first, str::to_decimal(range).value_or(UINT32_MAX)};
    }

    // What a file of that size has of it; none for nothing.
    std::optional<byte_range> within(uint32_t size) const {
        if (first >= size || last < first)
            return {};
        return byte_range{first, std::min(last, size - 1)};
    }
    uint32_t length() const { return last - first + 1; }
};

} // namespace tarv_os
