#include "test/test_engine.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/module.h"
#include "test/os/kernel.h"
#include "test/script_form.h"

#include <cstdlib>
#include <cstring>

namespace tarv_os {

constinit test* the_test = nullptr;

constexpr size_t max_remarks = 20;

test_engine::test_engine(const char* report_file) {
    the_test = this;
    if (report_.open(report_file))
        return;
    file_name_ = report_file;
    remark(std::strerror(errno));
    fail("file open failed");
}

void test_engine::exit(int status) {
    if (!report_.close())
        fputs("The report is incomplete: it can't be written.\n", stderr);
    fflush(nullptr);
    // Ends the process without destroying static objects: their destructors would ask for steps.
    std::_Exit(status);
}

void test_engine::error(const char* text) {
    printf("Error: %s\n", text);
    fflush(stdout);
    if (!std::exchange(failed_, true)) { // writing the error may fail and come here again
        if (later_steps_taken_)
            remark_on_ignored(executed_, executed_at_, step_is::under_way);
        if (!files_.empty() && files_.back().has_too_many_nodes())
            remark("too many short steps in one file; include a second one");
        const std::string help = explanation();
        report_.debug_text(help);
        report_.error(text, file_name_);
        fprintf(stderr, "%s\n", help.c_str());
    }
    exit(1);
}

// ---- The steps

void test_engine::open(const std::string& file_name) {
    file_name_ = file_name;
    files_.emplace_back(file_name_);
}

// Returns the first child element that looks like "<sip:anna@pbx.example>", or null. Such an
// address needs escapes.
static const char* address_in(const script_element& parent) {
    for (script_element at = parent.first_child(); at; at = at.next_sibling())
        if (const char* found = strpbrk(at.name(), ":@") ? at.name() : address_in(at))
            return found;
    return nullptr;
}

// Detects a missing end tag. Any end tag closes an element, so without its own end tag a step
// contains the next steps.
static bool holds_step(const xml_io& all, xml_io::index element) {
    for (auto at = all.get_tag(element); at != xml_io::none;
         at = all.get_next_tag(element, nullptr, at)) {
        const std::string_view name = all.text(at);
        const bool is_step = (name == "exe" || name == "chk") && all.get_attrib(at, "obj");
        if (is_step || holds_step(all, at))
            return true;
    }
    return false;
}

static std::string why_unclosed(const script_element& step) {
    if (const char* address = address_in(step))
        return lib_string("<%s> is read as an element; in a text write &lt; for <", address);
    return "an end tag is missing: this step holds the next one";
}

script_element test_engine::advance() {
    if (std::exchange(put_back_, false))
        return step_;
    if (std::exchange(check_taken_, false))
        remark_on_ignored(step_, place(), step_is::done);
    later_steps_taken_ = true;
    for (;;) {
        if (files_.empty()) {
            used_up_ = scripts_.empty();
            if (used_up_)
                return step_ = {};
            open(script_path(scripts_.front()));
            scripts_.pop();
        }
        step_ = files_.back().next_step();
        if (step_) {
            if (holds_step(step_.document(), step_.index())) {
                remark(why_unclosed(step_));
                fail("XML read error");
            }
            report_.step(step_);
            if (strcmp(step_.name(), "inc"))
                return step_;
            include(step_);
            continue;
        }
        files_.pop_back();
        if (!files_.empty())
            file_name_ = files_.back().name();
    }
}

void test_engine::include(const script_element& step) {
    if (!step.has("file")) {
        remark("<inc> needs the attribute file");
        fail("file open failed");
    }
    const std::string file_name = script_path(step.attribute("file"));
    if (std::ranges::find(files_, file_name, &script_file::name) != files_.end()) {
        remark("this file includes itself, without end");
        fail("file open failed");
    }
    open(file_name);
}

script_element test_engine::next_step_of(const char* object) {
    const script_element step = advance();
    const char* named = step.attribute("obj");
    check_taken_ = !strcmp(step.name(), "chk") && named && !strcmp(named, object);
    return check_taken_ ? step : script_element();
}

void test_engine::put_back() {
    put_back_ = true;
    check_taken_ = false;
}

void test_engine::run() {
    while (const script_element step = advance()) {
        const std::string_view kind = step.name();
        if (kind == "exe")
            execute(step);
        else {
            debug::printf("exe expected, ev=%s, obj=%s.", kind, str::view(step.attribute("obj")));
            if (kind == "chk") {
                const int timers = the_kernel().running_timers;
                remark("came: nothing" +
                       (timers ? lib_string("; timers running: %i", timers) : ""));
            } else {
                remark("a step is <exe>, <chk> or <inc>");
            }
            fail("exe expected");
        }
    }
    for (const auto& [place, text] : remarks_)
        fprintf(stderr, "%s: %s\n", place.name().c_str(), text.c_str());
}

void test_engine::execute(const script_element& step) {
    const char* name = step.attribute("obj");
    if (!name)
        fail("obj missing");
    test_object* object = find_test_object(name);
    if (!object) {
        if (modman::find_serial(name))
            remark(lib_string("%s is a module: objects send it events with dst", name));
        fail("obj not found");
    }
    executed_ = step;
    executed_at_ = place();
    later_steps_taken_ = false;
    object->exe(step);
    remark_on_ignored(std::exchange(executed_, {}), executed_at_, step_is::done);
}

// ---- Remarks for the author

script_place test_engine::place() const {
    return files_.empty() ? script_place{file_name_} : files_.back().place();
}

void test_engine::remark(const std::string& text, const script_place& place) {
    const remark_at made{place, text};
    if (std::ranges::find(remarks_, made) != remarks_.end())
        return;
    // Drops a remark from the middle: the first mistake is often the cause of all others, and the
    // latest remarks are closest to the error.
    if (remarks_.size() == max_remarks)
        remarks_.erase(remarks_.begin() + max_remarks / 2);
    remarks_.push_back(made);
}

// Adds remarks on ignored attributes and elements. Test objects skip whatever they don't know, so
// without these remarks a typing error shows late, if at all. While a step is under way, further
// commands in it may still be read.
void test_engine::remark_on_ignored(const script_element& step, const script_place& place,
                                    step_is reached) {
    for (const std::string& text : step.ignored()) {
        const std::string element = text[0] == '<' ? text.substr(1, text.size() - 2) : "";
        const bool is_command = !element.empty() && step.child(element.c_str());
        const bool lacks_ev = is_command && script_form_base::find(element.c_str());
        if (reached == step_is::done || !is_command)
            remark("ignored: " + text + (lacks_ev ? ", an event that isn't in <ev>" : ""), place);
    }
}

// Returns the remarks on earlier steps, the step at which the run ended, what the code under test
// did instead, and where other files include that step.
std::string test_engine::explanation() const {
    const script_place here = place();
    std::string earlier;
    std::string last =
        here.name() + ": " + (used_up_ ? "no more steps" : str::collapse_blanks(here.line()));
    bool first = last.ends_with(": "); // true if there is no line to show
    for (const auto& [place, text] : remarks_)
        if (place == here)
            last += (std::exchange(first, false) ? "" : "\n    ") + text;
        else
            earlier += place.name() + ": " + text + '\n';
    for (size_t i = files_.size(); i-- > 1;)
        last += "\n    included in " + files_[i - 1].place().name();
    return earlier + last;
}

// ---- The report

void test_engine::report_exe(const char* object, packet content) {
    report_.record("exe", object, content);
}

void test_engine::report_chk(const char* object, packet content) {
    report_.record("chk", object, content);
}

} // namespace tarv_os
