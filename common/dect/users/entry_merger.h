// Merges entries of the directory into the database.
#pragma once

#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

struct users_context;

// Handles an entry from a search or a change: the secrets, the system, a user of this system, or
// anything else.
void merge_entry(users_context& database, const ldap_entry& entry);

// Call when the key for the users' passwords has become known.
void read_missing_passwords(users_context& database);

} // namespace tarv_os
