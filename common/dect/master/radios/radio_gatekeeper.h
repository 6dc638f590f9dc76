// The gatekeepers at which the radios and the standby masters register, and the signaling on which
// their messages and calls travel.
#pragma once

#include "common/voip/call_end.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct master_context;

class radio_gatekeeper {
public:
    explicit radio_gatekeeper(master_context& master) : master_(master) {}

    // The database's settings came or changed: the gatekeeper appears, or gets its new name.
    // Whether it has just appeared.
    bool update_name();
    // The one for radios without a configuration, "RADIOS-UNINIT"; `changed` is the mode or PARI.
    void update_unconfigured(bool wanted, bool changed);

    bool running() const { return gatekeeper_.get(); }
    signaling* stack() const { return signaling_; } // null before it runs
    void verify_all();                              // they all register again
    void verify(const ip_addr& addr, uint16_t port);

    void gatekeeper_event(event& e);
    void unconfigured_event(event& e);
    void message(ras_event_tarvelonics_data& data); // of a registered radio

private:
    master_context& master_;
    serial_ref gatekeeper_;
    serial_ref unconfigured_;
    serial_ptr<signaling> signaling_;
    serial_ptr<call> listener_;
};

} // namespace tarv_os
