// Call transfer (H.450.2).
#pragma once

#include "common/voip/fty/fty_transfer.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_user;

// Joins the peers of the two legs, and releases both legs. The other leg's call may still be
// ringing. False: nothing has changed.
bool transfer(pbx_connector_api& leg, pbx_connector_api& other);

// Calls the target for a leg, if the user may call it. The leg then leaves its peer, or the phones
// that it rang. False: nothing has changed.
bool redirect(pbx_connector_api& leg, pbx_user& by, const sig_party& target,
              std::vector<event> facilities = {});

// Moves a ringing or parked caller to that user's phones. False: nothing has changed.
bool move_to_phones(pbx_connector_api& leg, pbx_user& user, std::vector<event> facilities);

// ---- Requests from an endpoint

void transfer_identify(pbx_connector_api& leg);
void transfer_initiate(pbx_connector_api& leg, const fty_event_ct_initiate& request);
void refuse_transfer(pbx_connector_api& leg, uint8_t cause);
// The leg with that transfer identity, which is valid only once. Null if there is none.
pbx_connector_api* take_identified_leg(const pbx_connector_api& asking, uint32_t identity);

} // namespace tarv_os
