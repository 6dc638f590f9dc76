#include "common/lib/codec/uuid.h"

#include "common/lib/crypto/sha.h"
#include "common/lib/str.h"

namespace tarv_os {

guid uuid_from_text(std::string_view text) {
    static constexpr struct {
        size_t place, size;
        bool little_endian;
    } numbers[] = {{0, 4, true}, {4, 2, true}, {6, 2, true}, {8, 2, false}};
    guid id{};
    for (const auto& [place, size, little_endian] : numbers) {
        size_t end;
        const uint32_t value = str::to_unsigned(text, 16, &end);
        for (size_t i = 0; i < size; ++i)
            id[place + i] = static_cast<uint8_t>(value >> 8 * (little_endian ? i : size - 1 - i));
        text.remove_prefix(end);
        if (!text.starts_with('-'))
            return id;
        text.remove_prefix(1);
    }
    str::hex_to_bytes(text, std::span(id).subspan(10));
    return id;
}

std::string create_name_based_sha1_uuid(std::string_view namespace_text, std::string_view name) {
    sha1 digest;
    digest.update(uuid_from_text(namespace_text));
    digest.update(name);
    const std::array<uint8_t, sha1::size> h = digest.finish();
    return lib_string("%02X%02X%02X%02X-%02X%02X-%04X-%02X%02X-%.6H", h[3], h[2], h[1], h[0], h[5],
                      h[4], 0x5000 | (h[7] << 8 & 0xfff) | h[6], 0x80 | (h[8] & 0x3f), h[9],
                      &h[10]);
}

} // namespace tarv_os
