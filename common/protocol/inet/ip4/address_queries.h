// Answers questions from users of the IPv4 stack about its addresses and routes.
#pragma once

#include "common/protocol/inet/ip4/admin/net_list.h"
#include "common/protocol/inet/ip4/route_table.h"
#include "common/protocol/inet/ip_event.h"

namespace tarv_os {

class address_queries {
public:
    address_queries(serial& stack, const interface_table& interfaces, const route_table& routes)
        : stack_(stack), interfaces_(interfaces), routes_(routes) {}

    bool answer(serial* asker, event& e); // false if the event isn't such a question

    std::optional<ip_route_info> rt_info(ip4_addr destination) const;
    ip_if_info get_if(std::string_view name, ip4_addr address) const;
    bool reachable_elsewhere(int if_num, ip4_addr address) const;
    ip4_addr other_if_value(int except_if) const;

    net_list local_nets;
    net_list private_nets;

private:
    using local_addr_result = socket_event_get_local_addr_result;

    void on_check_local(socket_event_addr_check_local& e, serial*);
    void on_check_private(socket_event_addr_check_private& e, serial*);
    void on_check_local_host(socket_event_addr_check_local_host& e, serial*);
    void on_route_query(socket_event_route_query& e, serial*);
    void on_probe(socket_event_if_probe_addr& e, serial* asker);
    void on_get_local_addr(socket_event_get_local_addr& e, serial* asker);

    local_addr_result local_addr_for(const socket_event_get_local_addr& e) const;
    local_addr_result local_addr_towards(ip4_addr remote) const;
    local_addr_result default_local_addr() const;

    serial& stack_;
    const interface_table& interfaces_;
    const route_table& routes_;
};

} // namespace tarv_os
