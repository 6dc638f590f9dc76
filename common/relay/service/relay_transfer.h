// Call transfer. If both calls of the transferring user run through the relay, the relay connects
// the other two parties. Otherwise it calls the target for the transferred party.
#pragma once

#include "common/relay/call/relay_context.h"
#include "common/voip/fty/fty_transfer.h"

namespace tarv_os {

// ---- relay_transfer.cpp: H.450.2, also for the REFER of SIP

// Connects the parties of two calls of one user, whose legs are `first` and `second`. The party of
// the first call moves to the second call, which continues. The user's leg of the second call takes
// the party's place, so the first call is left with both legs of the user.
void join_transfer(relay_connector& first, relay_connector& second);
void pause_and_join(relay_connector& first, relay_connector& second);
// Called when a new party replaces the party at the other leg. Ends the hold and the feature codes
// of the former party.
void reset_for_new_party(relay_connector& leg);

// Handles an FTY_CT_SETUP in the call's setup. Returns true if the call replaces another one, and
// therefore needs no route.
bool replace_another_call(relay_entity& call);
packet_list transfer_setup_facility(const relay_entity& call);
// Releases the user who has transferred the party of this new call, and still waits for the target's
// first response. Returns false if there is none.
bool release_transferring_user(relay_entity& call, const fty_event_ct_initiate_result& result = {});
// Called at the target's first response, or when the target can't be reached. Also notifies the
// transferred party of the target.
void complete_transfer_initiate(relay_entity& call,
                                const fty_event_ct_initiate_result& result = {});
void on_transfer_call_released(relay_connector& leg);
void release_replaced_leg(relay_connector& by); // called when `by` is answered or has ended

// ---- isdn_transfer.cpp: explicit transfer, path replacement, and transfer by hanging up

void propose_path_replacement(relay_connector& from, const event& carrier,
                              uint32_t end_designation);
void transfer_by_release(relay_connector& released, relay_call_state before);
// Called when a held call is retrieved or has ended. Releases the party that was waiting for a
// transfer to it.
void release_waiting_transfer(const relay_connector& held);

// When a user leaves a call to transfer it, the other party waits for the party in the user's other
// call. The wait ends when the user leaves that call, too, or when the gateway of both parties has
// connected them.
bool awaits_join(const relay_entity& call);
void await_join(relay_entity& call);
// Called if the gateway refuses or doesn't answer in time. Releases the party if the other has
// left.
void join_locally(relay_entity& call);
// Called if a party has left, but not its user. The user's other call goes on.
void abandon_join(relay_entity& call);

} // namespace tarv_os
