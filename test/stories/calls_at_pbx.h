// Checks of the calls at a PBX: each user is busy with exactly the open ones, and each connected
// phone has a party.
#pragma once

#include "common/pbx/legs/pbx_connector.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_receiver.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "test/stories/story.h"
#include "test/unit/rig/fake_stack.h"

namespace tarv_os {

// A call that only rings at the user doesn't count.
inline void check_busy_count(const pbx_user& user, unsigned expected) {
    if (const unsigned busy = user.calls().busy(); busy != expected)
        wrong("a user is busy with another number of calls",
              lib_string("%s: %u, not %u", user.cn(), busy, expected));
}

// Returns the leg of a phone's call in the PBX, or null if the call has ended.
inline pbx_connector_api* leg_in(pbx_api& pbx, const fake_call& call) {
    if (call.is_over())
        return nullptr;
    // The user of a phone's call is always a pbx_connector, but its serial is a private base class.
    // Only a C-style cast can convert that.
    return (pbx_connector*)pbx.receivers().find(call.user_context());
}

// Call this after a while without any action. A connected phone has a party then: another phone
// that is connected or rings, or a user who can retrieve the parked call. After a failed transfer,
// the party may wait until the transferring user isn't busy.
inline void must_have_party(pbx_api& pbx, const fake_call& call, const char* who) {
    const pbx_connector_api* leg = leg_in(pbx, call);
    if (!leg || !leg->state().is(call_state::connected) || !leg->links().called_legs().empty() ||
        pbx_transfering::of(*leg))
        return;
    const pbx_connector_api* party = leg->links().peer();
    const bool is_there = party && !party->released() && !party->marks().plays_tone &&
                          (party->state().is_parked() ? find_pickup(*party->user(), {}) != nullptr
                                                      : party->state().is(call_state::connected));
    if (!is_there)
        wrong("talks with nobody", who);
}

} // namespace tarv_os
