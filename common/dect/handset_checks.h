// Checks for texts from outside before they are stored in a handset's record.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv_os {

// `count` shows which check has failed. Its values are listed at each function.
struct dect_check {
    bool ok = false;
    unsigned count = 0;

    explicit operator bool() const { return ok; }
};

// Accepts twelve digits and an optional check character, which it cuts off. `count` is 12 for an
// illegal character, 13 for a wrong check character, 14 if the text is too long.
dect_check dect_ipei_check(std::string& ipei);
dect_check dect_cki_check(std::string_view cki); // exactly four digits 0-9 or a-f
dect_check dect_ac_check(std::string_view code); // at most 8 digits; count 9: too long

// The result of reading an IPEI from a field of an import file.
enum class ipei_field : uint8_t {
    ok = 0,
    too_long = 1,
    too_short = 2,
    illegal = 3,
    wrong_check = 4
};

// An empty field is valid and leaves `ipei` unchanged.
ipei_field dect_read_ipei_field(std::string_view field, std::string& ipei);

} // namespace tarv_os
