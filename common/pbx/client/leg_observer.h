// Observes a call leg. The observer may be deleted before the leg, or move to another leg.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"

namespace tarv_os {

class leg_observer {
public:
    leg_observer() = default;
    leg_observer(const leg_observer&) = delete;
    leg_observer& operator=(const leg_observer&) = delete;

    pbx_connector_api* leg() const { return leg_; } // null if there is none, or it has ended
    // Leaves the previous leg, and reports the state of the new one.
    void observe_leg(pbx_connector_api& leg);
    void leave_leg();

protected:
    ~leg_observer() { leave_leg(); }

    // The flags contain the call_state in their low bits.
    virtual void new_state(uint16_t flags) = 0;
    virtual void sent_to_endpoint(const event&) {}
    virtual void leg_ended() = 0; // called after the leg's user has notified its observers

private:
    class hook;

    pbx_connector_api* leg_ = nullptr;
    hook* hook_ = nullptr; // owned by the leg
};

} // namespace tarv_os
