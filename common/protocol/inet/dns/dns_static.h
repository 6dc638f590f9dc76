// The static records of a resolver, as its line and its form name them:
//
//     /a-name NAME /a-addr ADDRESS
//     /aaaa-name NAME /aaaa-addr ADDRESS
//     /srv-name NAME /srv-target NAME /srv-port N /srv-prio N /srv-weight N
//
// A group that lacks a word, or has them in another order, counts for nothing.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/packet.h"

namespace tarv_os {

// With a PTR record for each address.
packet_list dns_static_records(arguments options);

// The groups among the fields as options of a line, each behind a blank, with names as DNS has
// them.
std::string dns_static_options(arguments form_fields);

} // namespace tarv_os
