// The endpoints that a special object is configured with: a trunk's destinations, and who plays
// announcements.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

// Adds what endpoint_addr::read_xml() needs to give the same again. For people,
// endpoint_addr::write_xml() shows the digits alone.
void store_address(xml_body_node parent, const char* element, const endpoint_addr& address);

} // namespace tarv_os
