// Finds the destination and the numbers of a call. These functions depend only on the tables.
#pragma once

#include "common/relay/routing/gk_route_table.h"
#include "common/relay/routing/number_mapping.h"
#include "common/voip/cause.h"

#include <functional>

namespace tarv_os {

class gk_interface;

// Receives the steps of an evaluation as log lines. Empty if they aren't wanted.
using route_trace = std::function<void(const std::string& line)>;

struct gk_route_request {
    uint64_t source = 0; // the bit of the interface from which the call came
    party_number called, calling, diverting;
    ucs2_text reg_name; // of the caller's registration
    bool sending_complete = false;
    unsigned skip = 0; // number of destinations already tried
};

struct gk_route_result {
    enum class outcome : uint8_t { none, incomplete, found };
    outcome is = outcome::none;
    cause_ie cause; // of a DISC map, or of a full counter on the way

    party_number called, calling, diverting;
    bool sending_complete = false;
    bool enblock = false; // digits are collected until a pause of dial_timeout
    uint16_t dial_timeout = gk_map::usual_dial_timeout;
    bool final = true; // no other map could take the call

    // Set if a destination is found. Both pointers are valid until the configuration changes.
    gk_interface* destination = nullptr;
    const gk_map* map = nullptr;
    ucs2_text name;
    std::string post_dial;
};

gk_route_result find_route(const gk_route_table& routes, const gk_interface_table& interfaces,
                           const gk_route_request& request, const route_trace& trace = {});

// Finds the number that callers from `sources` dial to reach the endpoint with this number, or else
// this name, at `interface`.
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
