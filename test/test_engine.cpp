#include "test/test_engine.h"

#include "common/os/debug.h"

#include <cstdlib>
#include <cstring>

namespace tarv_os {

constinit test* the_test = nullptr;

test_engine::test_engine(const char* report_file) {
    the_test = this;
    if (!report_.open(report_file))
        fail("file open failed");
}

void test_engine::exit(int status) {
    report_.close();
    fflush(nullptr);
    // Static objects stay as they are: their destructors would ask for steps.
    std::_Exit(status);
}

void test_engine::error(const char* text) {
    printf("Error: %s\n", text);
    if (!std::exchange(failed_, true)) // or writing the error has failed itself
        report_.error(text, file_name_);
    exit(1);
}

// ---- The steps

void test_engine::open(const char* file_name) {
    file_name_ = file_name;
    files_.emplace_back(file_name_);
}

script_element test_engine::advance() {
    if (std::exchange(put_back_, false))
        return step_;
    for (;;) {
        if (files_.empty()) {
            if (scripts_.empty())
                return step_ = {};
            open(scripts_.front().c_str());
            scripts_.pop();
        }
        step_ = files_.back().next_step();
        if (step_) {
            report_.step(step_);
            // Any end tag closes an element: where one is missing, the next steps lie in this one.
            if (step_.child("exe") || step_.child("chk")) {
                debug::printf("an end tag is missing before the step in this step");
                fail("XML read error");
            }
            return step_;
        }
        files_.pop_back();
        if (!files_.empty())
            file_name_ = files_.back().name();
    }
}

void test_engine::include(const script_element& step) {
    const char* file_name = step.attribute("file");
    if (!file_name)
        fail("file open failed");
    open(file_name);
}

script_element test_engine::next_step_of(const char* object) {
    script_element step = advance();
    while (!strcmp(step.name(), "inc")) {
        include(step);
        step = advance();
    }
    const char* named = step.attribute("obj");
    return !strcmp(step.name(), "chk") && named && !strcmp(named, object) ? step : script_element();
}

void test_engine::run() {
    while (const script_element step = advance()) {
        const std::string_view kind = step.name();
        if (kind == "exe")
            execute(step);
        else if (kind == "inc")
            include(step);
        else {
            const char* object = step.attribute("obj");
            debug::printf("exe expected, ev=%s, obj=%s.", kind, object ? object : "");
            fail("exe expected");
        }
    }
}

void test_engine::execute(const script_element& step) {
    const char* name = step.attribute("obj");
    if (!name)
        fail("obj missing");
    test_object* object = find_test_object(name);
    if (!object)
        fail("obj not found");
    object->exe(step);
}

// ---- The report

void test_engine::report_exe(const char* object, packet content) {
    report_.record("exe", object, content);
}

void test_engine::report_chk(const char* object, packet content) {
    report_.record("chk", object, content);
}

} // namespace tarv_os
