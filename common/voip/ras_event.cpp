#include "common/voip/ras_event.h"

#include "common/lib/str.h"

namespace tarv_os {

void ras_event_discovery::trace(trace_text& out) const {
    out.print("RAS_DISCOVERY, ip=%a", addr);
}

void ras_event_registration::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION(%#a:%u)%s%s", addr, port, verify ? " verify" : "", v6 ? " v6" : "");
}

void ras_event_registration_confirm::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION_CONFIRM %s", verify ? "verify" : "");
}

void ras_event_registration_reject::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION_REJECT %sreason=0x%x", verify ? "verify " : "", reason);
}

void ras_event_unregistration::trace(trace_text& out) const {
    out.print("RAS_UNREGISTRATION(%#a:%u)", addr, port);
}

void ras_event_registration_up::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION_UP%s", v6 ? " v6" : "");
}

void ras_event_registration_down::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION_DOWN reason=0x%x", reason);
}

// ---- Alias lists

// Numbers and characters are little-endian, as they are in memory.
struct alias_head {
    uint16_t type;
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

// The text that the first entry of the type gives; entries that give none leave the list too.
template <class Convert>
static std::string take(packet& list, alias_type type, Convert convert) {
    std::string found;
    packet others;
    while (const std::optional<alias_entry> entry = alias_list_take_first(list)) {
        if (found.empty() && entry->type == static_cast<uint16_t>(type))
            found = convert(entry->value);
        else
            alias_list_put(others, entry->type, entry->value);
    }
    list = std::move(others);
    return found;
}

std::string alias_list_take_h323(packet& list) {
    return take(list, alias_type::h323, [](const std::string& value) {
        std::string text; // of the low bytes
        for (size_t i = 0; i + 1 < value.size() && text.size() < 127; i += 2)
            text += value[i];
        return text;
    });
}

std::string alias_list_take_e164(packet& list) {
    return take(list, alias_type::e164,
                [](const std::string& value) { return value.substr(0, 30); });
}

void alias_list_put(packet& list, uint16_t type, std::string_view value) {
    value = value.substr(0, UINT16_MAX);
    const alias_head head{type, static_cast<uint16_t>(value.size())};
    list.put_tail(&head, sizeof head);
    list.put_tail(value);
}

void alias_list_put_h323(packet& list, const text& value) {
    if (!list)
        list = packet::empty_packet();
    if (!value)
        return;
    const std::u16string units = str::utf8_to_ucs2(value, 256);
    alias_list_put(list, static_cast<uint16_t>(alias_type::h323),
                   {reinterpret_cast<const char*>(units.data()), 2 * units.size()});
}

void alias_list_put_e164(packet& list, std::string_view value) {
    if (!list)
        list = packet::empty_packet();
    if (!value.empty())
        alias_list_put(list, static_cast<uint16_t>(alias_type::e164), value);
}

} // namespace tarv_os
