// Alias lists: the names and numbers of a registration, in the form in which RAS events carry them.
#pragma once

#include "common/lib/str.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

std::array<alias_entry, 2> sip_alias_spellings(str::view name_or_number); // as number and as name

// A list of one entry: a number when the decoded user part of a URI is one, else a name.
packet sip_aliases_of_user(str::view user);

std::string sip_alias_first_number(const packet& aliases); // empty for none
std::u16string sip_alias_first_name(const packet& aliases);
sig_party sip_party_from_aliases(const packet& aliases); // the first number and the first name

bool sip_aliases_contain(const packet& aliases, str::view name_or_number);
bool sip_alias_list_covers(const packet& wanted, const packet& present); // true if one is empty
void sip_alias_list_merge(packet& into, const packet& from);             // adds missing entries

std::string sip_aliases_for_log(const packet& aliases); // ",NAME:anna,NUMBER:12"

} // namespace tarv_os
