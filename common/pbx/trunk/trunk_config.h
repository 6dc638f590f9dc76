// The settings in the `pseudo` element of a trunk.
#pragma once

#include "common/lib/command_line.h"
#include "common/pbx/trunk/trunk_numbering.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

struct trunk_config : trunk_numbering {
    // Destinations of calls from the line that would leave by it again, or that fail.
    endpoint_addr loopback;
    endpoint_addr incomplete;
    endpoint_addr invalid;
    endpoint_addr no_resp;
    endpoint_addr busy;
    endpoint_addr rej; // destination of calls that end as busy after alerting

    bool int_loopback = false; // `loopback` also takes calls that come back to the line later
    bool fake_conn = false;    // answers the line as soon as there is in-band audio
    bool auto_hangup = false;  // releases the call after a disconnect, despite in-band audio
    bool reroute = false;      // asks the line's network to divert calls to public numbers
    bool diverting = false;    // shows the diverting or transferring party as the caller
    bool restricted = false;
    bool no_name = false;
    bool no_subscribe = false;

    std::string out_cgpn;
    // Example: if `num_prefix` is "9" and `num_name` is "desk", dialling 9123 calls the object
    // named "desk123".
    std::string num_name;
    std::string num_prefix;
    std::string no_resp_time; // not used; stored for the editor

    void read_xml(const xml_io& xml, xml_io::index pseudo);
    void write_xml(xml_io& xml, xml_io::index pseudo) const;
    static void write_options(arguments options, xml_io& xml, xml_io::index pseudo);
};

} // namespace tarv_os
