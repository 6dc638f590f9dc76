// The cost of one call and of one registration on a relay that has many others.
#include "test/bench/ratio.h"
#include "test/unit/rig/relay_rig.h"

using namespace tarv_os;

namespace {

// A relay with one phone whose calls are measured, and others that each have a connected call.
class busy_relay {
public:
    explicit busy_relay(int others)
        : relay_({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /type ep /alias *",
                  "route RT0 /from GW1 /to GW2 ->"},
                 {.options = "/cdr-mode no", .name = lib_string("R%u", others)}) {
        for (int n = 0; n < others; ++n) {
            const std::string number = std::to_string(300000 + n);
            const context_t phone = relay_.stack().admit(number);
            trunk_.offer(relay_.setup_to(number));
            phones_.take_call(phone)->answer();
        }
    }

    void whole_call() {
        const fake_call_ptr in = trunk_.offer(relay_.setup_to("20")),
                            out = phones_.take_call(anna_);
        out->answer();
        in->hang_up();
        if (!out->closed())
            fail("the call did not end");
    }
    void registration() {
        relay_.stack().unregister(relay_.stack().admit("21"));
        relay_.stack().gatekeeper.forget();
    }

private:
    started_relay relay_;
    fake_signaling &trunk_ = relay_.line("GW1"), &phones_ = relay_.line("GW2");
    const context_t anna_ = relay_.stack().admit("20");
};

template <void (busy_relay::*Work)()>
void relay_among_many(benchmark::State& state) {
    const relay_surroundings surroundings;
    busy_relay many(10000), few(10);
    compare_costs(
        state, 2, [&] { (many.*Work)(); }, [&] { (few.*Work)(); });
}

} // namespace

static void relay_call_among_many(benchmark::State& state) {
    relay_among_many<&busy_relay::whole_call>(state);
}
RATIO_BENCHMARK(relay_call_among_many);

static void relay_registration_among_many(benchmark::State& state) {
    relay_among_many<&busy_relay::registration>(state);
}
RATIO_BENCHMARK(relay_registration_among_many);
