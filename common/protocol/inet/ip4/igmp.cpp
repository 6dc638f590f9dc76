#include "common/protocol/inet/ip4/igmp.h"

#include "common/protocol/inet/core/checksum.h"
#include "common/protocol/inet/core/icmp_header.h"
#include "common/protocol/inet/core/packet_head.h"
#include "common/protocol/inet/ip4/ethernet/ethif.h"

namespace tarv_os {

constexpr ip4_addr all_routers_group{0xe0000002};

void ip4_groups::join(ip4_addr address) {
    auto& group = groups_[address];
    if (!group) {
        group = std::make_unique<ip_group>();
        report(address, *group);
    }
    ++group->joins;
}

void ip4_groups::leave(ip4_addr address) {
    const auto found = groups_.find(address);
    if (found == groups_.end() || --found->second->joins)
        return;
    send(message::leave, address, *found->second);
    groups_.erase(found);
}

void ip4_groups::every_second() {
    for (const auto& [address, group] : groups_)
        if (!--group->seconds_to_report)
            report(address, *group);
}

void ip4_groups::report(ip4_addr address, ip_group& group) {
    send(message::report, address, group);
    group.seconds_to_report = ++group.reports < 4 ? 2 * group.reports : 10;
}

void ip4_groups::send(message type, ip4_addr address, ip_group& group) {
    const bool member = type == message::report;
    const ip4_addr dst = member ? address : all_routers_group;
    packet bytes; // laid out like a message of ICMP
    put_header(bytes, icmp_header{static_cast<uint8_t>(type), 0, address.value});
    store_checksum(bytes, icmp_header::checksum_offset, internet_checksum(bytes));
    for (ethif* lan : interfaces_.lans()) {
        const bool serves =
            lan->connected() && lan->ip.addr() && lan->multicast() != multicast_mode::off;
        if (member && serves && group.in_filters.insert(lan->index).second)
            lan->receive_group(address.multicast_mac(), true);
        else if (!member && group.in_filters.erase(lan->index))
            lan->receive_group(address.multicast_mac(), false);
        if (!serves)
            continue;
        ip4_header header = output_.make_header(
            {0, lan->ip.addr().mapped(), dst.mapped(), ip_protocol::igmp, 1, ip_priority_top});
        header.options = {0x94, 0x04, 0x00, 0x00}; // router alert, RFC 2113
        output_.send_via(*lan, dst, std::move(header), bytes, ip_priority_top);
    }
}

} // namespace tarv_os
