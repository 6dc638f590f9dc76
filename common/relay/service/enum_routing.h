// Calls to an interface of the type "enum". The SETUP is held until DNS returns the destination. If
// there is no usable answer, the next route is tried.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

bool start_enum(relay_entity& call); // false if no lookup is possible
void enum_more_digits(relay_entity& call, std::string_view digits);
void on_enum_result(relay_context& relay, const dns_event_query_result& answer);
void on_enum_host(relay_context& relay, const dns_event_gethostbyname_result& answer);

} // namespace tarv_os
