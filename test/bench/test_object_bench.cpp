// Every step of a script names an object, however many calls and timers are alive beside it: both
// lines must show about the same time.
#include "test/test.h"

#include <benchmark/benchmark.h>

using namespace tarv_os;

namespace {

struct named : test_object {
    explicit named(int64_t number) : test_object(("T" + std::to_string(number)).c_str()) {}
    void exe(const script_element&) override {}
};

} // namespace

static void test_object_found(benchmark::State& state) {
    std::vector<std::unique_ptr<named>> all;
    for (int64_t i = 0; i < state.range(); ++i)
        all.push_back(std::make_unique<named>(i));
    size_t next = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(find_test_object(all[next++ % 10]->name()));
}
BENCHMARK(test_object_found)->ArgName("among")->Arg(10)->Arg(100000);
