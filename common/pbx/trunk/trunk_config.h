// What the `pseudo` element of a trunk says.
#pragma once

#include "common/lib/command_line.h"
#include "common/pbx/trunk/trunk_numbering.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

struct trunk_config : trunk_numbering {
    // Where calls from the line go that would leave by it again, or that fail.
    endpoint_addr loopback;
    endpoint_addr incomplete;
    endpoint_addr invalid;
    endpoint_addr no_resp;
    endpoint_addr busy;
    endpoint_addr rej; // busy after it has rung

    bool int_loopback = false; // `loopback` also takes its callers who are sent back to it later
    bool fake_conn = false;    // the line is answered as soon as there is something to hear
    bool auto_hangup = false;  // nobody stays to listen when the line has disconnected
    bool reroute = false;      // the line itself diverts calls to public numbers
    bool diverting = false;    // who diverts or transfers a call is shown as its caller
    bool restricted = false;
    bool no_name = false;
    bool no_subscribe = false;

    std::string out_cgpn;
    std::string num_name; // this name with digits behind it is reached by `num_prefix` and those
    std::string num_prefix;
    std::string no_resp_time; // kept for the editor

    void read_xml(const xml_io& xml, xml_io::index pseudo);
    void write_xml(xml_io& xml, xml_io::index pseudo) const;
    static void write_options(arguments options, xml_io& xml, xml_io::index pseudo);
};

} // namespace tarv_os
