// Changes of the PBX's own entry, "_ADMIN_", which is always written whole.
#pragma once

#include "common/pbx/admin/object_change.h"
#include "common/pbx/directory/user_store.h"

namespace tarv_os {

// What isn't set stays as it is.
struct admin_update {
    std::optional<std::string> password;
    std::optional<std::string> kerberos_password; // the empty one removes it
    std::optional<std::vector<filter_record>> filters;
    std::optional<access_lists> access;
};

// As object_modify. A PBX without its key takes the password as the one that opens the stored key;
// when nothing else is to change, the requester hears of the success before this returns.
const char* set_passwords(pbx_api& pbx, object_update_pending* requester,
                          const admin_update& update);

// What the next change builds on. Its filters are in the order of their names.
admin_record next_admin_record(pbx_api& pbx);
directory_write admin_entry_write(admin_record record, ldap_mod_op op);

} // namespace tarv_os
