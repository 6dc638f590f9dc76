// The tables of a relay: interfaces, routes and registered endpoints.
#pragma once

#include "common/relay/admin/relay_forms.h"
#include "common/relay/interface/gk_registrar.h"
#include "common/relay/routing/gk_route_table.h"

namespace tarv_os {

// Owns the tables. Receives registration events from the protocol stacks, and sends the
// configuration lines that forms have changed.
class gk final : public serial {
public:
    MEM_CLASS(gk, "gk")

    gk(const serial& relay, interface_user& calls, serial* log)
        : serial(relay, "GK", 0), interfaces(*this, calls, log) {}

    void read_line(arguments words); // `words` has at least two words; unknown lines are ignored
    void clear_config();

    gk_interface_table interfaces;
    gk_registrar registrar{*this, interfaces};
    gk_route_table routes{interfaces};
    relay_forms forms{*this, interfaces, registrar, routes};

private:
    void serial_event(serial* sender, event& e) override;
};

} // namespace tarv_os
