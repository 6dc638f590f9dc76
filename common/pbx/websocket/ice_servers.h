#pragma once

#include "common/lib/document/json.h"

namespace tarv_os {

// "iceServers", by which a browser finds out under which addresses it is reached. The setting is
// that of the media: "HOST[:PORT][,ADDRESS[:PORT]]"; nothing for an empty one.
void add_ice_servers(json_io& document, json_io::index parent, std::string_view setting);

} // namespace tarv_os
