// Lists of networks and routes, in the format of options: "ADDR[:MASK[:GATEWAY]],...".
#pragma once

#include "common/lib/document/xml.h"
#include "common/protocol/inet/ip4/ip4_addr.h"

namespace tarv_os {

struct net_entry {
    ip4_addr addr;
    std::optional<ip4_addr> mask;
    std::optional<ip4_addr> gateway;

    ip4_addr mask_or_host() const { return mask.value_or(ip4_all_ones); }
};

std::optional<net_entry> read_net_entry(std::string_view item);
std::vector<net_entry> read_net_entries(str::view text); // skips invalid entries

// Adds a child with that name for each entry, with the attributes "addr", "mask" and "gw" if set.
void add_net_entries(xml_io& xml, xml_io::index parent, const char* name,
                     const std::vector<net_entry>& entries);

class net_list {
public:
    static constexpr size_t most = 16;

    net_list() = default;
    explicit net_list(str::view text);

    bool contains(ip4_addr address) const;
    const std::vector<net_entry>& entries() const { return nets_; }
    std::string str() const;

private:
    std::vector<net_entry> nets_; // networks with their masks; host bits are cleared
};

} // namespace tarv_os
