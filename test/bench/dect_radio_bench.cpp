// The cost of one handset on a radio that knows many others.
#include "test/bench/ratio.h"
#include "test/unit/rig/dect/dect_radio_rig.h"
#include "test/unit/rig/dect/fake_forwarder.h"

using namespace tarv_os;

static void compare_among_many_handsets_at_a_radio(benchmark::State& state,
                                                   void (*deed)(dect_radio_rig&)) {
    compare_in_turns(state, 2, 3, [&](stopwatch& among_many, stopwatch& among_few) {
        dect_radio_rig rig;
        fake_forwarder forwarder;
        rig.master().come_up();
        rig.master().send(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
        int handsets = 0;
        const auto populate = [&](int count) {
            for (; handsets < count; ++handsets)
                rig.add_handset({.ipei = lib_string("00001%07u", handsets)});
        };
        auto once = [&] {
            deed(rig);
            rig.air().forget();
            rig.master().signaling.forget();
        };
        populate(10);
        among_few.turns(300, once);
        populate(10000);
        among_many.turns(300, once);
    });
}

static void dect_radio_call_among_many_handsets(benchmark::State& state) {
    compare_among_many_handsets_at_a_radio(state, [](dect_radio_rig& rig) {
        const fake_call_ptr handset =
            rig.air().offer({.cdpn = party_number::from_text("20"),
                             .reference = rig.handset("000010000005").reference,
                             .media = {.channel = any_channel}});
        const fake_call_ptr out = rig.master().signaling.take_call();
        if (!handset || !out)
            fail("the call didn't reach the master");
        out->answer();
        handset->hang_up();
    });
}
RATIO_BENCHMARK(dect_radio_call_among_many_handsets);

static void dect_radio_change_among_many_handsets(benchmark::State& state) {
    compare_among_many_handsets_at_a_radio(state, [](dect_radio_rig& rig) {
        static unsigned changes = 0;
        rig.add_handset({.ipei = "000010000005", .display = std::to_string(++changes)});
    });
}
RATIO_BENCHMARK(dect_radio_change_among_many_handsets);
