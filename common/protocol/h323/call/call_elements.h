// Q.931 elements that have another form in events than in messages.
#pragma once

#include "common/protocol/h323/call/call_data.h"

namespace tarv_os {

void add_facilities(q931_writer& message, const packet_list& facilities); // skips H.450 operations

// Events hold each progress indicator as a pair of octets.
void add_progress(q931_writer& message, const packet& progress);
packet get_progress(const q931_message& message);

// Returns octets 3 and 4 and the first diagnostic octet of the Cause element. Empty if octet 3 or 4
// is missing.
cause_ie get_cause(const q931_message& message);

} // namespace tarv_os
