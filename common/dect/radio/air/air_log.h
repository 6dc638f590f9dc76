// Log lines for the legs of a handset's call.
#pragma once

#include "common/dect/call_report.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Logs a step such as "000010000011 > Disc 16": '>' from the handset or towards another radio, '<'
// the other way. Only for Setup, Alert, Conn, Disc and Rel.
void log_step(const call_report& report, std::string_view ipei, char direction, const event& e);

} // namespace tarv_os
