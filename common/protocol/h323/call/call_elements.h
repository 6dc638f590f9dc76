// The Q.931 elements that events hold in another form than messages.
#pragma once

#include "common/protocol/h323/call/call_data.h"

namespace tarv_os {

void add_facilities(q931_writer& message, const packet_list& facilities); // not the H.450 ones

// Events hold pairs of octets.
void add_progress(q931_writer& message, const packet& progress);
packet get_progress(const q931_message& message);

// Octets 3 and 4 and one of the diagnostics; none when it lacks these.
cause_ie get_cause(const q931_message& message);

} // namespace tarv_os
