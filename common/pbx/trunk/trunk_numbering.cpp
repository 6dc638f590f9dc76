#include "common/pbx/trunk/trunk_numbering.h"

#include <vector>

namespace tarv_os {
namespace {

// Bits of octet 3 that hold the type of number (Q.931, section 4.5.8).
constexpr uint8_t type_of_number = 0x70;
constexpr uint8_t type_international = 0x10;
constexpr uint8_t type_national = 0x20;
constexpr uint8_t type_subscriber = 0x40;

void strip_beginning(party_number& number, std::string_view digits) {
    if (!digits.empty() && number.digits().starts_with(digits))
        number.strip_digits(static_cast<int>(digits.size()));
}

party_number of_unknown_type(const party_number& number) {
    std::vector<uint8_t> bytes(number.view().begin(), number.view().end());
    if (!bytes.empty())
        bytes.front() &= ~type_of_number;
    return party_number(bytes);
}

} // namespace

party_number trunk_numbering::public_from_line(party_number number, std::string_view access) const {
    strip_beginning(number, public_prefix);
    number.prefix(access);
    return number;
}

party_number trunk_numbering::public_to_line(party_number number, std::string_view access) const {
    strip_beginning(number, access);
    number.prefix(public_prefix);
    return number;
}

party_number trunk_numbering::extension_from_line(party_number number) const {
    if (international_number().empty() && ntl.empty())
        return number;
    const uint8_t type = number.octet3() & type_of_number;
    if (type == type_international)
        number.prefix(intl);
    else if (type == type_national)
        number.prefix(intl + country);
    else if (type == type_subscriber)
        number.prefix(intl + country + area);
    number = of_unknown_type(number);
    // An empty international number matches, too. So with `ntl` alone, nothing is removed.
    const bool international = number.digits().starts_with(international_number());
    strip_beginning(number, international ? international_number() : national_number());
    return number;
}

party_number trunk_numbering::extension_to_line(party_number number) const {
    number.prefix(national_number());
    return number;
}

} // namespace tarv_os
