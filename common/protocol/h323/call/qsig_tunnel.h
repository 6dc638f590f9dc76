// QSIG inside the messages of a call (H.323 Annex M.1).
#pragma once

#include "common/protocol/h323/call/call_data.h"

namespace tarv_os {

// The QSIG message that mirrors an event; none for an event without one. The event's Facility
// elements move into it. `own` is the reference of the call around it.
packet qsig_mirror(call_contents& contents, const call_data& call, q931_reference own);

// The first message in a tunnel; none without one. The first of all tells its call reference.
std::optional<q931_message> qsig_unwrap(const user_user& element, call_data& call);

} // namespace tarv_os
