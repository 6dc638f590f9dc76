// A handset without user becomes somebody's by a code that is dialled at it.
#pragma once

#include "common/dect/dectusers_if.h"

namespace tarv_os {

struct users_context;

// "*NUMBER*CODE#" takes the place that a user has for a handset, or that of the handset which he
// has; without a code the number is enough. "RECALL*NUMBER#" or "RECALL*NUMBER*PIN#" makes a new
// user, who exists for as long as he is logged in.
dectusers_if::login_result keypad_login(users_context& database, const party_number& identity,
                                        std::string_view dialled);

} // namespace tarv_os
