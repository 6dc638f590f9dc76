// Alias lists contain the names and numbers of a registration, in the format of RAS events.
#pragma once

#include "common/lib/str.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

// Returns the alias as a number and as a name.
std::array<alias_entry, 2> sip_alias_spellings(str::view name_or_number);

// Creates a list with one entry: a number if the decoded user part of a URI is one, otherwise a
// name.
packet sip_aliases_of_user(str::view user);

// Returns an empty text if there is no number.
std::string sip_alias_first_number(const packet& aliases);
std::u16string sip_alias_first_name(const packet& aliases);
// Returns a party with the first number and the first name.
sig_party sip_party_from_aliases(const packet& aliases);

bool sip_aliases_contain(const packet& aliases, str::view name_or_number);
// True if `present` contains all entries of `wanted`. Also true if one of the lists is empty.
bool sip_alias_list_covers(const packet& wanted, const packet& present);
void sip_alias_list_merge(packet& into, const packet& from); // adds the missing entries to `into`

// Returns a text such as ",NAME:anna,NUMBER:12"
std::string sip_aliases_for_log(const packet& aliases);

} // namespace tarv_os
