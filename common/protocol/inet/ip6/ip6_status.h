// Reports about the interfaces and routes of the IPv6 stack.
#pragma once

#include "common/protocol/inet/ip6/ip6_path.h"

namespace tarv_os {

socket_event_get_local_addr_result ip6_local_addr(const ip6_path& path,
                                                  const socket_event_get_local_addr& question);

std::string ip6_routes_xml(const ip6_path& path);
std::string ip6_routes_text(const ip6_path& path, std::optional<int> if_num);
std::string ip6_interfaces_text(const ip6_path& path);
std::string ip6_tunnels_xml(const ip6_path& path);
std::string ip6_tunnel_states_xml(const ip6_path& path);

} // namespace tarv_os
