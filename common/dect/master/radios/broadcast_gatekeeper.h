// Calls to all handsets go to a tree of radios, which register at a gatekeeper of their own. The
// master serves ten of them itself, and redirects any other radio to the one that has the fewest
// radios below it.
#pragma once

#include "common/dect/master/radios/dectmaster_reg.h"

#include <memory>

namespace tarv_os {

struct master_context;
class dectmaster_bc;

// The master's link to the gatekeeper for broadcast calls, which may not exist.
class broadcast_gatekeeper {
public:
    explicit broadcast_gatekeeper(master_context& master);
    ~broadcast_gatekeeper();

    // Call after a change of the database's name or password. Creates the gatekeeper if needed.
    void update();
    void activate(); // call when the master has taken over
    void deactivate();

    // Radios registered at this gatekeeper, oldest registration first.
    std::vector<dectmaster_reg_if*> radios() const;
    dectmaster_reg_if* find(context_t handle) const; // null if not found
    // Registration of the radio with that name.
    dectmaster_reg_if* find_name(std::string_view name) const;
    std::string document() const; // the registrations as the XML element "bc-regs"
    void closed(serial* object);  // call when the object has sent SERIAL_CLOSE

private:
    master_context& master_;
    std::unique_ptr<dectmaster_bc> gatekeeper_;
};

} // namespace tarv_os
