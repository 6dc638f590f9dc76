// Assigns a handset without user to a user, by a code dialled at the handset.
#pragma once

#include "common/dect/dectusers_if.h"

namespace tarv_os {

struct users_context;

// "*NUMBER*CODE#" assigns the handset to the user with this number, in place of the user's present
// handset if there is one. The number is enough if the user has neither a handset nor a code.
// "RECALL*NUMBER#" or "RECALL*NUMBER*PIN#" creates a hot-desk user, who exists only while logged
// in.
dectusers_if::login_result keypad_login(users_context& database, const party_number& identity,
                                        std::string_view dialled);

} // namespace tarv_os
