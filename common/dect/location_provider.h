// Lets the user database ask the master of its device where a handset is.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/event.h"

#include <string_view>
#include <vector>

namespace tarv_os {

enum class pbx_type : uint8_t; // master_state.h

class location_provider {
public:
    // Registrations of the radios at which the handset is located. Empty for a handset without
    // endpoint.
    virtual std::vector<context_t> radios_of(std::string_view ipei) = 0;
    // The PBX at which the handset is registered; an unspecified address if there is none.
    virtual ip_addr pbx_of(std::string_view ipei) = 0;
    virtual pbx_type pbx() = 0;

protected:
    ~location_provider() = default;
};

} // namespace tarv_os
