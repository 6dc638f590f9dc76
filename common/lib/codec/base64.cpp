#include "common/lib/codec/base64.h"

#include <algorithm>
#include <array>

namespace tarv_os {

static constexpr char base64_alphabet[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

static constexpr auto base64_values = [] {
    std::array<int8_t, 256> values;
    values.fill(-1);
    for (int8_t i = 0; i < 64; ++i)
        values[base64_alphabet[i]] = i;
    return values;
}();

std::string base64_encode(byte_view bytes) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (size_t i = 0; i < bytes.size(); i += 3) {
        const size_t n = std::min<size_t>(bytes.size() - i, 3);
        uint32_t group = 0;
        for (size_t j = 0; j < 3; ++j)
            group = group << 8 | (j < n ? bytes[i + j] : 0);
        for (size_t j = 0; j < 4; ++j)
            text += j > n ? '=' : base64_alphabet[group >> (18 - 6 * j) & 63];
    }
    return text;
}

// Passes the bytes of each group of four characters to use(), until it returns false. Each '='
// shortens its own group and all later ones by a byte.
template <class Use>
static void base64_groups(std::string_view text, Use use) {
    uint32_t group = 0;
    int characters = 0;
    size_t size = 3;
    for (const char c : text) {
        const int value = base64_values[static_cast<uint8_t>(c)];
        if (value < 0 && c != '=')
            return;
        size -= c == '=' && size;
        group = group << 6 | (c == '=' ? 0 : value);
        if (++characters % 4)
            continue;
        const char bytes[] = {static_cast<char>(group >> 16), static_cast<char>(group >> 8),
                              static_cast<char>(group)};
        if (!use(std::string_view(bytes, size)))
            return;
    }
}

std::string base64_decode(std::string_view text, size_t limit) {
    std::string bytes;
    base64_groups(text, [&](std::string_view group) {
        bytes += group.substr(0, limit - bytes.size());
        return bytes.size() < limit;
    });
    return bytes;
}

std::string base64_decode_bounded(std::string_view text, size_t limit) {
    std::string bytes;
    base64_groups(text, [&](std::string_view group) {
        const bool fits = group.size() <= limit - bytes.size();
        if (fits)
            bytes += group;
        return fits;
    });
    return bytes;
}

} // namespace tarv_os
