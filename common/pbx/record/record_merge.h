// Merges changes to directory entries that others write too, such as the user databases of DECT
// systems.
#pragma once

#include "common/pbx/record/admin_record.h"
#include "common/pbx/record/user_record.h"

namespace tarv_os {

// Merges a change from `before` to `written` with values that others have written in the meantime:
// only values that the change sets are overwritten. `before` is null for a new object.
ldap_renewal merge_of(const user_record* before, const user_record& written);
ldap_renewal merge_of(const admin_record& before, const admin_record& written);

} // namespace tarv_os
