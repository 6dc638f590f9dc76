// Handles messages and requests of radios and other masters to the database.
#pragma once

#include "common/dect/protocol/dect_message.h"

namespace tarv_os {

struct users_context;

void handle_users_message(users_context& database, const users_message& message, context_t radio);

// The answer to a radio that wants to admit a handset; none if the handset is unknown.
std::optional<dect_message> answer_handset_request(const users_context& database,
                                                   const radio_request& request);

} // namespace tarv_os
