// Checks whether a text has a part. If the check fails, it shows both.
#pragma once

#include "common/lib/str.h"

#include <gtest/gtest.h>

namespace tarv_os {

inline testing::AssertionResult has_part(str::view text, std::string_view part) {
    return (str::contains(text, part) ? testing::AssertionSuccess() : testing::AssertionFailure())
           << '"' << part << "\" in " << std::string_view(text);
}

} // namespace tarv_os

#define EXPECT_HAS(text, part) EXPECT_TRUE(tarv_os::has_part(text, part))
#define EXPECT_LACKS(text, part) EXPECT_FALSE(tarv_os::has_part(text, part))
