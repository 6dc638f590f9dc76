// Checks for texts from outside before they are stored in a handset's record.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace tarv_os {

constexpr size_t ipei_digits = 12; // without the check character

// An import reports these numbers as its first results.
enum class dect_check : uint8_t {
    ok = 0,
    too_long = 1,
    too_short = 2,
    illegal_character = 3,
    wrong_check_character = 4
};

// Accepts twelve digits and an optional check character, which it cuts off.
dect_check dect_ipei_check(std::string& ipei);
dect_check dect_cki_check(std::string_view cki); // exactly four digits 0-9 or a-f
dect_check dect_ac_check(std::string_view code); // at most 8 digits

// Reads an IPEI from a field of an import file. An empty field is valid and leaves `ipei`
// unchanged.
dect_check dect_read_ipei_field(std::string_view field, std::string& ipei);

} // namespace tarv_os
