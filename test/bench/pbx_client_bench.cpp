// The cost of a signed request on a PBX that has many other clients.
#include "test/bench/ratio.h"
#include "test/unit/rig/client_rig.h"

#include <deque>

using namespace tarv_os;

static void pbx_client_request_among_many(benchmark::State& state) {
    compare_in_turns(state, 2, 3, [&](stopwatch& among_many, stopwatch& among_few) {
        client_rig rig;
        rig.add_account("anna", "10");
        pbx_client_app anna(rig, "anna");
        std::deque<pbx_client_app> others;
        const auto populate = [&](size_t count) {
            while (others.size() < count) {
                const std::string name = lib_string("user%u", others.size());
                rig.add_account(name, std::to_string(20000 + others.size()));
                if (!others.emplace_back(rig, name).connected())
                    fail("a client was refused");
            }
        };
        auto once = [&] {
            anna.forget();
            if (anna.ask("call-clear", {{"id", "7"}}) != "ok")
                fail("a request was refused");
        };
        populate(10);
        among_few.turns(300, once);
        populate(10000);
        among_many.turns(300, once);
    });
}
RATIO_BENCHMARK(pbx_client_request_among_many);
