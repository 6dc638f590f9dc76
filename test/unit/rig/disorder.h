// Drives tests in which all parties act at random.
//
//     class pbx_disorder : public chance { ... void step(); void wind_up(); };
//     TEST(pbx_disorder, leaves_no_objects) {
//         play_at_random<pbx_disorder>(300, 60, {"pbx_connector"});
//     }
#pragma once

#include "common/os/memory.h"

#include <gtest/gtest.h>
#include <random>

namespace tarv_os {

// Random choices that are the same in each run with the same seed.
class chance {
public:
    explicit chance(unsigned seed) : numbers_(seed) {}

    size_t below(size_t limit) { return numbers_() % limit; }
    bool one_in(size_t n) { return below(n) == 0; }
    template <class T>
    T pick(std::initializer_list<T> among) {
        return among.begin()[below(among.size())];
    }
    auto& one_of(auto& among) { return *std::next(std::begin(among), below(std::size(among))); }

private:
    std::minstd_rand numbers_;
};

// For each seed, creates a Players(seed), calls its step() `steps` times and then wind_up().
// Expects that no object of the memory classes in `must_be_gone` is left. Stops after the first
// seed that fails. The environment can choose other seeds: SEED=7 plays only that one, SEEDS=5000
// plays 5000, beginning with 1 or SEED.
template <class Players>
void play_at_random(unsigned seeds, int steps, std::initializer_list<const char*> must_be_gone) {
    const auto chosen = [](const char* name, unsigned otherwise) {
        const char* value = getenv(name);
        return value ? static_cast<unsigned>(atoi(value)) : otherwise;
    };
    const unsigned first = chosen("SEED", 1);
    const unsigned count = chosen("SEEDS", getenv("SEED") ? 1 : seeds);
    for (unsigned seed = first; seed - first < count && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        Players players(seed);
        for (int step = 0; step < steps; ++step)
            players.step();
        players.wind_up();
        for (const char* kind : must_be_gone)
            EXPECT_TRUE(mem_client_count_is(kind, 0)) << kind;
    }
}

} // namespace tarv_os
