#include "common/protocol/sip/message/sip_number.h"

#include "common/voip/alias_list.h"

namespace tarv_os {

// Returns the digits that fit into `size` bytes, after the length octet and `octets` further
// octets.
static std::string_view digits_that_fit(std::string_view text, size_t size, size_t octets) {
    // Limit of a number whose length is stored in one octet.
    constexpr size_t largest = 1 + UINT8_MAX;
    const size_t room = std::min(size, largest);
    return text.substr(text.starts_with('+'), room - std::min(room, 1 + octets));
}

bool sip_is_number(str::view text) {
    return !text.empty() && text.find_first_not_of("+1234567890*#") == text.npos;
}

party_number sip_text_to_q931(str::view text, size_t size) {
    return {text.starts_with('+') ? party_number::international : party_number::unknown,
            digits_that_fit(text, size, 1)};
}

party_number sip_digits_to_q931(str::view text, size_t size) {
    const party_number number = sip_text_to_q931(text, size);
    return number.digits().find_first_not_of("1234567890*#") == text.npos ? number : party_number();
}

party_number sip_digits_to_q931_presentation(str::view text, bool restricted, size_t size) {
    constexpr uint8_t presentation_allowed = 0x80, presentation_restricted = 0xa0;
    const std::string_view digits = digits_that_fit(text, size, 2);
    if (digits.empty() && !restricted)
        return {};
    std::vector<uint8_t> octets;
    byte_writer(octets)
        .u8(text.starts_with('+') ? party_number::international_type : party_number::unknown_type)
        .u8(restricted ? presentation_restricted : presentation_allowed)
        .bytes(digits);
    return party_number(octets);
}

std::string sip_q931_to_text(const party_number& number, size_t limit) {
    std::string text = number.type() == party_number::international_type ? "+" : "";
    text += number.digits();
    return str::copy(text, limit);
}

std::optional<std::string> sip_tlv_text(const packet& aliases, int n, size_t limit) {
    const auto alias = alias_list_get(aliases, n);
    if (!alias)
        return std::nullopt;
    if (alias->type != alias_type::h323)
        return str::copy(up_to_zero(alias->value), limit);
    return str::ucs2_to_utf8(alias->name(), limit);
}

} // namespace tarv_os
