// The endpoints of handsets as the administration shows them.
#pragma once

#include "common/lib/document/xml.h"

namespace tarv_os {

class dectmaster_ep;
struct master_context;

// Inside the element of the handset.
void write_status_xml(const master_context& master, const dectmaster_ep& endpoint, xml_io& xml,
                      xml_io::index handset);
std::string write_ep_xml(const master_context& master, const dectmaster_ep& endpoint); // of a list

} // namespace tarv_os
