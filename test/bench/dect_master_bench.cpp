// The cost of one radio or handset on a master that has many others.
#include "test/bench/ratio.h"
#include "test/unit/rig/dect/dect_master_rig.h"

using namespace tarv_os;

static void dect_register_radio_among_many(benchmark::State& state) {
    compare_in_turns(state, 2, 3, [&](stopwatch& among_many, stopwatch& among_few) {
        dect_master_rig rig;
        run_for(15000); // from now on the master searches for missing radios
        size_t radios = 0;
        const auto populate = [&](size_t count) {
            for (; radios < count; ++radios)
                if (const dect_test_radio made = rig.add_radio(lib_string("radio-%u", radios));
                    radios % 2) // half of the radios are missing
                    made.leave();
            run_for(9000);
        };
        auto once = [&] {
            const dect_test_radio radio = rig.add_radio("another-one");
            if (!radio.reference)
                fail("the radio was refused");
            radio.leave();
        };
        populate(10);
        among_few.turns(300, once);
        populate(2000);
        among_many.turns(300, once);
    });
}
RATIO_BENCHMARK(dect_register_radio_among_many);

static void add_handsets(dect_master_rig& rig, int first, int end) {
    for (int i = first; i < end; ++i)
        rig.add_handset(lib_string("user%u", i), std::to_string(20000 + i),
                        lib_string("00001%07u", i));
    run_for(200);
}

// The master registers at the PBX again, then places the call that identifies it to the PBX.
static void dect_registration_up_among_many(benchmark::State& state) {
    compare_in_turns(state, 2, 3, [&](stopwatch& among_many, stopwatch& among_few) {
        dect_master_rig rig;
        add_handsets(rig, 0, 10);
        fake_signaling& pbx = rig.pbx().signaling_of("MASTER_EP-SIG");
        auto once = [&] {
            pbx.forget();
            pbx.send_bound(ras_event_registration_down{});
            pbx.send_bound(ras_event_registration_up{});
            const fake_call_ptr call = pbx.take_call();
            if (!call)
                fail("the registration didn't come up");
            call->hang_up();
        };
        among_few.turns(300, once);
        add_handsets(rig, 10, 10000);
        among_many.turns(300, once);
    });
}
RATIO_BENCHMARK(dect_registration_up_among_many);

// A call from the PBX to a radio, answered and cleared.
static void dect_call_among_many(benchmark::State& state) {
    compare_in_turns(state, 2, 3, [&](stopwatch& among_many, stopwatch& among_few) {
        dect_master_rig rig("/mode ACTIVE /pari-active", dect_master_rig::stacks::played,
                            "1 TEST IP4 AIRSYNC");
        add_handsets(rig, 0, 10);
        const dect_test_radio radio = rig.add_radio("kitchen");
        radio.send(handset_location{.step = location_step::registration, .ipei = "000010000009"});
        fake_signaling& pbx = rig.pbx().signaling_of("MASTER_EP-SIG");
        fake_signaling& radios = rig.radios().signaling_of("DECTMASTER-SIG-RADIOS");
        auto once = [&] {
            const fake_call_ptr caller =
                pbx.offer({.media = app_media(channels_command::proposal)});
            const fake_call_ptr handset = radios.take_call(radio.reference);
            if (!caller || !handset)
                fail("the handset didn't ring");
            handset->answer();
            caller->hang_up();
        };
        among_few.turns(300, once);
        add_handsets(rig, 10, 10000);
        among_many.turns(300, once);
    });
}
RATIO_BENCHMARK(dect_call_among_many);
