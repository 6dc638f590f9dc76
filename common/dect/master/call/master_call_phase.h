// The phases of a call between a handset and the PBX.
#pragma once

#include <cstdint>

namespace tarv_os {

enum class master_call_phase : uint8_t {
    begun,
    pbx_awaits_digits,
    pbx_proceeds,
    pbx_alerts,
    radio_proceeds,
    radio_alerts,
    connected,
    cleared,        // cleared by the master or the handset
    pbx_disconnects // the PBX has disconnected, and may still play an announcement
};

} // namespace tarv_os
