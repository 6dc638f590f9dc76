// Compares an event with a script element, as checks in scripts do.
#pragma once

#include "test/script_form.h"
#include "test/unit/no_script.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Compares an event with a script element. Returns the name of the first field that differs, "type"
// if the element describes another event, or "" if they are equal.
inline std::string difference(const event& sent, std::string_view xml) {
    const auto [expected, field] = check_event(sent, element_of(xml));
    return !expected ? "type" : field ? field : "";
}

} // namespace tarv_os
