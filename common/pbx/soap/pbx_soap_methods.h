// The SOAP methods of the PBX, to which each file adds its own:
//     static const soap_method admin_method(pbx_soap_methods, "Admin", soap_admin);
#pragma once

#include "common/protocol/soap/soap_appl.h"

namespace tarv_os {

inline constinit soap_methods pbx_soap_methods;

} // namespace tarv_os
