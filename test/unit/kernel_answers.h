// Answers the kernel calls for random numbers, date and time stamp in tests without a script.
// Records the moments that the code under test reports.
#pragma once

#include "common/lib/format.h"
#include "test/unit/no_script.h"

#include <gtest/gtest.h>

namespace tarv_os {

// A kernel call for anything else fails the test.
class kernel_answers final : public no_script {
public:
    uint32_t random = 0x12345678;
    uint32_t step = 0x01030507; // difference between two random numbers
    uint32_t date = 1000000000;
    std::string moments; // XML elements for the moments that the code under test may report
    std::string debug;   // the debug output of the code under test

    script_element next_step_of(const char* object) override {
        EXPECT_TRUE(text(object) == "kernel" || text(object) == "test_watch") << object;
        const std::string xml = lib_string("<chk><get_random ret='%u'/><get_date ret='%u'/>"
                                           "<get_timestamp ret='8000'/>%s</chk>",
                                           random, date, moments);
        random += step;
        return element_of(xml);
    }
    void debug_text(std::string_view text) override { debug += text; }
};

} // namespace tarv_os
