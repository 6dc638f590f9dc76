// To whom a user's calls are diverted: the diversions in force without conditions, and the targets
// that his client keeps for them ("presets").
#pragma once

#include "common/lib/document/xml_body.h"

namespace tarv_os {

class pbx_client_session;

// As the children "active" and "preset". False when neither has a target.
bool write_forwarding(xml_body_node update, const pbx_client_session& session);

} // namespace tarv_os
