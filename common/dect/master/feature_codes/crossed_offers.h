// Joins two sides that have both sent an offer, so that neither would answer.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

// The media that each side gets instead of an answer. A side without an offer gets the other's
// offer, and answers it.
struct crossed_offers {
    call_media to_first, to_second;
};
std::optional<crossed_offers> cross_offers(const call_media& first, const call_media& second);

} // namespace tarv_os
