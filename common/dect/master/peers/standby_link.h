// A standby master's registration at its primary. When it is lost, the standby takes over.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/voip/ras_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

struct master_context;

class standby_link {
public:
    explicit standby_link(master_context& master) : master_(master) {}

    void start(); // nothing before all is there that it needs, or when it exists
    bool exists() const { return registration_; }
    void send_radio_info(); // the own region and the state of the directory
    void registration_event(event& e);

private:
    void message(ras_event_tarvelonics_data& data);

    master_context& master_;
    serial_ptr<signaling> registration_;
};

} // namespace tarv_os
