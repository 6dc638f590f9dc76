// The H.323 registrations between masters, radios, standby masters, mirrors and the mobility
// master.
#pragma once

#include "common/voip/signaling.h"

namespace tarv_os {

// ---- Ports on which the signalings listen.

namespace dect_port {
enum : uint16_t {
    radios = 1716,           // of a master, for its radios
    master = 1718,           // of a radio, for its master
    broadcast = 1722,        // of a master, for broadcast calls
    broadcast_radios = 1724, // of a radio, for the radios below it
    broadcast_master = 1726, // of a radio, for who is above it
    learned_masters = 1728,  // and every second one from there on
};
}

// ---- Aliases: a role and a name, "RADIO:ZB11-01-02-03".

namespace dect_role {
constexpr char radio[] = "RADIO:";
constexpr char standby[] = "MASTER-STANDBY:";
constexpr char master[] = "MASTER:"; // at the mobility master, and in a mirror's answer
constexpr char mirror[] = "MASTER-MIRROR:";
constexpr char broadcast[] = "RADIO-BC:";
} // namespace dect_role

std::string dect_device_id(); // "product-serial", both in short
packet dect_alias(std::string_view role, std::string_view name);

// The first alias of a request, at most 127 characters, and what it says behind the role; none for
// another role.
std::string dect_alias_text(const packet& aliases);
enum class role_case : uint8_t { exact, ignored };
text dect_name_in_role(std::string_view alias, std::string_view role, role_case letters);
text dect_broadcast_name(const packet& aliases); // of a radio that asks for broadcast calls

// ---- Reasons of a rejection or a loss.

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
const char* dect_reason_text(uint16_t reason); // "Reason unknown." for any other

// ---- Signalings. The caller adds what else is special to his.

// At which others register. It takes nothing from a port that the PBX shares.
signaling_config dect_registrar(const char* name, serial& user, uint16_t port);

// Which registers at another master.
struct dect_registrar_place {
    ip_addr addr;
    ip_addr alternate;
    text gk_id;
    octets key; // voip_provider::protect_password() of the password
};
signaling_config dect_registration(const char* name, serial& user, const dect_registrar_place& at,
                                   packet alias);

constexpr uint32_t dect_call_options = 6; // of calls between masters and radios

} // namespace tarv_os
