// Keeps numbers and names unique. An object owns its number and names from the moment that a change
// assigns them.
#pragma once

#include "common/pbx/record/object_update.h"

namespace tarv_os {

class pbx_api;

// Returns an error text if another object has a number or name of the record, or will get it by a
// pending change; otherwise null. Checks only what the update sets, so that an existing clash
// doesn't block other changes.
const char* find_duplicate(pbx_api& pbx, const std::string& own_cn, const pbx_object_update& update,
                           const user_record& record);
// Whether another object has any of the record's numbers or names.
bool has_duplicate(pbx_api& pbx, const std::string& own_cn, const user_record& record);
// Call when `newcomer` gets numbers or names that other objects already have: clears the mark
// `gives_way` of these objects, so that they keep their numbers and names.
void keep_ids_of_holders(pbx_api& pbx, const user_record& newcomer);

} // namespace tarv_os
