// How two legs become peers that were not before.
#pragma once

#include "common/voip/cause.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_user;

// Ends what else they rang at, and releases their former peers. Their media stay as they are.
void make_peers(pbx_connector_api& a, pbx_connector_api& b);
void connect_legs(pbx_connector_api& a, pbx_connector_api& b); // and joins their media anew
// The same, but the former peers are only left. False when the PBX doesn't join the two.
bool replace_peer(pbx_connector_api& leg, pbx_connector_api& new_peer);
// The same as connect_legs, and each endpoint is told of the other: by the answer to its call if it
// still waits for one.
void hand_over(pbx_connector_api& transferred, pbx_connector_api& target);

// The leg's call has got its party: it rings nowhere else, and a transfer of it has succeeded.
void settle_call(pbx_connector_api& leg);
// Nobody follows it.
void unlink_and_release(pbx_connector_api& leg, const cause_ie& cause = {});

// Whether a leg may be joined with one of that user: two outside lines may be forbidden, which is
// then reported as a fault.
bool may_join(const pbx_connector_api& leg, const pbx_user* other);

// The party at a leg's endpoint, with the number that the viewer would dial.
endpoint_addr address_seen_by(const pbx_connector_api& leg, const pbx_user* viewer);

// Tells a leg's endpoint that its remote address is whom it talks to now.
enum class transfer_end : uint32_t { primary, secondary }; // the transferred party, and the target
void send_ct_complete(pbx_connector_api& leg, transfer_end end);

} // namespace tarv_os
