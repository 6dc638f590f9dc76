// Writes a command that came from a browser to the debug output, so that it can be repeated on
// another device. Read-only commands are left out.
#pragma once

#include "common/protocol/http/http_head.h"

namespace tarv_os {

void trace_web_command(const http_head& head);

} // namespace tarv_os
