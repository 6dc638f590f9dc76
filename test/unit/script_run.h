// Runs script steps inside a C++ test, against code under test that the test defines.
#pragma once

#include "common/os/module.h"
#include "test/test_engine.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <unistd.h>

namespace tarv_os {

inline std::string content_of_file(const std::string& name) {
    std::ostringstream all;
    all << std::ifstream(name).rdbuf();
    return all.str();
}

// Returns the error that ended the run, or "" if all steps passed.
inline std::string error_in(const std::string& report) {
    const std::string cause = "<error cause=\"";
    const size_t at = report.find(cause);
    if (at == report.npos)
        return {};
    const size_t begin = at + cause.size();
    return report.substr(begin, report.find('"', begin) - begin);
}

struct script_run {
    std::string report;
    std::string error;

    // Runs the steps in a separate process, so each run starts at time 0 and without module
    // instances.
    explicit script_run(const std::string& steps) {
        // The process id makes the file name unique, because other tests run at the same time.
        const std::string file = testing::TempDir() + "script_run_" + std::to_string(getpid());
        std::ofstream(file) << "<test><steps>" << steps << "</steps></test>";
        const std::string report_file = file + ".out";
        const auto run = [&] {
            test_engine engine(report_file.c_str());
            engine.add_script(file.c_str());
            engine.run();
            engine.exit(0);
        };
        int status = 0;
        const auto has_exited = [&](int how) {
            status = how;
            return WIFEXITED(how);
        };
        EXPECT_EXIT(run(), has_exited, "");

        report = content_of_file(report_file);
        error = error_in(report);
        EXPECT_EQ(WEXITSTATUS(status), error.empty() ? 0 : 1) << steps << '\n' << report;
        std::remove(file.c_str());
        std::remove(report_file.c_str());
    }
};

inline std::string error_of(const std::string& steps) {
    return script_run(steps).error;
}

inline void expect_shown(const script_run& run, const std::string& text) {
    EXPECT_NE(run.report.find(text), run.report.npos) << text << '\n' << run.report;
}

struct expected_run {
    std::string steps;
    const char* error;
    const char* shown; // text that the report must contain
};

inline void expect_runs(std::initializer_list<expected_run> runs) {
    for (const auto& [steps, error, shown] : runs) {
        const script_run run(steps);
        EXPECT_EQ(run.error, error) << steps;
        expect_shown(run, shown);
    }
}

// Base class of code under test that scripts can start as a module.
class tested_module : public serial, public module_entity {
public:
    explicit tested_module(arguments start_line)
        : serial(start_line[0], *this), module_entity(start_line[0]) {}
    serial* get_serial() override { return this; }
};

// Returns a step that starts a module.
inline std::string start(const std::string& cmdline) {
    return "<exe obj='modman'><start cmdline='" + cmdline + "'/></exe>";
}

} // namespace tarv_os
