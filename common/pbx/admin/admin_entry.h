// Changes to the PBX's own directory entry, "_ADMIN_", which is always written as a whole.
#pragma once

#include "common/pbx/admin/object_change.h"
#include "common/pbx/directory/user_store.h"

namespace tarv_os {

// Members that aren't set leave the stored values unchanged.
struct admin_update {
    std::optional<std::string> password;
    std::optional<std::string> kerberos_password; // an empty text removes the stored password
    std::optional<std::vector<filter_record>> filters;
    written_elements elements; // the XML from which `filters` were read
    std::optional<access_lists> access;
};

// Returns null or an error text, like object_modify(). If the PBX hasn't decrypted its stored key
// yet, the password must decrypt it. If nothing else changes, the requester is notified before this
// returns.
const char* set_passwords(pbx_api& pbx, object_update_pending* requester,
                          const admin_update& update);

// The PBX's filters by name, including those that are only referred to.
std::vector<filter_record> all_filters(pbx_api& pbx);

// The latest entry, on which the next change builds. Its filters are sorted by name, and their
// destinations are in the order in which they are tried.
admin_record next_admin_record(pbx_api& pbx);
directory_write admin_entry_write(admin_record record);

} // namespace tarv_os
