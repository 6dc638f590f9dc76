// Verifies digest logins to modules that have accounts.
#pragma once

#include "common/os/module.h"

namespace tarv_os {

// Whether the response proves that the client knows the password. An empty password is never
// proved.
bool digest_proves(const module_event_login_digest& login, std::string_view password,
                   const serial& client);

// The check in use. Only the test program installs another one.
inline constinit auto* the_digest_check = &digest_proves;

} // namespace tarv_os
