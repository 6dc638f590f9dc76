// What radios and other masters tell the database, and ask of it.
#pragma once

#include "common/dect/protocol/dect_message.h"

namespace tarv_os {

struct users_context;

void take_users_message(users_context& database, const users_message& message, context_t radio);

// The answer to a radio that wants to let a handset in; none when the handset is unknown.
std::optional<dect_message> answer_handset_request(const users_context& database,
                                                   const radio_request& request);

} // namespace tarv_os
