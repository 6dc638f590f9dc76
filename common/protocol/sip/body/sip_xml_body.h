// Common definitions for XML bodies in SIP.
#pragma once

#include "common/lib/document/xml_body.h"

namespace tarv_os {

// Size limit for bodies that are normally small.
constexpr size_t sip_max_xml_body = 4095;
// Bytes read from a document with the state of a dialog, a person or a registration.
constexpr size_t sip_max_state_document = 2047;

// A URI as written in bodies: without angle brackets, at most 255 bytes. None stays none.
text sip_body_uri(document_text uri);

} // namespace tarv_os
