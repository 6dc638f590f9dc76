// Endpoints in the configuration of special objects, such as a trunk's destinations or a source of
// announcements.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

// Writes the address so that endpoint_addr::read_xml() restores it exactly.
// endpoint_addr::write_xml() is for display, and writes only the digits.
void store_address(xml_body_node parent, const char* element, const endpoint_addr& address);

} // namespace tarv_os
