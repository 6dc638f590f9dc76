// What a PBX knows about the calls of its users.
#pragma once

#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "test/stories/story.h"

namespace tarv_os {

// A call that only rings at the user doesn't count.
inline void check_busy_count(const pbx_user& user, unsigned expected) {
    if (const unsigned busy = user.calls().busy(); busy != expected)
        wrong("a user is busy with another number of calls",
              lib_string("%s: %u, not %u", user.cn(), busy, expected));
}

} // namespace tarv_os
