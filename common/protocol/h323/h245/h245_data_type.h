// Converts the system's codecs to and from the three forms of H.245: capability, data type of a
// channel, and requested mode. Writers return false for a codec without that form; the message is
// then unusable.
#pragma once

#include "common/protocol/h323/h245/capability_types.h"
#include "common/protocol/h323/h245/h245_message.h"

namespace tarv_os::h245 {

bool capability_encode(asn1_context& context, const Capability& type, const h245_capability& entry);
h245_capability capability_decode(const asn1_context& context, const Capability& type);

bool data_type_encode(asn1_context& context, const DataType& type, const h245_data_type& data);
h245_data_type data_type_decode(const asn1_context& context, const DataType& type);

bool mode_encode(asn1_context& context, const Type& type, uint16_t coder);
uint16_t mode_decode(const asn1_context& context, const Type& type);

} // namespace tarv_os::h245
