// What the air side hears of the masters as a whole: who the master is, whether there is one, and
// whether the radio is to be on the air.
#pragma once

#include "common/os/part_timer.h"
#include "common/voip/party.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct radio_parts;

class air_activation {
public:
    explicit air_activation(radio_parts& radio);

    // Of a configured registration. The primary master names the radio by an alias.
    void master_up(const packet& alias);
    void master_down();

    // After any registration has come up or has been told all handsets, and after any loss.
    void check_up();
    void check_down();
    // A radio with system argument 0 waits until all registrations have been told their handsets;
    // one that has ended is no longer waited for.
    void check_complete();
    void reconfigure_when_up() { reconfigures_ = true; }
    bool reconfigures() const { return reconfigures_; }

    bool announced() const { return announced_; } // the master, to a radio with system argument 0
    const text& identity() const { return identity_; } // what the master has called the radio

private:
    void deactivate();

    radio_parts& parts_;
    part_timer deactivation_timer_;
    sig_party master_;
    text identity_;
    bool down_told_ = true;
    bool announced_ = false;
    bool reconfigures_ = false;
    bool active_ = false;
};

} // namespace tarv_os
