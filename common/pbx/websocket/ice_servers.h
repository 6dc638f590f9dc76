#pragma once

#include "common/lib/document/json.h"

namespace tarv_os {

// Adds "iceServers": the STUN servers from which a browser learns its public addresses. `setting`
// is the media module's setting, "HOST[:PORT][,ADDRESS[:PORT]]". Adds nothing if that is empty.
void add_ice_servers(json_io& document, json_io::index parent, std::string_view setting);

} // namespace tarv_os
