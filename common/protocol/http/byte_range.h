// The bytes that a Range header asks for (RFC 2616, 14.35.1). Only its first range counts.
#pragma once

#include "common/lib/str.h"

namespace tarv_os {

struct byte_range {
    uint32_t first = 0;
    uint32_t last = UINT32_MAX; // last byte of the range; UINT32_MAX if the header omits it
    bool is_suffix = false;     // `last` counts bytes from the end of the file

    static std::optional<byte_range> read(std::string_view header) {
        header = str::after_prefix(header, "bytes=").value_or(header);
        std::string_view range = str::take_until(header, ",");
        if (!str::contains(range, "-"))
            return {};
        const std::string_view first = str::take_until(range, "-");
        const std::optional<uint32_t> last = str::to_decimal(range);
        return byte_range{str::to_unsigned(first, 10), last.value_or(UINT32_MAX),
                          first.empty() && last};
    }

    // The part of the range that a file of `size` bytes contains; empty if none.
    std::optional<byte_range> within(uint32_t size) const {
        if (first >= size || last < first || (is_suffix && !last))
            return {};
        if (is_suffix)
            return byte_range{size - std::min(last, size), size - 1};
        return byte_range{first, std::min(last, size - 1)};
    }
    uint32_t length() const { return last - first + 1; }
};

} // namespace tarv_os
