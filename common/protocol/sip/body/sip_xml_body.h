// Common definitions for XML bodies in SIP.
#pragma once

#include "common/lib/document/xml_body.h"

namespace tarv_os {

// Limit for bodies of other kinds than presence, in bytes.
constexpr size_t sip_max_xml_body = 4095;

// Returns a URI as written in bodies: without angle brackets, at most 255 bytes. Returns none if
// there is no URI.
text sip_body_uri(document_text uri);

} // namespace tarv_os
