// A SIP module's answer to the command "info".
#pragma once

#include "common/protocol/sip/sip_forward.h"

#include <string>

namespace tarv_os {

// Its interfaces, registrars and endpoints, and the name cache.
std::string sip_status_report(sip& provider);

} // namespace tarv_os
