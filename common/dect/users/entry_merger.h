// What the directory tells, brought together with what the database knows.
#pragma once

#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

struct users_context;

// Of a search or of a change: the secrets, the system, a user of ours, or something else.
void merge_entry(users_context& database, const ldap_entry& entry);

// Now there is the key under which the users' passwords are stored.
void read_missing_passwords(users_context& database);

} // namespace tarv_os
