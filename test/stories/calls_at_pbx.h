// Checks of the calls at a PBX: each user is busy with exactly the open ones, and each connected
// phone has a party.
#pragma once

#include "common/pbx/legs/pbx_connector.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "test/stories/story.h"

namespace tarv_os {

// A call that only rings at the user doesn't count.
inline void check_busy_count(const pbx_user& user, unsigned expected) {
    if (const unsigned busy = user.calls().busy(); busy != expected)
        wrong("a user is busy with another number of calls",
              lib_string("%s: %u, not %u", user.cn(), busy, expected));
}

// Returns the legs of the calls at a user's phones, in the order in which these began.
inline std::vector<pbx_connector_api*> phone_legs(const pbx_user& user) {
    std::vector<pbx_connector_api*> legs = user.calls().legs();
    std::erase_if(legs, [](const pbx_connector_api* leg) {
        return !dynamic_cast<const pbx_connector*>(leg) || !leg->marks().is_ordinary ||
               leg->released();
    });
    return legs;
}

// Call this after a while without any action. Each connected phone of the user has a party then:
// another phone that is connected or rings, or a user who can retrieve the parked call. After a
// failed transfer, the party may wait until the transferring user isn't busy.
inline void must_have_parties(const pbx_user& user) {
    for (const pbx_connector_api* leg : phone_legs(user)) {
        if (!leg->state().is(call_state::connected) || !leg->links().called_legs().empty() ||
            pbx_transfering::of(*leg))
            continue;
        const pbx_connector_api* party = leg->links().peer();
        const bool is_there =
            party && !party->released() && !party->marks().plays_tone &&
            (party->state().is_parked() ? find_pickup(*party->user(), {}) != nullptr
                                        : party->state().is(call_state::connected) ||
                                              party->state().is(call_state::alerting));
        if (!is_there)
            wrong("talks with nobody", user.cn().c_str());
    }
}

} // namespace tarv_os
