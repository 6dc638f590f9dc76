// The configuration and the contacts that the PBX sends to the phones of a user with
// "phone-config".
#pragma once

#include <cstdint>
#include <string>

namespace tarv_os {

class pbx_registration;
class pbx_user;

// What a RAS_TARVELONICS_DATA between a phone and the PBX holds.
namespace provisioning_command {
enum : uint8_t { phone_config = 1, profiles, contact_change };
}

void provision(const pbx_registration& registration); // nothing without that setting
std::string provisioning_of(const pbx_user& user);    // differs when his phones need it again

} // namespace tarv_os
