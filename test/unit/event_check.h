// Compares an event with a script element, as checks in scripts do.
#pragma once

#include "test/script_form.h"
#include "test/unit/no_script.h"

#include <gtest/gtest.h>

namespace tarv_os {

// The name of the first field to which the element gives another value, "type" for another event,
// or "" if the event matches.
inline std::string difference(const event& sent, std::string_view xml) {
    const auto [expected, field] = check_event(sent, element_of(xml));
    return !expected ? "type" : field ? field : "";
}

} // namespace tarv_os
