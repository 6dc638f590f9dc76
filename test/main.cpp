#include "test/test_engine.h"

#include <algorithm>
#include <chrono>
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

// A run would empty what it is to play, or a script that stands behind -out by mistake.
static bool is_script(const char* report, const std::vector<const char*>& scripts) {
    std::error_code none;
    if (!std::filesystem::is_regular_file(report, none))
        return false;
    std::ifstream file(report);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    const bool is_report = text.find("href=\"test.xsl\"") != text.npos;
    return (!is_report && text.find("<steps>") != text.npos) ||
           std::ranges::any_of(scripts, [&](const char* script) {
               return std::filesystem::equivalent(script, report, none);
           });
}

int main(int argc, char** argv) {
    puts("Module Test");
    fflush(stdout); // before what goes to stderr
    const std::vector<std::string_view> arguments(argv, argv + argc);
    const char* report = "out.xml";
    for (int i = 1; i < argc; ++i)
        if (arguments[i - 1] == "-out")
            report = argv[i];
    if (std::ranges::find(arguments, "-debug") != arguments.end())
        while (!debugger_attached())
            std::this_thread::sleep_for(std::chrono::milliseconds(100));

    std::vector<const char*> scripts;
    auto script = std::ranges::find(arguments, "-in");
    if (script == arguments.end())
        fputs("Nothing to run. Scripts stand behind -in:\n"
              "    module_test [-out REPORT] [-debug] -in SCRIPT ...\n",
              stderr);
    else
        while (++script != arguments.end() && !script->starts_with('-'))
            scripts.push_back(script->data());
    for (; script != arguments.end(); ++script)
        if (!script->starts_with('-') && script[-1] != "-out")
            fprintf(stderr, "Only the scripts behind the first -in are run: not %s\n",
                    script->data());
    if (is_script(report, scripts)) {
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
