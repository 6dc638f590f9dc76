// Selects the part of a caller's media that one MCU device mixes.
#pragma once

#include "common/pbx/conference/conference_config.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

// The part of an offer or selection that the share mixes. A device that rejects calls without audio
// gets a fake audio address, `fake_at`, with the codecs that `restriction` contains, if given.
channels filter_for_share(const conference_mcu_device& share, const packet& all,
                          const ip_addr& fake_at = {}, const packet* restriction = nullptr);

bool offers_nothing(const channels& offer);

} // namespace tarv_os
