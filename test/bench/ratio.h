// Benchmarks that compare two costs within the same run, because absolute times differ between
// machines. Each line shows the time of one call, its `ratio` to the reference, and the `limit`. A
// ratio above the limit turns the line into an error and fails the whole run.
#pragma once

#include "common/lib/format.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <malloc.h>

namespace tarv_os {

inline int broken_limits = 0;

inline void limit_is_broken(benchmark::State& state, const std::string& how) {
    ++broken_limits;
    state.SkipWithError(how.c_str());
}

// Bytes allocated on the heap. Large blocks are mapped, and counted separately.
inline double heap_in_use() {
    const struct mallinfo2 heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd);
}

// Measures many turns, and keeps the time of one call in the fastest turn, which is the one least
// disturbed by other processes.
class stopwatch {
public:
    template <class Call>
    void turns(int count, Call& call) {
        while (count--) {
            const double taken = turn(call);
            quickest_ = std::min(quickest_, taken / calls_);
            if (taken > longest_turn)
                calls_ = std::max(calls_ / 2, 1);
            else if (taken < longest_turn / 4)
                calls_ *= 2;
        }
    }
    double quickest() const { return quickest_; }

private:
    static constexpr double longest_turn = 1e-4; // longer turns are usually interrupted

    template <class Call>
    double turn(Call& call) const {
        using clock = std::chrono::steady_clock;
        const auto start = clock::now();
        for (int i = 0; i < calls_; ++i)
            call();
        return std::chrono::duration<double>(clock::now() - start).count();
    }

    double quickest_ = 1;
    int calls_ = 1; // number of calls in one turn
};

inline void show_ratio(benchmark::State& state, const stopwatch& cost, const stopwatch& reference,
                       double limit) {
    for (auto _ : state)
        state.SetIterationTime(cost.quickest());
    const double ratio = cost.quickest() / reference.quickest();
    state.counters["ratio"] = ratio;
    state.counters["limit"] = limit;
    if (ratio > limit)
        limit_is_broken(state,
                        lib_string("costs %u%% of the reference, allowed are %u%%",
                                   static_cast<int>(100 * ratio), static_cast<int>(100 * limit)));
}

// Calls `round(cost, reference)`, which runs the turns of both sides. A busy machine can only slow
// them down, so a ratio above the limit gets more rounds. Returns the time of one call.
template <class Round>
double compare_in_turns(benchmark::State& state, double limit, int rounds, Round round) {
    stopwatch cost, reference;
    for (int done = 0;
         done < rounds || (done < 5 * rounds && cost.quickest() > limit * reference.quickest());
         ++done)
        round(cost, reference);
    show_ratio(state, cost, reference, limit);
    return cost.quickest();
}

template <class Call, class Reference>
void compare_costs(benchmark::State& state, double limit, Call call, Reference reference) {
    compare_in_turns(state, limit, 1000, [&](stopwatch& cost, stopwatch& reference_cost) {
        cost.turns(1, call);
        reference_cost.turns(1, reference);
    });
}

// Fails if a message of 100 elements costs more than 15 times as much as one of ten. `call_for(n)`
// returns the function to be measured for n elements.
template <class CallFor>
void compare_lengths(benchmark::State& state, CallFor call_for) {
    compare_costs(state, 15, call_for(100), call_for(10));
}

// Fails if a call among 100,000 others costs more than three times as much as among ten. `populate`
// sets the number of others.
template <class Populate, class Call>
void compare_among_many(benchmark::State& state, Populate populate, Call call) {
    compare_in_turns(state, 3, 5, [&](stopwatch& among_many, stopwatch& among_few) {
        populate(10);
        among_few.turns(200, call);
        populate(100000);
        among_many.turns(200, call);
    });
}

// The functions above do their own timing and repetition.
#define RATIO_BENCHMARK(function) BENCHMARK(function)->UseManualTime()->Iterations(1)

} // namespace tarv_os
