// The kernel's random numbers, date and time stamp for tests without a script, and the moments that
// the code under test reports.
#pragma once

#include "common/lib/format.h"
#include "test/script_text.h"
#include "test/test.h"

#include <gtest/gtest.h>

namespace tarv_os {

inline script_element script_step(const std::string& xml) {
    const auto step = std::make_shared<script_text>(xml.size() + 1);
    step->buffer[xml.copy(step->buffer.get(), xml.size())] = 0;
    step->document.read();
    return {step, 0};
}

// Stands in for the script engine as long as it lives, and expects no other calls.
class kernel_answers final : public test {
public:
    kernel_answers() : before_(std::exchange(the_test, this)) {}
    ~kernel_answers() { the_test = before_; }

    uint32_t random = 0x12345678;
    uint32_t step = 0x01030507; // from one random number to the next
    uint32_t date = 1000000000;
    std::string moments; // an element for each one that may be reported
    std::string debug;   // what the code under test has written

    script_element next_step_of(const char* object) override {
        EXPECT_TRUE(text(object) == "kernel" || text(object) == "test_watch") << object;
        const std::string xml = lib_string("<chk><get_random ret='%u'/><get_date ret='%u'/>"
                                           "<get_timestamp ret='8000'/>%s</chk>",
                                           random, date, moments);
        random += step;
        return script_step(xml);
    }
    void put_back() override {}
    void error(const char* text) override {
        ADD_FAILURE() << text;
        std::abort();
    }
    void announce(const char*) override {}
    void report_exe(const char*, packet) override {}
    void report_chk(const char*, packet) override {}
    void debug_text(std::string_view text) override { debug += text; }

private:
    test* const before_;
};

} // namespace tarv_os
