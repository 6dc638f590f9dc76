// A call to an interface of the type "enum" holds its setup until the DNS has told where the number
// is. Without a usable answer the next route gets its turn.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

bool start_enum(relay_entity& call); // false when nobody can be asked
void enum_more_digits(relay_entity& call, std::string_view digits);
void on_enum_result(relay_context& relay, const dns_event_query_result& answer);
void on_enum_host(relay_context& relay, const dns_event_gethostbyname_result& answer);

} // namespace tarv_os
