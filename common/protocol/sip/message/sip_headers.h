// All header classes. Each is a value that owns its fields and may outlive its message:
//
//     const SIP_From from(request);                       // reads; from.tag, from.address
//     response.add_parameter(SIP_Expires(3600));          // writes
//
// An absent header or parameter leaves its fields empty or at their defaults, and an empty
// parameter isn't written. Unless a class says otherwise, it reads and writes at most 511
// characters.
#pragma once

#include "common/protocol/sip/message/sip_headers_auth.h"
#include "common/protocol/sip/message/sip_headers_capability.h"
#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/message/sip_headers_event.h"
#include "common/protocol/sip/message/sip_headers_identity.h"
#include "common/protocol/sip/message/sip_headers_routing.h"
#include "common/protocol/sip/message/sip_headers_service.h"
