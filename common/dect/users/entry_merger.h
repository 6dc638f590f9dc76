// Merges entries of the directory into the database.
#pragma once

#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

struct users_context;

// The entry comes from a search or a change, and holds the secrets, the system, or a user.
void merge_entry(users_context& database, const ldap_entry& entry);

// Call when the key for the users' passwords has become known.
void read_missing_passwords(users_context& database);

} // namespace tarv_os
