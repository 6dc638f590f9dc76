// A wake-up call from the PBX to a user.
#pragma once

#include "common/pbx/record/user_parts.h"

namespace tarv_os {

class pbx_user;

// Rings the user's phones. If nobody answers, calls again as often as the wake-up order says. A
// user who answers is connected with the target of the order. Owned by the leg table; ends with the
// user.
void place_automatic_call(pbx_user& user, const wakeup_record& order);

} // namespace tarv_os
