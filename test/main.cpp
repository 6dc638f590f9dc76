#include "common/lib/str.h"
#include "test/test_engine.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

using namespace tarv_os;

static bool debugger_attached() {
    std::ifstream status("/proc/self/status");
    std::string field;
    while (status >> field && field != "TracerPid:")
        ;
    int tracer = 0;
    return status >> tracer && tracer != 0;
}

// Distinguishes scripts from reports. A report also has steps, but names its style sheet before
// them.
static bool is_script(const char* file) {
    std::ifstream text(file);
    for (std::string line; std::getline(text, line);)
        if (str::contains(line, "href=\"test.xsl\""))
            return false;
        else if (str::contains(line, "<steps>"))
            return true;
    return false;
}

// Guards against a report that would overwrite a script: one to be run, or one given to -out by
// mistake.
static bool would_overwrite_script(const char* report, const std::vector<const char*>& scripts) {
    std::error_code none;
    return std::filesystem::is_regular_file(report, none) &&
           (is_script(report) || std::ranges::any_of(scripts, [&](const char* script) {
                return std::filesystem::equivalent(script_path(script), report, none);
            }));
}

using command_line = std::vector<std::string_view>;

static std::vector<const char*> scripts_after_in(const command_line& arguments) {
    std::vector<const char*> scripts;
    auto script = std::ranges::find(arguments, "-in");
    while (script != arguments.end() && ++script != arguments.end() && !script->starts_with('-'))
        scripts.push_back(script->data());
    return scripts;
}

// Warns of arguments that have no effect, such as scripts before the "-in".
static void name_ignored(const command_line& arguments, const std::vector<const char*>& scripts) {
    for (size_t i = 1; i < arguments.size(); ++i)
        if (!arguments[i].starts_with('-') && arguments[i - 1] != "-out" &&
            std::ranges::find(scripts, arguments[i].data()) == scripts.end())
            fprintf(stderr, "Only the scripts after the first -in are run, not %s\n",
                    arguments[i].data());
}

int main(int argc, char** argv) {
    std::signal(SIGPIPE, SIG_IGN); // the report must be complete even if the output goes to "head"
    puts("Module Test");
    fflush(stdout); // this text must appear before anything written to stderr
    const command_line arguments(argv, argv + argc);
    const char* report = "out.xml";
    for (int i = 1; i < argc; ++i)
        if (arguments[i - 1] == "-out")
            report = argv[i];
    if (std::ranges::find(arguments, "-debug") != arguments.end())
        while (!debugger_attached())
            std::this_thread::sleep_for(std::chrono::milliseconds(100));

    const std::vector<const char*> scripts = scripts_after_in(arguments);
    if (scripts.empty()) {
        fputs("Nothing to run. Name the scripts after -in:\n"
              "    module_test [-out REPORT] [-debug] -in SCRIPT ...\n",
              stderr);
        if (std::ranges::find(arguments, "-in") != arguments.end())
            return 1; // fails: a shell variable with the script names may have been empty
    }
    if (!scripts.empty())
        name_ignored(arguments, scripts);
    if (would_overwrite_script(report, scripts)) {
        puts("Error: file open failed");
        fprintf(stderr, "%s: the report would take the place of this script\n", report);
        return 1;
    }

    test_engine engine(report);
    for (const char* name : scripts)
        engine.add_script(name);
    engine.run();
    engine.exit(0);
}
