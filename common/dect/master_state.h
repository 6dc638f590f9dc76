// State that a DECT master reports to a radio in the same device.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/observer_list.h"

namespace tarv_os {

enum class pbx_type : uint8_t { none, wex, zuk };
enum class trunk_use : uint8_t { primary, redundant };

// The role of a master within its system.
struct master_state {
    enum class part : uint8_t { off, master, standby, deployment };

    part plays = part::off;
    bool taken_over = false; // standby that has taken over from its primary
    ip_addr other; // at the primary: address of the standby; elsewhere: address of the primary
};

class master_state_monitor : public observer {
public:
    struct changes {
        bool id = false, protocol = false, pbx = false;
    };
    virtual void configuration_changed(changes) {}
    virtual void state_changed(const master_state&) {}
    virtual void pbx_type_changed(pbx_type) {}
    virtual void trunks_changed(trunk_use) {}

protected:
    ~master_state_monitor() = default;
};

} // namespace tarv_os
