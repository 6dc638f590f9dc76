// The part of the DECT system that a radio's calls use.
#pragma once

#include "common/dect/system_settings.h"
#include "common/os/event.h"

namespace tarv_os {

class radio_system : public system_settings_source {
public:
    virtual serial* log() const = 0; // receives log lines about calls; may be null

protected:
    ~radio_system() = default;
};

} // namespace tarv_os
