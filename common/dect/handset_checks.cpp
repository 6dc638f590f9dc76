#include "common/dect/handset_checks.h"

#include "common/lib/str.h"

namespace tarv_os {

dect_check dect_ipei_check(std::string& ipei) {
    unsigned count = 0;
    uint32_t sum = 0; // sum of the digits, each multiplied by its position
    for (const char c : ipei) {
        if (str::is_digit(c) || c == '*') {
            ++count;
            if (count <= ipei_digits)
                sum += static_cast<uint32_t>(c - '0') * count;
            else if (count > ipei_digits + 1)
                return dect_check::too_long;
            else if ((c == '*' ? 10U : static_cast<uint32_t>(c - '0')) != sum % 11)
                return dect_check::wrong_check_character;
        } else if (count <= ipei_digits || !str::is_one_of(c, str::white_space)) {
            return dect_check::illegal_character;
        }
    }
    if (count < ipei_digits)
        return dect_check::too_short;
    ipei.resize(ipei_digits);
    return dect_check::ok;
}

dect_check dect_cki_check(std::string_view cki) {
    constexpr size_t digits = 4;
    for (const char c : cki.substr(0, digits))
        if (!str::is_digit(c) && (c < 'a' || c > 'f'))
            return dect_check::illegal_character;
    return cki.size() > digits   ? dect_check::too_long
           : cki.size() < digits ? dect_check::too_short
                                 : dect_check::ok;
}

dect_check dect_ac_check(std::string_view code) {
    constexpr unsigned longest = 8;
    unsigned count = 0;
    for (const char c : code) {
        if (!str::is_digit(c))
            return dect_check::illegal_character;
        if (++count > longest)
            return dect_check::too_long;
    }
    return dect_check::ok;
}

dect_check dect_read_ipei_field(std::string_view field, std::string& ipei) {
    constexpr size_t longest = 255;
    std::string read(field.substr(0, std::min(field.find_first_of("\t;"), longest)));
    if (read.empty())
        return dect_check::ok;
    const dect_check result = dect_ipei_check(read);
    if (result == dect_check::ok)
        ipei = std::move(read);
    return result;
}

} // namespace tarv_os
