// Script steps inside a C++ test, against code under test that the test brings along.
#pragma once

#include "test/test_engine.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <unistd.h>

namespace tarv_os {

struct script_run {
    std::string error; // that ended the run; empty when all steps passed
    std::string report;

    // In a process of its own, so that each run starts with no instances and no time gone by.
    explicit script_run(const std::string& steps) {
        // Other tests run beside this one.
        const std::string file = testing::TempDir() + "script_run_" + std::to_string(getpid());
        std::ofstream(file) << "<test><steps>" << steps << "</steps></test>";
        const std::string report_file = file + ".out";
        const auto run = [&] {
            test_engine engine(report_file.c_str());
            engine.add_script(file.c_str());
            engine.run();
            engine.exit(0);
        };
        EXPECT_EXIT(
            run(), [](int status) { return WIFEXITED(status); }, "");

        std::ostringstream all;
        all << std::ifstream(report_file).rdbuf();
        report = all.str();
        const std::string cause = "<error cause=\"";
        if (const size_t at = report.find(cause); at != report.npos) {
            const size_t begin = at + cause.size();
            error = report.substr(begin, report.find('"', begin) - begin);
        }
        std::remove(file.c_str());
        std::remove(report_file.c_str());
    }
};

inline std::string error_of(const std::string& steps) {
    return script_run(steps).error;
}

} // namespace tarv_os
