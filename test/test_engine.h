// Runs scripts: gives their commands to test objects, and answers the code under test from the
// steps that follow.
#pragma once

#include "test/script_file.h"
#include "test/test_report.h"

#include <queue>
#include <vector>

namespace tarv_os {

class test_engine final : public test {
public:
    explicit test_engine(const char* report_file); // also sets the_test to this engine
    ~test_engine() { the_test = nullptr; }

    void add_script(const char* file_name) { scripts_.emplace(file_name); }
    // Runs all steps, and adds remarks on everything that was ignored. A failure ends the program.
    void run();
    [[noreturn]] void exit(int status); // closes the report

    script_element next_step_of(const char* object) override;
    void put_back() override;
    [[noreturn]] void error(const char* text) override;
    void announce(const char* object) override { report_.announce(object); }
    void report_exe(const char* object, packet content) override;
    void report_chk(const char* object, packet content) override;
    void debug_text(std::string_view text) override { report_.debug_text(text); }
    void remark(const std::string& text) override { remark(text, place()); }

private:
    struct remark_at {
        script_place place;
        std::string text;
        bool operator==(const remark_at&) const = default;
    };

    script_element advance();
    void open(const std::string& file_name);
    void include(const script_element& step);
    void execute(const script_element& step);

    script_place place() const; // of the current step
    void remark(const std::string& text, const script_place& place);
    enum class step_is : uint8_t { under_way, done };
    void remark_on_ignored(const script_element& step, const script_place& place, step_is reached);
    std::string explanation() const;

    test_report report_;
    std::queue<std::string> scripts_; // scripts that are still to be run
    std::vector<script_file> files_;  // the current script, followed by the files that it includes
    std::string file_name_;           // name of the last file in files_
    script_element step_;             // the current step
    bool put_back_ = false;
    bool check_taken_ = false; // the step is a check that its object has received
    bool used_up_ = false;     // there are no more steps
    bool failed_ = false;

    script_element executed_; // "exe" step in progress
    script_place executed_at_;
    bool later_steps_taken_ = false; // modules have taken steps that follow executed_
    std::vector<remark_at> remarks_; // from the oldest to the latest
};

} // namespace tarv_os
