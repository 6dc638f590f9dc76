// The endpoints of handsets as the administration shows them.
#pragma once

#include "common/lib/document/xml.h"

namespace tarv_os {

class dectmaster_ep;
struct master_context;

// Adds the state of the endpoint to the XML element of its handset.
void write_status_xml(const master_context& master, const dectmaster_ep& endpoint, xml_io& xml,
                      xml_io::index handset);
// The element of the endpoint in a list of endpoints.
std::string write_ep_xml(const master_context& master, const dectmaster_ep& endpoint);

} // namespace tarv_os
