// QSIG inside the messages of a call (H.323 Annex M.1).
#pragma once

#include "common/protocol/h323/call/call_data.h"

namespace tarv_os {

// The QSIG message to tunnel for an event. Empty if the event has no such message. The event's
// Facility elements move into it. `own` is the reference of the tunnelling call.
packet qsig_mirror(call_contents& contents, const call_data& call, q931_reference own);

// Returns the first tunnelled message of the element, if any. The first message of a call sets
// `qsig_reference`.
std::optional<q931_message> qsig_unwrap(const user_user& element, call_data& call);

} // namespace tarv_os
