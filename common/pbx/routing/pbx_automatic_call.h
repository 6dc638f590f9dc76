// A call that the PBX places to a user by itself, to wake him.
#pragma once

#include "common/pbx/record/user_parts.h"

namespace tarv_os {

class pbx_user;

// Rings his phones, and as often again as the order says while he doesn't answer. When he does, he
// is joined with the order's target. The call belongs to the PBX's legs, and ends with the user.
void place_automatic_call(pbx_user& user, const wakeup_record& order);

} // namespace tarv_os
