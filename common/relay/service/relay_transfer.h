// Call transfer. If both calls run through the relay, it joins their far ends; else it calls the
// target for the transferred party.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// ---- relay_transfer.cpp: H.450.2, also for the REFER of SIP

// The transferred leg replaces the transferring user's leg in that user's other call, which goes
// on. The first call is left with both legs of the user, and ends.
void join_transfer(relay_connector& transferred, relay_connector& replaced);
void pause_and_join(relay_connector& transferred, relay_connector& replaced);
// Ends what the former party at the other leg has applied to this one, such as hold.
void reset_for_new_party(relay_connector& leg);

// Handles an FTY_CT_SETUP in the call's setup. If the call replaces another, it needs no route.
bool replaces_another_call(relay_entity& call);
packet_list transfer_setup_facility(const relay_entity& call);
void complete_transfer_initiate(relay_entity& call); // at the target's first response
void on_transfer_call_released(relay_connector& leg);
void release_replaced_leg(relay_connector& by); // called when `by` is answered or has ended
// Releases a transferring user who still waits for the target's answer, because the transferred
// party takes part in the next transfer.
void end_earlier_transfer(relay_entity& call);

// ---- isdn_transfer.cpp: explicit transfer, path replacement, and transfer by hanging up

void propose_path_replacement(relay_connector& from, const event& carrier,
                              uint32_t end_designation);
void transfer_by_release(relay_connector& released, relay_call_state before);
// Called when a held call is retrieved or has ended. Releases the party that waits to be joined
// with it.
void release_waiting_transfer(const relay_connector& held);

// A party whose user has left waits to be joined with the party in that user's other call: until
// the user releases that call too, or until the gateway of both parties, which has been asked to,
// connects them.
bool awaits_join(const relay_entity& call);
void await_join(relay_entity& call);
void join_locally(relay_entity& call);            // on timeout, or if the gateway refuses
void release_remaining_party(relay_entity& call); // the other party has gone

} // namespace tarv_os
