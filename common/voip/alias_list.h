// Names and numbers of a registration, as a packet in events and configurations. Each entry has a
// 16-bit type, a 16-bit length and the value. An entry that exceeds the packet ends the list.
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

enum class alias_type : uint16_t { e164, h323 }; // a number, a name; a list may contain other types

struct alias_entry {
    alias_type type = alias_type::e164;
    std::string value; // as sent: digits, or a name in UTF-16

    static alias_entry of_name(std::u16string_view name);
    std::u16string name() const; // decodes the value of a name

    friend bool operator==(const alias_entry&, const alias_entry&) = default;
};

std::vector<alias_entry> alias_list_entries(const packet& list);
std::optional<alias_entry> alias_list_get(const packet& list, int n);

std::optional<alias_entry> alias_list_take_first(packet& list);
// Removes the first entry of that type and returns its text; empty if there is none.
std::string alias_list_take_h323(packet& list); // at most 127 characters
std::string alias_list_take_e164(packet& list); // at most 30 digits

void alias_list_put(packet& list, const alias_entry& entry);
void alias_list_put_h323(packet& list, const text& value);      // null adds no name
void alias_list_put_e164(packet& list, std::string_view value); // an empty text adds no number

} // namespace tarv_os
