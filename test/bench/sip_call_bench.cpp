// What a whole SIP call costs, from its INVITE until its last transaction has ended. The peer's and
// the call layer's work is part of it.
#include "test/bench/ratio.h"
#include "test/unit/protocol/sip/sip_rig.h"

using namespace tarv_os;

namespace {

class trunk {
public:
    void set_up() {
        rig_.peer = {.call_id = std::to_string(++calls_)};
        rig_.connect_incoming();
        rig_.pass(lingering);
        rig_.forget();
    }
    void whole_call() {
        set_up();
        rig_.request("BYE");
        app_call& call = rig_.calls.back();
        call.close_channel();
        if (rig_.sent() != "200" || call.heard() != "SIG_REL")
            fail("the call did not end");
        call.close();
        rig_.calls.pop_back();
        rig_.pass(lingering);
        rig_.forget();
    }

private:
    static constexpr uint32_t lingering = 32 * ticks_per_second; // of transactions

    sip_gateway_rig rig_;
    unsigned calls_ = 0;
};

// Against the first calls, after that has happened 10,000 times.
void compare_with_first_calls(benchmark::State& state, void (trunk::*history)()) {
    stopwatch first, later;
    for (int round = 0; round < 4; ++round) {
        trunk line;
        const auto call = [&] { line.whole_call(); };
        first.turns(200, call);
        for (int n = 0; n < 10000; ++n)
            (line.*history)();
        later.turns(200, call);
    }
    show_ratio(state, later, first, 1.5);
    state.counters["calls_a_second"] = 1 / later.quickest();
}

} // namespace

static void sip_call_after_many_have_ended(benchmark::State& state) {
    compare_with_first_calls(state, &trunk::whole_call);
}
RATIO_BENCHMARK(sip_call_after_many_have_ended);

static void sip_call_while_many_are_up(benchmark::State& state) {
    compare_with_first_calls(state, &trunk::set_up);
}
RATIO_BENCHMARK(sip_call_while_many_are_up);

static void sip_calls_leave_no_memory_behind(benchmark::State& state) {
    constexpr int calls = 10000;
    trunk line;
    for (int n = 0; n < 100; ++n) // whatever is made only once
        line.whole_call();
    const double before = heap_in_use();
    for (auto _ : state)
        for (int n = 0; n < calls; ++n)
            line.whole_call();
    const double left = heap_in_use() - before;
    state.counters["bytes_left"] = left;
    if (left >= calls)
        limit_is_broken(state, lib_string("%u bytes are left", static_cast<unsigned>(left)));
}
BENCHMARK(sip_calls_leave_no_memory_behind)->Iterations(1)->Unit(benchmark::kMillisecond);
