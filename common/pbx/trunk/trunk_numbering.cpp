#include "common/pbx/trunk/trunk_numbering.h"

namespace tarv_os {
namespace {

void strip_beginning(party_number& number, std::string_view digits) {
    if (!digits.empty() && number.digits().starts_with(digits))
        number.strip_digits(static_cast<int>(digits.size()));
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
    const uint8_t type = number.type();
    if (type == party_number::international_type)
        number.prefix(intl);
    else if (type == party_number::national_type)
        number.prefix(intl + country);
    else if (type == party_number::subscriber_type)
        number.prefix(intl + country + area);
    number = number.of_unknown_type();
    // An empty international number matches, too. So with `ntl` alone, nothing is removed.
    const bool international = number.digits().starts_with(international_number());
    strip_beginning(number, international ? international_number() : national_number());
    return number;
}

party_number trunk_numbering::extension_to_line(party_number number) const {
    const std::string own = national_number();
    if (!own.empty()) // a caller from another line may have an international number
        number = number.of_unknown_type();
    number.prefix(own);
    return number;
}

} // namespace tarv_os
