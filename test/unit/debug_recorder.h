// Takes the place of the script engine and keeps the debug text.
#pragma once

#include "test/test.h"

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

namespace tarv_os {

struct debug_recorder final : test {
    std::vector<std::string> said; // block by block

    debug_recorder() { the_test = this; }
    ~debug_recorder() { the_test = nullptr; }

    script_element next_step_of(const char*) override { return {}; }
    void put_back() override {}
    [[noreturn]] void error(const char* text) override {
        for (const std::string& block : said)
            fprintf(stderr, "%s\n", block.c_str());
        fprintf(stderr, "failed: %s\n", text);
        std::_Exit(1);
    }
    void announce(const char*) override {}
    void report_exe(const char*, packet) override {}
    void report_chk(const char*, packet) override {}
    void debug_text(std::string_view text) override { said.emplace_back(text); }
};

} // namespace tarv_os
