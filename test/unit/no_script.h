// Replaces the script engine in tests and benchmarks that have no script.
#pragma once

#include "common/os/debug.h"
#include "test/script_text.h"

#include <cstdio>
#include <cstdlib>

namespace tarv_os {

// Returns a single element as if it were in a script.
inline script_element element_of(std::string_view xml) {
    const auto text = std::make_shared<script_text>(xml.size() + 1);
    text->buffer[xml.copy(text->buffer.get(), xml.size())] = 0;
    if (text->document.read() != xml_io::result::complete)
        fail(("not a whole element: " + std::string(xml)).c_str());
    return {text, 0};
}

// Replaces the script engine while this object exists. It has no steps and writes no report.
class no_script : public test {
public:
    no_script() : before_(std::exchange(the_test, this)) {}
    virtual ~no_script() { the_test = before_; }
    no_script(const no_script&) = delete;
    no_script& operator=(const no_script&) = delete;

    script_element next_step_of(const char*) override { return {}; }
    void put_back() override {}
    [[noreturn]] void error(const char* text) override {
        fprintf(stderr, "failed: %s\n", text);
        std::_Exit(1);
    }
    void announce(const char*) override {}
    void report_exe(const char*, packet) override {}
    void report_chk(const char*, packet) override {}
    void debug_text(std::string_view) override {}

private:
    test* const before_;
};

} // namespace tarv_os
