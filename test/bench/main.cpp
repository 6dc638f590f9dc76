#include "test/bench/ratio.h"

#include <cstdio>

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv))
        return 1;
    benchmark::RunSpecifiedBenchmarks();
    if (!tarv_os::broken_limits)
        return 0;
    printf("\nFAILED: %i of the limits above are broken.\n", tarv_os::broken_limits);
    return 1;
}
