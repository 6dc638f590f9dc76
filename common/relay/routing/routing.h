// Where a call goes, and under which numbers: functions of the tables alone.
#pragma once

#include "common/relay/routing/gk_route_table.h"
#include "common/relay/routing/number_mapping.h"
#include "common/voip/cause.h"

#include <functional>

namespace tarv_os {

class gk_interface;

// Takes the steps of an evaluation as log lines; none when nobody wants them.
using route_trace = std::function<void(const std::string& line)>;

struct gk_route_request {
    uint64_t source = 0; // the bit of the interface from which the call came
    party_number called, calling, diverting;
    ucs2_text reg_name; // of the caller's registration
    bool sending_complete = false;
    unsigned skip = 0; // destinations that have been tried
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

    // When one is found; both are valid until the configuration changes.
    gk_interface* destination = nullptr;
    const gk_map* map = nullptr;
    ucs2_text name;
    std::string post_dial;
};

gk_route_result find_route(const gk_route_table& routes, const gk_interface_table& interfaces,
                           const gk_route_request& request, const route_trace& trace = {});

// The number that callers from those sources dial for the endpoint that has this number, or else
// this name, at that interface.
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
