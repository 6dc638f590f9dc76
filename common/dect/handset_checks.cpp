#include "common/dect/handset_checks.h"

#include "common/lib/str.h"

namespace tarv_os {

constexpr unsigned ipei_digits = 12;
constexpr unsigned illegal_character = 12;

dect_check dect_ipei_check(std::string& ipei) {
    unsigned count = 0;
    uint32_t sum = 0; // sum of the digits, each multiplied by its position
    for (const char c : ipei) {
        if (str::is_digit(c) || c == '*') {
            ++count;
            if (count <= ipei_digits)
                sum += static_cast<uint32_t>(c - '0') * count;
            else if (count > ipei_digits + 1)
                return {false, count};
            else if ((c == '*' ? 10U : static_cast<uint32_t>(c - '0')) != sum % 11)
                return {false, count};
        } else if (count <= ipei_digits || !str::is_one_of(c, str::white_space)) {
            return {false, illegal_character};
        }
    }
    if (count < ipei_digits)
        return {false, count};
    ipei.resize(ipei_digits);
    return {true, count};
}

dect_check dect_cki_check(std::string_view cki) {
    constexpr unsigned digits = 4;
    for (const char c : cki.substr(0, digits))
        if (!str::is_digit(c) && (c < 'a' || c > 'f'))
            return {false, digits};
    const auto count = static_cast<unsigned>(std::min<size_t>(cki.size(), digits + 1));
    return {count == digits, count};
}

dect_check dect_ac_check(std::string_view code) {
    constexpr unsigned longest = 8;
    unsigned count = 0;
    for (const char c : code) {
        if (!str::is_digit(c))
            return {false, count};
        if (++count > longest)
            return {false, count};
    }
    return {true, count};
}

ipei_field dect_read_ipei_field(std::string_view field, std::string& ipei) {
    constexpr size_t longest = 255;
    std::string read(field.substr(0, std::min(field.find_first_of("\t;"), longest)));
    if (read.empty())
        return ipei_field::ok;
    const dect_check check = dect_ipei_check(read);
    if (check) {
        ipei = std::move(read);
        return ipei_field::ok;
    }
    switch (check.count) {
    case ipei_digits:
        return ipei_field::illegal;
    case ipei_digits + 1:
        return ipei_field::wrong_check;
    default:
        return check.count < ipei_digits ? ipei_field::too_short : ipei_field::too_long;
    }
}

} // namespace tarv_os
