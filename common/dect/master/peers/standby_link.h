// A standby master's registration at its primary. When the registration is lost, the standby takes
// over.
#pragma once

#include "common/dect/master/peers/master_registration.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

class standby_link {
public:
    explicit standby_link(master_context& master);

    void start(); // registers if this master is a standby and its users are loaded
    bool exists() const { return registration_.exists(); }
    void send_radio_info(); // sends our region and the state of the directory
    void send(packet message) { registration_.send(std::move(message)); }
    void registration_event(event& e);

private:
    void on_up(ras_event_registration_up&);
    void on_down(ras_event_registration_down& e);
    void on_message(ras_event_tarvelonics_data& data);

    master_context& master_;
    master_registration registration_;
};

} // namespace tarv_os
