// Encoding of the ICE data and the DTLS fingerprint of one kind of media, for devices of the same
// vendor.
#pragma once

#include "common/voip/media/channels.h"

namespace tarv_os {

// Empty for a section with neither candidates nor a fingerprint.
octets ice_encode(const candidate_section& section, bool trace = false);
std::optional<candidate_section> ice_decode(byte_view encoded, bool trace = false);

} // namespace tarv_os
