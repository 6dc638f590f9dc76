// What the XML bodies of SIP have in common.
#pragma once

#include "common/lib/document/xml_body.h"

namespace tarv_os {

// The limit of the bodies that are small by nature.
constexpr size_t sip_max_xml_body = 4095;
// How much is read of a document that tells the state of a dialog, a person or a registration.
constexpr size_t sip_max_state_document = 2047;

// A URI as bodies hold it: out of its angle brackets, at most 255 bytes. None stays none.
text sip_body_uri(document_text uri);

} // namespace tarv_os
