// The checks that every text from outside passes before it gets into a handset's record.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv_os {

// How far a check has read tells callers what is wrong.
struct dect_check {
    bool ok = false;
    unsigned count = 0;

    explicit operator bool() const { return ok; }
};

// Twelve digits, which may be followed by a check character; what passes is cut to the twelve.
// Count 12: an illegal character, 13: a wrong check character, 14: too long.
dect_check dect_ipei_check(std::string& ipei);
dect_check dect_cki_check(std::string_view cki); // exactly "0123", in lower case
dect_check dect_ac_check(std::string_view code); // at most 8 digits; count 9: too long

// The result of reading an IPEI from a field of an import file.
enum class ipei_field : uint8_t {
    ok = 0,
    too_long = 1,
    too_short = 2,
    illegal = 3,
    wrong_check = 4
};

// An empty field is fine and leaves the IPEI as it was.
ipei_field dect_read_ipei_field(std::string_view field, std::string& ipei);

} // namespace tarv_os
