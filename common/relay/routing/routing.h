// Finds the destination and the numbers of a call. These functions only read the tables.
#pragma once

#include "common/relay/routing/gk_route_table.h"
#include "common/relay/routing/number_mapping.h"
#include "common/voip/cause.h"

#include <functional>

namespace tarv_os {

class gk_interface;

// Receives a log line for each step of an evaluation. Empty if nothing is logged.
using route_trace = std::function<void(const std::string& line)>;

// The cause for a call that this gateway's routing refuses.
inline cause_ie routing_cause(uint32_t value) {
    return cause_ie::of(static_cast<uint8_t>(value), cause_location::private_network_of_local_user);
}

struct gk_route_request {
    uint64_t source = 0; // bit for the interface of the caller
    party_number called, calling, diverting;
    ucs2_text reg_name; // name in the caller's registration
    bool sending_complete = false;
    unsigned skip = 0;      // number of destinations tried before, which are skipped
    bool is_placed = false; // the counters include this call
};

struct gk_route_result {
    enum class outcome : uint8_t { none, incomplete, found };
    outcome is = outcome::none;
    cause_ie cause;      // cause of a DISC map, or of a full call counter
    bool barred = false; // by a DISC map

    party_number called, calling, diverting;
    bool sending_complete = false;
    bool enblock = false; // collect digits until a pause of dial_timeout
    uint16_t dial_timeout = gk_map::default_dial_timeout;
    bool final = true; // there is no other destination for a retry

    // Set if a destination was found. Both pointers are valid until the configuration changes.
    gk_interface* destination = nullptr;
    const gk_map* map = nullptr;
    ucs2_text name;
    std::string post_dial;
};

gk_route_result find_route(const gk_route_table& routes, const gk_interface_table& interfaces,
                           const gk_route_request& request, const route_trace& trace);

// Asks for the number that callers from `sources` dial to reach an endpoint at `interface`. The
// endpoint is given by its number or, if it has none, by its name.
struct reverse_request {
    id8 interface {};
    uint64_t sources = 0;
    party_number number;
    ucs2_text reg_name;
    party_number calling;
};
party_number reverse_map(const gk_route_table& routes, const gk_interface_table& interfaces,
                         const reverse_request& request);

} // namespace tarv_os
