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
    for (const char* name : scripts)
        if (std::error_code none; std::filesystem::equivalent(name, report, none)) {
            puts("Error: file open failed");
            fprintf(stderr, "%s: the report would take the place of this script\n", name);
            return 1;
        }

    test_engine engine(report);
    for (const char* name : scripts)
        engine.add_script(name);
    engine.run();
    engine.exit(0);
}
