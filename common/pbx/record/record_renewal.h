// Changes of entries that others write too, among them the user databases of DECT systems.
#pragma once

#include "common/pbx/record/admin_record.h"
#include "common/pbx/record/user_record.h"

namespace tarv_os {

// For the change of a record to another; without `before` the object is new. What has been written
// meanwhile stays, but for the values that this change sets itself.
ldap_renewal renewal_of(const user_record* before, const user_record& written);
ldap_renewal renewal_of(const admin_record& before, const admin_record& written);

} // namespace tarv_os
