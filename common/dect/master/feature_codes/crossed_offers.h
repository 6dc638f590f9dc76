// Joins two sides that have both sent an offer, so that neither would answer.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

// Each side receives an answer that is made from the other side's offer. If only one side has
// offered codecs, the other side receives that offer, and answers it.
struct crossed_offers {
    call_media to_first, to_second;
};
std::optional<crossed_offers> cross_offers(const call_media& first, const call_media& second);

} // namespace tarv_os
