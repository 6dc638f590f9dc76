// The cost of a whole SIP call, from its INVITE until its last transaction has ended. Includes the
// work of the peer and the call layer.
#include "test/bench/ratio.h"
#include "test/bench/sip_trunk.h"
#include "test/unit/protocol/sip/sip_registrant.h"

using namespace tarv_os;

namespace {

// Compares calls after 10,000 runs of `history` with the first calls.
void compare_with_first_calls(benchmark::State& state, void (sip_trunk::*history)()) {
    const double seconds = compare_in_turns(state, 1.5, 4, [&](stopwatch& later, stopwatch& first) {
        sip_trunk line;
        const auto call = [&] { line.whole_call(); };
        first.turns(200, call);
        for (int n = 0; n < 10000; ++n)
            (line.*history)();
        later.turns(200, call);
    });
    state.counters["calls_a_second"] = 1 / seconds;
}

} // namespace

static void sip_call_after_many_have_ended(benchmark::State& state) {
    compare_with_first_calls(state, &sip_trunk::whole_call);
}
RATIO_BENCHMARK(sip_call_after_many_have_ended);

static void sip_call_while_many_are_up(benchmark::State& state) {
    compare_with_first_calls(state, &sip_trunk::set_up);
}
RATIO_BENCHMARK(sip_call_while_many_are_up);

// Times calls at the secondary server. The primary is down, but its earlier calls are still up.
static void time_calls_at_the_secondary(stopwatch& cost, int at_the_primary) {
    sip_registrant line;
    line.config.alt_gk = sip_registrant::secondary;
    line.start();
    line.grant(120);
    line.grant(1000000, "", sip_registrant::secondary);
    for (int n = 0; n < at_the_primary; ++n)
        line.connect_outgoing();
    line.pass(125 * ticks_per_second);
    line.peer.addr.addr = sip_registrant::secondary;
    line.connect_outgoing();
    auto call = [&] {
        line.dial();
        line.respond("INVITE", 486);
        line.calls.back().close();
        line.calls.pop_back();
        line.pass(32 * ticks_per_second);
        line.forget();
    };
    cost.turns(200, call);
}

static void sip_call_at_the_secondary_while_many_are_up(benchmark::State& state) {
    compare_in_turns(state, 1.5, 4, [](stopwatch& among_many, stopwatch& alone) {
        time_calls_at_the_secondary(alone, 0);
        time_calls_at_the_secondary(among_many, 10000);
    });
}
RATIO_BENCHMARK(sip_call_at_the_secondary_while_many_are_up);

static void sip_calls_leave_no_memory_behind(benchmark::State& state) {
    constexpr int calls = 10000;
    sip_trunk line;
    for (int n = 0; n < calls / 2; ++n) // creates the objects that are made only once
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
