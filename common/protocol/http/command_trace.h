// Writes a command that came by the web into the debug output, so that it can be repeated on
// another device. One that only shows something is left out.
#pragma once

#include "common/protocol/http/http_head.h"

namespace tarv_os {

void trace_web_command(const http_head& head);

} // namespace tarv_os
