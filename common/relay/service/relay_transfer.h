// Call transfer. If both calls of the transferring user run through the relay, the relay connects
// the other two parties. Otherwise it calls the target for the transferred party.
#pragma once

#include "common/relay/call/relay_context.h"
#include "common/voip/fty/fty_transfer.h"

namespace tarv_os {

// ---- relay_transfer.cpp: H.450.2, also for the REFER of SIP

// Connects the parties of two calls of one user, whose legs are `first` and `second`. The party of
// the first call moves to the second call, which continues. The user's leg of the second call takes
// the party's place, so the first call is left with both legs of the user. In a new call, the leg
// that isn't used yet stands for the user's. If a party has hung up, all legs are released.
void join_transfer(relay_connector& first, relay_connector& second);
// Does the same, but first pauses both parties' media, which are then negotiated again.
void pause_and_join(relay_connector& first, relay_connector& second);
// Called when a new party replaces the party at the other leg. Ends the hold and the feature codes
// of the former party.
void reset_for_new_party(relay_connector& leg);
// Returns the number that the party at `from` dials to reach the party at `at`.
party_number number_to_reach(const relay_connector& at, const relay_connector& from,
                             const party_number& number, const ucs2_text& name,
                             const party_number& calling);

// Handles an FTY_CT_SETUP in the call's setup. Returns true if the call replaces another one, and
// therefore needs no route.
bool replace_another_call(relay_entity& call);
void release_replaced_leg(relay_connector& by); // called when `by` is answered or has ended

// The functions below are for a new call from a transferred party to the target.
packet_list transfer_setup_facility(const relay_entity& call);
// Called at the target's first response, or if the target can't be reached. Releases the user, and
// notifies the party of the target.
void complete_transfer_initiate(relay_entity& call,
                                const fty_event_ct_initiate_result& result = {});
// Only releases the user. Returns false if no user waits for the target's response.
bool release_transferring_user(relay_entity& call, const fty_event_ct_initiate_result& result = {});
void on_transfer_call_released(relay_connector& leg);

// ---- isdn_transfer.cpp: transfer by hanging up, explicit transfer, and path replacement

void transfer_by_release(relay_connector& released);
// Called when a held call is retrieved or has ended. Releases the party that was waiting for a
// transfer to it.
void release_waiting_transfer(const relay_connector& held);

// When a user leaves a call to transfer it, the other party waits for the party in the user's other
// call. The wait ends when the user leaves that call, too, or when the gateway of both parties has
// connected them.
bool awaits_join(const relay_entity& call);
// Called at the deadline, or if the gateway refuses. Connects the two parties, or releases one that
// waits alone.
void finish_join(relay_entity& call);
// Called if a party has left. A call that its user hasn't left goes on without the transfer.
// Doesn't release the other party: if the gateway has connected the two, it releases both.
void abandon_join(relay_entity& call);

void propose_path_replacement(relay_connector& from, const event& carrier,
                              uint32_t end_designation);

} // namespace tarv_os
