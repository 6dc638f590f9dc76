// How two legs become peers that were not before.
#pragma once

#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_connector_api;

// Ends what else they rang at, releases their former peers, and joins their media anew.
void connect_legs(pbx_connector_api& a, pbx_connector_api& b);
// The same, but the former peers are only left. False when the PBX doesn't join the two.
bool replace_peer(pbx_connector_api& leg, pbx_connector_api& new_peer);

// Whether the PBX joins a leg with one of that user: it may refuse to join two outside lines.
class pbx_user;
bool may_join(const pbx_connector_api& leg, const pbx_user* other);

// Tells a leg's endpoint that its remote address is whom it talks to now.
enum class transfer_end : uint32_t { primary, secondary }; // the transferred party, and the target
void send_ct_complete(pbx_connector_api& leg, transfer_end end);

} // namespace tarv_os
