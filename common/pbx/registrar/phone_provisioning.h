// The configuration and the contacts that the PBX sends to the phones of a user with
// "phone-config".
#pragma once

#include <cstdint>
#include <string>

namespace tarv_os {

class pbx_registration;
class pbx_user;

// The contents of a RAS_TARVELONICS_DATA between a phone and the PBX.
namespace provisioning_command {
enum : uint8_t { phone_config = 1, profiles, contact_change };
}

// These do nothing unless the user has "phone-config".
void provision(const pbx_registration& registration);
void provision_profiles(const pbx_registration& registration);
std::string provisioning_of(const pbx_user& user); // changes when the phones need an update

} // namespace tarv_os
