#include "common/protocol/inet/ip4/admin/net_list.h"

namespace tarv_os {

std::optional<net_entry> read_net_entry(std::string_view item) {
    const std::vector<std::string_view> parts = str::split(item, ':');
    std::array<std::optional<ip4_addr>, 3> read;
    if (parts.size() > read.size())
        return {};
    for (size_t i = 0; i < parts.size(); ++i) {
        const str::ipv4_text found = str::to_ipv4(parts[i]);
        if (found.end != parts[i].size())
            return {};
        if (found.end)
            read[i] = ip4_addr::of(found.address);
    }
    return read[0] ? std::optional(net_entry{*read[0], read[1], read[2]}) : std::nullopt;
}

std::vector<net_entry> read_net_entries(str::view text) {
    std::vector<net_entry> entries;
    for (const std::string_view item : str::split(text))
        if (const std::optional<net_entry> entry = read_net_entry(item))
            entries.push_back(*entry);
    return entries;
}

void add_net_entries(xml_io& xml, xml_io::index parent, const char* name,
                     const std::vector<net_entry>& entries) {
    for (const net_entry& entry : entries) {
        const xml_io::index element = xml.add_tag(parent, name);
        xml.add_attrib(element, "addr", entry.addr.str());
        if (entry.mask)
            xml.add_attrib(element, "mask", entry.mask->str());
        if (entry.gateway)
            xml.add_attrib(element, "gw", entry.gateway->str());
    }
}

net_list::net_list(str::view text) {
    for (const net_entry& entry : read_net_entries(text))
        if (const ip4_addr net = entry.addr & entry.mask_or_host(); net && nets_.size() < most)
            nets_.push_back({net, entry.mask_or_host()});
}

bool net_list::contains(ip4_addr address) const {
    return std::ranges::any_of(
        nets_, [&](const net_entry& net) { return (address & *net.mask) == net.addr; });
}

std::string net_list::str() const {
    std::string text;
    for (const net_entry& net : nets_)
        text += lib_string("%s%A:%A", text.empty() ? "" : ",", net.addr.bytes(), net.mask->bytes());
    return text;
}

} // namespace tarv_os
