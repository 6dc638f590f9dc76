#include "common/protocol/inet/ip6/ip6_lists.h"

namespace tarv_os {

constexpr size_t most_list_items = 10;
constexpr size_t longest_list_item = 83; // length of a route with two full addresses

static str::ip_text read_with_prefix(str::view text) {
    return str::to_ip(text, str::ip_prefix::read);
}

static std::optional<ip6_list_entry> read_addr_item(std::string_view item) {
    const str::ip_text found = read_with_prefix(item);
    return found ? std::optional(ip6_list_entry{found.address, found.prefix}) : std::nullopt;
}

// Reads a route. Only ::/0 is accepted as a default route.
static std::optional<ip6_list_entry> read_route_item(std::string_view item) {
    const size_t at = item.find('@');
    const str::ip_text net = read_with_prefix(item.substr(0, at));
    const str::ip_text gateway = at == item.npos ? str::ip_text{} : str::to_ip(item.substr(at + 1));
    if (!net || !gateway)
        return {};
    const bool lacks_length = !net.prefix && !ip_addr_is_unspecified(net.address);
    return ip6_list_entry{net.address, lacks_length ? 128 : net.prefix, gateway.address};
}

static std::vector<ip6_list_entry> read_list(std::string_view text,
                                             std::optional<ip6_list_entry> read(std::string_view)) {
    std::vector<ip6_list_entry> list;
    while (!text.empty()) {
        const std::string_view item = str::take_until(text, ",");
        const auto entry = item.size() <= longest_list_item ? read(item) : std::nullopt;
        if (!entry || list.size() == most_list_items)
            return {};
        list.push_back(*entry);
    }
    return list;
}

std::vector<ip6_list_entry> read_ip6_addr_list(str::view text) {
    return read_list(text, read_addr_item);
}

std::vector<ip6_list_entry> read_ip6_route_list(str::view text) {
    return read_list(text, read_route_item);
}

// ---- Forms

// Calls `item` with the two fields of each row, and joins the results. The last row has the number
// 0.
template <class Item>
static std::string list_of_rows(arguments fields, const char* first, const char* second,
                                Item item) {
    std::string list;
    for (size_t row = 1; row <= most_list_items; ++row) {
        const auto field = [&](const char* name) {
            const std::string numbered = lib_string("%s%u", name, row % most_list_items);
            return str::url_decode(str::args_value(fields, numbered.c_str()), longest_list_item);
        };
        if (const std::string made = item(field(first), field(second)); !made.empty())
            list += (list.empty() ? "" : ",") + made;
    }
    return list;
}

std::string ip6_addr_list_of_form(arguments fields) {
    return list_of_rows(fields, "/a-a-", "/a-p-", [](str::view addr, str::view length) {
        const str::ip_text found = str::to_ip(addr);
        size_t end;
        const uint32_t bits = str::to_unsigned(length, 0, &end);
        const bool has_length = end == length.size() && bits >= 1 && bits <= 128;
        return found ? lib_string("%a/%i", found.address, has_length ? bits : 64) : "";
    });
}

std::string ip6_route_list_of_form(arguments fields) {
    return list_of_rows(fields, "/r-a-", "/r-g-", [](str::view prefix, str::view gateway) {
        const str::ip_text net = read_with_prefix(prefix), via = str::to_ip(gateway);
        const bool is_wrong = (!net && !prefix.empty()) || (!via && !gateway.empty());
        return !is_wrong && (net || via) // a mistyped net must not become a default route
                   ? lib_string("%a/%i@%a", net.address, net ? net.prefix : 0, via.address)
                   : "";
    });
}

} // namespace tarv_os
