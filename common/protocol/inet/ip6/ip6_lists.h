// The static addresses and routes of an interface, in the formats of its options and its form.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/str.h"

namespace tarv_os {

struct ip6_list_entry {
    ip_addr addr;
    int prefix_length = 128;
    ip_addr gateway; // gateway of a route
};

// Read lists of at most ten addresses ("2001:db8::10/64,...") or routes
// ("2001:db8:1::/48@fe80::1,..."). One invalid item makes the whole list empty.
std::vector<ip6_list_entry> read_ip6_addr_list(str::view text);
std::vector<ip6_list_entry> read_ip6_route_list(str::view text);

// Build a list from the fields "/a-a-N" and "/a-p-N", or "/r-a-N" and "/r-g-N". Row 0 is for a new
// item.
std::string ip6_addr_list_of_form(arguments fields);
std::string ip6_route_list_of_form(arguments fields);

} // namespace tarv_os
