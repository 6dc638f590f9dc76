// What the legs of a handset's call tell the log.
#pragma once

#include "common/dect/call_report.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// "000010000011 > Disc 16": '>' from the handset or towards another radio, '<' the other way.
// Setup, Alert, Conn, Disc and Rel; nothing for any other event.
void log_step(const call_report& report, std::string_view ipei, char direction, const event& e);

} // namespace tarv_os
