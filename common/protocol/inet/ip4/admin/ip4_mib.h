// Serves MIB-II (RFC 1213) for the IPv4 stack to the SNMP agent. All of it is read-only.
#pragma once

#include "common/protocol/inet/core/ip_user.h"
#include "common/protocol/inet/ip4/ip4_counters.h"
#include "common/protocol/inet/ip4/route_table.h"

namespace tarv_os {

class ip4_mib {
public:
    ip4_mib(serial& stack, serial* agent, const interface_table& interfaces,
            const route_table& routes, const ip4_counters& counters, const ip_layers& layers);

    void register_all();
    bool answer(serial* sender, event& e); // false if the event isn't an SNMP request
    void interface_attached(const netif& interface);

private:
    using row = mib2_table::row;

    void on_get(mib_event_get& e, serial* sender);
    void on_getnext(mib_event_getnext& e, serial* sender);
    void on_set(mib_event_set& e, serial* sender);
    std::optional<mib_binding> lookup(const mib_request& request);
    void send_trap(uint32_t specific, int if_num);

    netif* interface_in(const row& index, size_t size) const;
    std::optional<row> next_interface(const row& after) const;
    std::optional<row> next_address(const row& after) const;
    std::optional<row> next_route(const row& after) const;
    std::optional<row> next_neighbour(const row& after) const;
    std::optional<mib_var> interface_cell(const mib_cell& cell) const;
    std::optional<mib_var> address_cell(const mib_cell& cell) const;
    std::optional<mib_var> route_cell(const mib_cell& cell) const;
    std::optional<mib_var> neighbour_cell(const mib_cell& cell) const;

    serial& stack_;
    serial_ref agent_;
    const interface_table& interfaces_;
    const route_table& routes_;
    const ip4_counters& counters_;
    const ip_layers& layers_;

    mib2_scalars if_number_{mib2_group::interfaces, 1, 1, {{1, mib_type::integer}}};
    mib2_scalars routing_discards_{mib2_group::ip, 23, 23};
    mib2_table if_table_, address_table_, route_table_, neighbour_table_;
};

} // namespace tarv_os
