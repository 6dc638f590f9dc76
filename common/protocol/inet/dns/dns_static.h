// The static records of a resolver, as written in its start line and its form:
//
//     /a-name NAME /a-addr ADDRESS
//     /aaaa-name NAME /aaaa-addr ADDRESS
//     /srv-name NAME /srv-target NAME /srv-port N /srv-prio N /srv-weight N
//
// A group with a missing word, or in another order, is ignored.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/packet.h"

namespace tarv_os {

// Adds a PTR record for each address.
packet_list dns_static_records(arguments options);

// Converts the groups in the fields to options of a line, each after a blank. Names are converted
// to their DNS form.
std::string dns_static_options(arguments form_fields);

} // namespace tarv_os
