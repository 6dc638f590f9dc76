// A radio's copy of the handsets and settings of its system, as the radio's calls see it.
#pragma once

#include "common/dect/dectendpoint_if.h"
#include "common/dect/system_settings.h"

namespace tarv_os {

class radio_handsets : public system_settings_source {
public:
    // Null for none. Keep the IPEI, not the record.
    virtual dectendpoint_if* find_handset(std::string_view ipei) = 0;
    virtual dectendpoint_if* find_handset_by_cki(std::string_view cki) = 0;
    virtual dectendpoint_if* next_handset(std::string_view ipei) = 0; // the first behind that IPEI
    // The air side knows handsets by numbers: `ref` in its events, `reference` in its setups.
    virtual dectendpoint_if* find_reference(context_t reference) = 0;

    virtual serial* log() const = 0; // takes the lines about calls, or null

protected:
    ~radio_handsets() = default;
};

} // namespace tarv_os
