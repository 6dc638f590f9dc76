// Notifies the air side of the masters as a whole: the identity that the master has assigned,
// whether there is a master, and whether the radio may be on the air.
#pragma once

#include "common/os/callback_timer.h"
#include "common/voip/party.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct radio_parts;

class air_activation {
public:
    explicit air_activation(radio_parts& radio);

    // For a configured registration. `alias` is the identity that the primary master assigns.
    void master_up(const packet& alias);
    void master_down();

    // Call check_up() when a registration has come up or has received all handsets, and
    // check_down() after a loss.
    void check_up();
    void check_down();
    // A radio that knows all handsets waits until all registrations have received theirs. Call this
    // also when a registration has ended.
    void check_complete();
    void reconfigure_when_up() { reconfigures_ = true; }
    bool reconfigures() const { return reconfigures_; }

    // True if the air side was notified that there is a master. Only used if the radio knows all
    // handsets.
    bool announced() const { return announced_; }
    const text& identity() const { return identity_; } // assigned by the master

private:
    void deactivate();

    radio_parts& parts_;
    callback_timer deactivation_timer_;
    sig_party master_;
    text identity_;
    bool down_reported_ = true;
    bool announced_ = false;
    bool reconfigures_ = false;
    bool active_ = false;
};

} // namespace tarv_os
