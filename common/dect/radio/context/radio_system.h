// What a radio's calls see of the system that they belong to.
#pragma once

#include "common/dect/system_settings.h"
#include "common/os/event.h"

namespace tarv_os {

class radio_system : public system_settings_source {
public:
    virtual serial* log() const = 0; // takes the lines about calls, or null

protected:
    ~radio_system() = default;
};

} // namespace tarv_os
