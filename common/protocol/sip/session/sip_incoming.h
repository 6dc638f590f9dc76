// Shared functions for a peer's requests within calls.
#pragma once

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/dialog/sip_message_data.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers.h"

namespace tarv_os {

// Offers the call layer a new call for this INVITE. Returns null if the INVITE was rejected.
sip_call* sip_start_call(sip_client& client, sip_tas_invite& tas, std::vector<event> facilities);

// Finds the call that a request belongs to. If there is none, answers the request with 481.
sip_call* sip_require_call(sip_client& client, sip_tas& tas, const SIPMessage& request);
// Like sip_require_call(), for a request that could harm the call: it must come from the peer's
// address or have valid credentials.
sip_call* sip_admit_to_call(sip_client& client, sip_tas& tas, SIPMessage& request);

// Peers disagree about which tag is local and which is remote, so both ways are tried.
sip_call* sip_find_dialog(const sip_port& port, const sip_dialog_key& dialog,
                          const sip_client* only_of = nullptr);
sip_call* sip_find_replaced_call(const sip_port& port, const SIP_Replaces& replaces);

// Handles an INVITE for a call that has been answered.
void sip_recv_reinvite(sip_client& client, sip_call& call, sip_tas_invite& tas,
                       const SIPMessage& invite);

// Ends an INVITE that has received no ACK, as if the ACK had arrived.
void sip_end_unacknowledged_invite(sip_call& call, sip_tas_invite& answered);

// Returns facilities for the parties that, according to the INVITE, have transferred or diverted
// the call.
std::vector<event> sip_read_call_history(const SIPMessage& invite, const sip_settings& settings);

} // namespace tarv_os
