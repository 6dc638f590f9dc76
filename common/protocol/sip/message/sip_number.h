// Converts telephone numbers and names between SIP texts and the forms of the call layer.
//
// `size` is the room for a party number with its length octet. Digits beyond it are cut.
#pragma once

#include "common/lib/packet.h"
#include "common/lib/str.h"
#include "common/voip/party.h"

namespace tarv_os {

constexpr size_t sip_number_size = 64;

// True if the text isn't empty and contains only digits, '+', '*' and '#'.
bool sip_is_number(str::view text);

// A leading '+' makes the number international. Returns none if there are other characters than
// digits, '*' and '#'.
party_number sip_digits_to_q931(str::view text, size_t size = sip_number_size);
// Like sip_digits_to_q931(), but accepts all characters.
party_number sip_text_to_q931(str::view text, size_t size = sip_number_size);
// Adds a presentation octet, and accepts all characters. Returns none if the text is empty and not
// restricted.
party_number sip_digits_to_q931_presentation(str::view text, bool restricted,
                                             size_t size = sip_number_size);

// Returns the digits, with '+' if the number is international.
std::string sip_q931_to_text(const party_number& number, size_t limit = str::no_limit);

// Returns the n-th number or name of an alias list in UTF-8, or none if the list is shorter.
std::optional<std::string> sip_tlv_text(const packet& aliases, int n, size_t limit = str::no_limit);

} // namespace tarv_os
