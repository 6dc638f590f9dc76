// The H.323 registrations between masters, radios, standby masters, mirrors and the mobility
// master.
#pragma once

#include "common/voip/signaling.h"

namespace tarv_os {

// ---- Ports of the signalling stacks

namespace dect_port {
enum : uint16_t {
    radios = 1716,           // master: registrations of its radios
    master = 1718,           // radio: connection to its master
    broadcast = 1722,        // master: registrations for broadcast calls
    broadcast_radios = 1724, // radio: broadcast registrations of the radios below it
    broadcast_master = 1726, // radio: its own broadcast registration
    // Radio: at masters to which another master has referred it: 1728, 1730 ...
    learned_masters = 1728,
};
}

// ---- Aliases: a role and a name, "RADIO:ZB11-01-02-03".

namespace dect_role {
constexpr char radio[] = "RADIO:";
constexpr char standby[] = "MASTER-STANDBY:";
constexpr char master[] = "MASTER:"; // used at the mobility master, and in a mirror's confirmations
constexpr char mirror[] = "MASTER-MIRROR:";
constexpr char broadcast[] = "RADIO-BC:";
} // namespace dect_role

std::string dect_device_id(); // "PRODUCT-SERIAL", with the short forms of both
packet dect_alias(std::string_view role, std::string_view name);

std::string dect_alias_text(const packet& aliases); // the first alias, at most 127 characters
// The name that follows the role in an alias, or null if the alias has another role.
enum class role_case : uint8_t { exact, ignored };
text dect_name_in_role(std::string_view alias, std::string_view role, role_case letters);
// Name of a radio that registers for broadcast calls.
text dect_broadcast_name(const packet& aliases);

// ---- Reasons for refusing or losing a registration

enum class dect_reason : uint16_t {
    none = 0,
    timeout = 1,
    closed_by_server = 2,
    undefined = 6,
    security_denial = 11,
    not_authorized = 33,
    incompatible_firmware = 35,
    standby_not_active = 36,
    deployment_mode = 37,
    booting = 38,
    no_alias = 39,
    duplicate = 40,
    anonymous_down = 41,
    anonymous_not_configured = 42,
    pari_not_configured = 43,
    wrong_pbx_type = 44,
    standby_to_standby = 45,
    not_in_master_mode = 46,
    already_configured = 47,
    not_in_mirror_mode = 50,
    not_active = 51,
    radio_list_full = 52,
};
const char* dect_reason_text(uint16_t reason); // "Reason unknown." for an unknown reason

// ---- Configurations of signalings: callers add their own options

// Configuration of a gatekeeper at which other devices register. Its full address mask keeps the
// gatekeeper from accepting calls on a port that it shares with the PBX. Send RAS_STOP to the new
// signaling: it then listens, but doesn't register itself.
signaling_config dect_registrar(const char* name, serial& user, uint16_t port);

// Address and credentials for registering at another master.
struct dect_registration_target {
    ip_addr addr;
    ip_addr alternate;
    text gk_id;
    octets key; // result of voip_provider::protect_password()
};
signaling_config dect_registration(const char* name, serial& user,
                                   const dect_registration_target& at, packet alias);

constexpr uint32_t dect_call_options = 6; // options of the calls between masters and radios

} // namespace tarv_os
