// How the form of an event checks one against a script element.
#pragma once

#include "test/script_form.h"
#include "test/unit/no_script.h"

#include <gtest/gtest.h>

namespace tarv_os {

// The first field of the event that the element demands otherwise, "type" for another event, and ""
// when it matches.
inline std::string difference(const event& sent, std::string_view xml) {
    const auto [expected, field] = check_event(sent, element_of(xml));
    return !expected ? "type" : field ? field : "";
}

} // namespace tarv_os
