// Records the debug output in tests that have no script.
#pragma once

#include "test/unit/no_script.h"

#include <string>
#include <vector>

namespace tarv_os {

struct debug_recorder final : no_script {
    std::vector<std::string> blocks; // one for each call

    [[noreturn]] void error(const char* text) override {
        for (const std::string& block : blocks)
            fprintf(stderr, "%s\n", block.c_str());
        no_script::error(text);
    }
    void debug_text(std::string_view text) override { blocks.emplace_back(text); }
};

} // namespace tarv_os
