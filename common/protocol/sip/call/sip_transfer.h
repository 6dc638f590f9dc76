// What a call transfer remembers while the call layer sets up the new call.
#pragma once

#include "common/os/memory.h"
#include "common/protocol/sip/sip_forward.h"

#include <optional>

namespace tarv_os {

// What a REFER asked for.
struct sip_blind_transfer {
    text referrer, refer_to;
    text raw_headers; // whole lines, from the header fields of the Refer-To
};

// Ten can be under way in the whole process. Gives the identity for FTY_CT_INITIATE, or 0.
uint32_t sip_transfer_register(const sip_call& call, const sip_blind_transfer& transfer);
// For the call whose FTY_CT_SETUP brings that identity; the record is free afterwards.
std::optional<sip_blind_transfer> sip_transfer_take(uint32_t identity);
void sip_transfer_forget_call(const sip_call& call);

// Gives the call a new identity, by which the other call of an attended transfer names it.
uint32_t sip_transfer_identify(sip_call& call);
// The bound call on that port that has the identity, and now loses it; null for none.
sip_call* sip_transfer_claim(uint32_t identity, const sip_port& port);
void sip_transfer_link(sip_call& a, sip_call& b); // as partners, in place of any earlier ones
void sip_transfer_unlink(sip_call& call);
// The INVITE that waits to replace the call, and now no longer does; null when it was cancelled.
sip_tas_invite* sip_transfer_take_replacement(sip_call& call);
// The call ends, so an INVITE that waits to replace it has come too late.
void sip_transfer_refuse_replacement(sip_call& call);

} // namespace tarv_os
