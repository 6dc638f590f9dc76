#include "common/lib/codec.h"

#include "common/lib/crypto/sha.h"
#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

// ---- Base64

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

// Hands over the bytes of each group of four characters until it is told to stop. Each '=' shortens
// its group and all later ones by a byte.
template <class Take>
static void base64_groups(std::string_view text, Take take) {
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
        if (!take(std::string_view(bytes, size)))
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

// ---- CRC-32

static constexpr auto crc32_table = [] {
    std::array<uint32_t, 256> table;
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit)
            value = value >> 1 ^ (value & 1 ? 0xedb88320 : 0);
        table[i] = value;
    }
    return table;
}();

uint32_t crc32(uint32_t crc, byte_view bytes) {
    crc = ~crc;
    for (const uint8_t byte : bytes)
        crc = crc >> 8 ^ crc32_table[(crc ^ byte) & 0xff];
    return ~crc;
}

// ---- UUIDs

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

std::string utf16le_encode(std::u16string_view units) {
    std::vector<uint8_t> bytes;
    for (little_endian_writer out(bytes); const char16_t unit : units)
        out.u16(unit);
    return {bytes.begin(), bytes.end()};
}

std::u16string utf16le_decode(byte_view bytes) {
    std::u16string units;
    little_endian_reader in(bytes);
    for (uint16_t unit = 0; in.u16(unit);)
        units += static_cast<char16_t>(unit);
    return units;
}

mac_addr ip6_multicast_mac(const ip_addr& address) {
    const uint8_t* group = address.v4_bytes();
    return {0x33, 0x33, group[0], group[1], group[2], group[3]};
}

} // namespace tarv_os
