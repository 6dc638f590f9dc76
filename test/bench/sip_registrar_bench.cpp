// The cost of one phone on a registrar that has many others.
#include "test/bench/ratio.h"
#include "test/unit/protocol/sip/sip_registrar_rig.h"

using namespace tarv_os;

// One phone registers with Digest, refreshes its registration and unregisters.
static void time_visits(stopwatch& among_many, stopwatch& among_few) {
    constexpr context_t own_handle = 1000000;
    sip_registrar_rig rig;
    const auto forget = [&] {
        rig.pass(0); // lets the transactions end
        rig.forget();
        rig.gatekeeper.forget();
    };
    const auto populate = [&](size_t count) {
        for (size_t n = rig.endpoints() + 1; n <= count; ++n) {
            rig.peer = phone_of(lib_string("user%u", n), ip_addr::v4(10, 1, n >> 8, n));
            rig.admit(n);
            forget();
        }
        rig.peer = phone_of("100");
    };
    auto visit = [&] {
        rig.admit_with_password(own_handle);
        rig.request("REGISTER", {rig.signature()});
        rig.request("REGISTER", {rig.signature() + "Expires: 0\r\n"});
        if (rig.sent() != "200 200" || rig.gatekeeper.received() != "RAS_UNREGISTRATION")
            fail("the phone was not registered");
        forget();
    };

    populate(10);
    among_few.turns(500, visit);
    populate(10000);
    among_many.turns(500, visit);
}

static void sip_register_among_many(benchmark::State& state) {
    compare_in_turns(state, 2, 4, time_visits);
}
RATIO_BENCHMARK(sip_register_among_many);
