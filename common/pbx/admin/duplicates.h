// Each number and name belongs to one object, from when a change gives it to him.
#pragma once

#include "common/pbx/record/object_update.h"

namespace tarv_os {

class pbx_api;

// An error text when the record has something that another object has or gets; else null. Only what
// the change sets is checked, so that a clash which came from elsewhere blocks no other change.
const char* find_duplicate(pbx_api& pbx, const std::string& own_cn, const pbx_object_update& update,
                           const user_record& record);
// Whether any of its numbers and names is another's, too.
bool shares_ids(pbx_api& pbx, const std::string& own_cn, const user_record& record);
// Who has in force what a newcomer wants came before him, though he may once have had to yield.
void confirm_holders(pbx_api& pbx, const user_record& newcomer);

} // namespace tarv_os
