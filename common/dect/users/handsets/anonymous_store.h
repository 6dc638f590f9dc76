// Stores the handsets that have no user, so that they survive a restart. The variables "GW-DECT/PP"
// hold their subscriptions, "GW-DECT/TS" the subscription times, each under an IPEI.
#pragma once

#include "common/dect/dectendpoint.h"
#include "common/dect/protocol/users_message.h"

#include <vector>

namespace tarv_os {

struct stored_handset {
    users_subscription agreed;
    uint64_t time = 0;
};

std::vector<stored_handset> read_anonymous_handsets(); // in the order of their IPEIs
bool store_anonymous(const dectendpoint& handset);     // false: not stored completely
void forget_anonymous(std::string_view ipei);
bool anonymous_store_is_full(); // tries to store a variable, and removes it again

} // namespace tarv_os
