// Which of a caller's media are for which MCU device.
#pragma once

#include "common/pbx/conference/conference_config.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

// The part of an offer or selection that the share mixes. A device that takes no call without audio
// is given some that leads nowhere, at `fake_at`, of the coders that `restriction` has if given.
channels filter_for_share(const conference_mcu_device& share, const packet& all,
                          const ip_addr& fake_at = {}, const packet* restriction = nullptr);

bool offers_nothing(const channels& offer);

} // namespace tarv_os
