// Everything that the parts of the master share, and the references by which they find each other.
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/dect/master/context/directory_state.h"
#include "common/dect/master/context/master_log.h"
#include "common/dect/master/context/master_options.h"
#include "common/dect/master/context/master_role.h"
#include "common/lib/ip_addr.h"
#include "common/os/serial_ptr.h"
#include "common/voip/signaling.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

class broadcast_gatekeeper;
class cki_reservations;
class handover_table;
class idle_displays;
class handset_locations;
class handset_requests;
class incoming_calls;
class master_call_table;
class master_endpoints;
class mirror_link;
class mobility_link;
class offered_calls;
class paging;
class radio_gatekeeper;
class radio_supervision;
class radio_table;
class registration_pace;
class registration_supervision;
class role_change;
class standby_link;
class standby_masters;
class system_calls;
class trunk_table;
class master_statistics;

// Neighbouring modules, looked up by name at the first update. Each may be missing.
struct master_neighbours {
    serial_ptr<voip_provider> radios;
    // Stack towards the PBX; without a separate one, the same as `radios`.
    serial_ptr<voip_provider> trunks;
    serial_ptr<signaling> test_calls;
    serial_ptr<serial> sockets; // reports our address towards a peer
    serial_ptr<serial> airsync; // synchronises the radios' air interface
};

// How handsets register at the PBX, as configured at the start: changes need a restart.
struct trunk_settings {
    ip_addr gk, alt_gk;
    text gk_id;
    text proxy, alt_proxy, alt_proxy2, alt_proxy3;
    text stun_server;
    pbx_protocol protocol = pbx_protocol::h323;
    uint32_t reg_ttl = 0;
};

// Contexts of the objects that the master has on protocol stacks, so that it knows where an event
// comes from. Endpoints are numbered from first_endpoint on.
enum master_binding : context_t {
    unbound,
    radios_gatekeeper,
    unconfigured_gatekeeper,
    radios_signaling,
    radios_listener,
    standby_registration,
    airsync_module,
    first_endpoint = 0x100
};

struct master_context {
    serial& self;     // user of all objects that the parts create; receives their SERIAL_CLOSE
    const char* name; // name of the module's instance
    dectusers_if& users;
    const master_options& options;
    const master_role& role;
    master_log& log;
    const directory_state& directory;
    master_statistics& statistics;

    radio_table& radios;
    radio_gatekeeper& gatekeeper;
    radio_supervision& missing_radios;
    broadcast_gatekeeper& broadcast;

    master_endpoints& endpoints;
    handset_locations& locations;
    handset_requests& requests;
    cki_reservations& reservations;
    idle_displays& displays;
    registration_supervision& registrations;
    registration_pace& pace;

    master_call_table& calls;
    paging& pages;
    incoming_calls& incoming;
    offered_calls& offered;
    handover_table& handovers;
    system_calls& system;

    trunk_table& trunks;

    role_change& change;
    standby_link& primary;
    standby_masters& standbys;
    mirror_link& mirror;
    mobility_link& mobility;

    master_neighbours neighbours;
    trunk_settings trunk; // valid after the first update
    // Options of calls to the PBX.
    uint32_t call_options = call_option::h245_tunneling | call_option::faststart;
    uint32_t dev_mm_support = 0; // mobility master capabilities of this device, sent to radios
    context_t last_handle = 0;

    // Handsets have no registrations of their own: the PBX reaches all of them over the trunks.
    bool trunk_mode() const { return trunk.protocol == pbx_protocol::plenvar; }
    context_t new_handle() { return ++last_handle; } // identifies a registration

    // ---- Data for registrations at this master
    std::string gatekeeper_name() const; // the system's name, or the device's if it has none
    octets registration_key() const; // derived from the system's password; empty without a password
    ip_addr own_address_towards(const ip_addr& peer) const;
    bool is_own_device(const ip_addr& peer) const; // true for loopback and for our own address
};

} // namespace tarv_os
