// Call transfer. Where both calls run through the relay it joins their far ends; else it calls the
// target for the party that is transferred.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// ---- relay_transfer.cpp: H.450.2, and what SIP makes of REFER

// The leg that is transferred takes the place of the transferring user's leg in his other call,
// which goes on. His first call is left with both of his legs, and ends.
void join_transfer(relay_connector& transferred, relay_connector& replaced);
void pause_and_join(relay_connector& transferred, relay_connector& replaced);
// Nobody else can end what the former party at the other leg has done to this one.
void meet_new_party(relay_connector& leg);

// By an FTY_CT_SETUP in its setup; it needs no route.
bool replaces_another_call(relay_entity& call);
packet_list transfer_setup_facility(const relay_entity& call);
void complete_transfer_initiate(relay_entity& call); // at the first sign of life of the target
void on_transfer_call_released(relay_connector& leg);
void release_replaced_leg(relay_connector& by); // which has got its answer, or has left
// Who has transferred a party, and waits for the target's answer, is let go when that party takes
// part in the next transfer.
void end_earlier_transfer(relay_entity& call);

// ---- isdn_transfer.cpp: explicit transfer, path replacement, and transfer by hanging up

void propose_path_replacement(relay_connector& from, const event& carrier,
                              uint32_t end_designation);
void transfer_by_release(relay_connector& released, relay_call_state before);
// The held call goes on with its user, or has ended. Who waits to be connected with it is let go.
void release_waiting_transfer(const relay_connector& held);

// A party whose user has left waits for the one with whom he connects it: until he releases that
// call too, or until the gateway of both, which has been asked to, connects them.
bool is_to_be_joined(const relay_entity& call);
void await_join(relay_entity& call);
void join_at_last(relay_entity& call);       // nobody else does it in time, or the gateway refuses
void release_party_left(relay_entity& call); // the other one has gone

} // namespace tarv_os
