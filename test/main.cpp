#include "test/test_engine.h"

#include <algorithm>
#include <chrono>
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

    test_engine engine(report);
    auto script = std::ranges::find(arguments, "-in");
    if (script == arguments.end())
        fputs("Nothing to run. Scripts stand behind -in:\n"
              "    module_test [-out REPORT] [-debug] -in SCRIPT ...\n",
              stderr);
    else
        while (++script != arguments.end() && !script->starts_with('-'))
            engine.add_script(script->data());
    if (std::find(script, arguments.end(), "-in") != arguments.end())
        fputs("Only the scripts behind the first -in are run.\n", stderr);
    engine.run();
    engine.exit(0);
}
