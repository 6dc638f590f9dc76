// The answer to the command "info".
#pragma once

#include "common/protocol/sip/sip_forward.h"

#include <string>

namespace tarv_os {

// Lists interfaces, registrars, endpoints and cached host names.
std::string sip_status_report(sip& provider);

} // namespace tarv_os
