// Follows the call of a leg for an object that may end before it, and may move to another.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"

namespace tarv_os {

class leg_watch {
public:
    leg_watch() = default;
    leg_watch(const leg_watch&) = delete;
    leg_watch& operator=(const leg_watch&) = delete;

    pbx_connector_api* leg() const { return leg_; } // null when there is none, or none any more
    // Leaves the one before, and reports the state of this one.
    void watch_leg(pbx_connector_api& leg);
    void leave_leg();

protected:
    ~leg_watch() { leave_leg(); }

    // The flags of the state word; the call_state stands in the low bits.
    virtual void new_state(uint16_t flags) = 0;
    virtual void sent_to_endpoint(const event&) {}
    virtual void leg_ended() = 0; // before the observers of its user hear of it

private:
    class hook;

    pbx_connector_api* leg_ = nullptr;
    hook* hook_ = nullptr; // belongs to the leg
};

inline call_state call_state_in(uint16_t flags) {
    return static_cast<call_state>(flags & 0x1f);
}

} // namespace tarv_os
