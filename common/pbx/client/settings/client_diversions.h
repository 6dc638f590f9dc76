// Call diversion for clients: the active diversions without conditions, and the targets stored for
// them ("presets").
#pragma once

#include "common/lib/document/xml_body.h"

namespace tarv_os {

class pbx_client_session;

// Writes the children "active" and "preset". Returns false if neither has a target.
bool write_forwarding(xml_body_node update, const pbx_client_session& session);

} // namespace tarv_os
