#include "common/protocol/sip/provider/sip_aliases.h"

#include "common/protocol/sip/message/sip_number.h"

#include <algorithm>

namespace tarv_os {

constexpr size_t max_alias_name = 128;

static bool has_alias(const std::vector<alias_entry>& entries, const alias_entry& wanted) {
    return std::ranges::find(entries, wanted) != entries.end();
}

// Returns an empty entry if there is none.
static alias_entry first_alias(const packet& aliases, alias_type type) {
    for (const alias_entry& entry : alias_list_entries(aliases))
        if (entry.type == type)
            return entry;
    return {};
}

std::array<alias_entry, 2> sip_alias_spellings(str::view name_or_number) {
    return {{{alias_type::e164, std::string(name_or_number)},
             alias_entry::of_name(str::utf8_to_ucs2(name_or_number, max_alias_name))}};
}

packet sip_aliases_of_user(str::view user) {
    packet aliases;
    if (user.empty() || sip_is_number(user))
        alias_list_put(aliases, {alias_type::e164, std::string(user)});
    else
        alias_list_put(aliases, alias_entry::of_name(str::utf8_to_ucs2(user, max_alias_name)));
    return aliases;
}

std::string sip_alias_first_number(const packet& aliases) {
    return first_alias(aliases, alias_type::e164).value;
}

std::u16string sip_alias_first_name(const packet& aliases) {
    return first_alias(aliases, alias_type::h323).name();
}

sig_party sip_party_from_aliases(const packet& aliases) {
    const std::string number = sip_alias_first_number(aliases);
    const std::u16string name = sip_alias_first_name(aliases);
    return {.number = number.empty() ? party_number() : sip_digits_to_q931(number),
            .name = name.empty() ? ucs2_text() : ucs2_text(name)};
}

bool sip_aliases_contain(const packet& aliases, str::view name_or_number) {
    const std::vector<alias_entry> entries = alias_list_entries(aliases);
    return !name_or_number.empty() &&
           std::ranges::any_of(sip_alias_spellings(name_or_number), [&](const alias_entry& wanted) {
               return has_alias(entries, wanted);
           });
}

bool sip_alias_list_covers(const packet& wanted, const packet& present) {
    const std::vector<alias_entry> entries = alias_list_entries(present);
    return !present ||
           std::ranges::all_of(alias_list_entries(wanted),
                               [&](const alias_entry& each) { return has_alias(entries, each); });
}

void sip_alias_list_merge(packet& into, const packet& from) {
    std::vector<alias_entry> entries = alias_list_entries(into);
    for (const alias_entry& added : alias_list_entries(from)) {
        if (has_alias(entries, added))
            continue;
        alias_list_put(into, added);
        entries.push_back(added);
    }
}

std::string sip_aliases_for_log(const packet& aliases) {
    std::string line;
    for (const alias_entry& entry : alias_list_entries(aliases)) {
        if (entry.type == alias_type::h323)
            line += lib_string(",NAME:%S", entry.name());
        else if (entry.type == alias_type::e164)
            line += ",NUMBER:" + entry.value;
    }
    return line;
}

} // namespace tarv_os
