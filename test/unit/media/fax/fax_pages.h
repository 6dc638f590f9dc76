// Creates and reads pages and SFF documents for tests, without the code under test.
#pragma once

#include "test/unit/hex.h"
#include "test/unit/media/fax/far_fax.h"

namespace tarv_os {

// Returns a page whose rows all differ. Short runs of pixels give long codes.
inline far::page test_page(size_t height, size_t longest_run = 400) {
    far::page rows(height);
    uint32_t chance = static_cast<uint32_t>(height);
    for (far::row& row : rows) {
        for (bool black = false; row.size() < 1728; black = !black)
            row.append((chance = chance * 1664525 + 1013904223) / 65536 % longest_run,
                       black ? '#' : ' ');
        row.resize(1728);
    }
    return rows;
}

inline const std::string sff_start = bytes("53666666 01 00 0000 0200 1400 00000000 00000000");
inline const std::string sff_end = bytes("fe00");

inline std::string sff_page_header(int resolution = 1) {
    return bytes(lib_string("fe10 %02x 000000 c006 0000 00000000 00000000", resolution));
}

inline std::string sff_page_of(const far::page& rows, int resolution = 1) {
    std::string made = sff_page_header(resolution);
    for (const std::string& line : far::encode_lines(rows))
        // A line of more than 216 octets has its length in two further octets.
        made += (line.size() > 216 ? std::string{0, char(line.size()), char(line.size() >> 8)}
                                   : std::string{char(line.size())}) +
                line;
    return made;
}

// Returns no pages unless the document is complete.
inline std::vector<far::page> pages_of_sff(const std::string& file) {
    std::vector<std::vector<std::string>> pages;
    little_endian_reader in(file);
    uint8_t first = 0;
    byte_view code;
    for (in.skip(38); in.left().characters() != sff_end;) {
        uint16_t length = 0;
        if (!in.u8(first) || (first == 254 ? !in.skip(17) : pages.empty()))
            return {};
        if (first == 254)
            pages.emplace_back();
        else if ((first || in.u16(length)) && in.bytes(first ? first : length, code))
            pages.back().emplace_back(code.characters());
    }
    std::vector<far::page> decoded;
    for (const auto& lines : pages)
        decoded.push_back(far::decode_lines(lines, 1728));
    return decoded;
}

} // namespace tarv_os
