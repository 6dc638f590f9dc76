#include "common/voip/alias_list.h"

#include "common/lib/codec/utf16.h"
#include "common/lib/str.h"

namespace tarv_os {

alias_entry alias_entry::of_name(std::u16string_view name) {
    return {alias_type::h323, utf16le_encode(name)};
}

std::u16string alias_entry::name() const {
    return utf16le_decode(value);
}

// The header of an entry. Its members are little-endian, as in memory.
struct alias_head {
    alias_type type;
    uint16_t length;
};

static std::optional<alias_entry> read_entry(const packet& list, packet_cursor& at) {
    alias_head head;
    if (list.read(at, &head, sizeof head) < static_cast<int>(sizeof head))
        return {};
    std::string value(head.length, '\0');
    if (list.read(at, value.data(), head.length) < head.length)
        return {};
    return alias_entry{head.type, std::move(value)};
}

std::vector<alias_entry> alias_list_entries(const packet& list) {
    std::vector<alias_entry> entries;
    for (packet_cursor at; std::optional<alias_entry> entry = read_entry(list, at);)
        entries.push_back(std::move(*entry));
    return entries;
}

std::optional<alias_entry> alias_list_take_first(packet& list) {
    packet_cursor at;
    std::optional<alias_entry> first = read_entry(list, at);
    if (first)
        list.drop_head(static_cast<int>(sizeof(alias_head) + first->value.size()));
    return first;
}

std::optional<alias_entry> alias_list_get(const packet& list, int n) {
    packet_cursor at;
    std::optional<alias_entry> entry = read_entry(list, at);
    for (; entry && n > 0; --n)
        entry = read_entry(list, at);
    return entry;
}

// Removes the entries of that type up to the first that gives a text, and returns that text.
template <class Convert>
static std::string take(packet& list, alias_type type, Convert convert) {
    std::string found;
    packet others;
    while (const std::optional<alias_entry> entry = alias_list_take_first(list)) {
        if (found.empty() && entry->type == type)
            found = convert(entry->value);
        else
            alias_list_put(others, *entry);
    }
    list = std::move(others);
    return found;
}

std::string alias_list_take_h323(packet& list) {
    return take(list, alias_type::h323, [](const std::string& value) {
        std::string text; // the low byte of each character
        for (size_t i = 0; i + 1 < value.size() && text.size() < 127; i += 2)
            text += value[i];
        return text;
    });
}

std::string alias_list_take_e164(packet& list) {
    return take(list, alias_type::e164,
                [](const std::string& value) { return value.substr(0, 30); });
}

void alias_list_put(packet& list, const alias_entry& entry) {
    const std::string_view value = std::string_view(entry.value).substr(0, UINT16_MAX);
    const alias_head head{entry.type, static_cast<uint16_t>(value.size())};
    list.put_tail(&head, sizeof head);
    list.put_tail(value);
}

void alias_list_put_h323(packet& list, const text& value) {
    if (!list)
        list = packet::empty_packet();
    if (!value)
        return;
    alias_list_put(list, alias_entry::of_name(str::utf8_to_ucs2(value, 256)));
}

void alias_list_put_e164(packet& list, std::string_view value) {
    if (!list)
        list = packet::empty_packet();
    if (!value.empty())
        alias_list_put(list, {alias_type::e164, std::string(value)});
}

} // namespace tarv_os
