// Two sides that are joined although both have made an offer of media, and so neither will answer.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

// What each side gets instead of an answer. One without an offer gets the other's, and answers it.
struct crossed_offers {
    call_media to_first, to_second;
};
std::optional<crossed_offers> cross_offers(const call_media& first, const call_media& second);

} // namespace tarv_os
