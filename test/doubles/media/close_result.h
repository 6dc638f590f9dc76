// Checks whether a media channel closed immediately, as "ret" in the step states.
#pragma once

#include "common/os/debug.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

inline void check_close_result(const script_element& asked, bool closed) {
    bool expected = false;
    test_read_attr_unless_false(expected, asked, "ret");
    if (closed == expected)
        return;
    debug::printf("ret=%x", closed);
    fail("ret value");
}

} // namespace tarv_os
