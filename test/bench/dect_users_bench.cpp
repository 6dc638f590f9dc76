// The cost of one handset in a database that has many others.
#include "test/bench/ratio.h"
#include "test/unit/rig/dect/dect_users_rig.h"

using namespace tarv_os;

static void compare_among_many_handsets(benchmark::State& state, void (*deed)(dect_users_rig&)) {
    compare_in_turns(state, 2, 3, [&](stopwatch& among_many, stopwatch& among_few) {
        dect_users_rig rig;
        int users = 0;
        const auto populate = [&](int count) {
            for (; users < count; ++users)
                rig.put_dect_user(lib_string("User %u", users), std::to_string(20000 + users),
                                  lib_string("ipei=\"00001%07u\" subs=\"0102\"", users));
            run_for(5);
        };
        auto once = [&] {
            std::ignore = rig.master.news();
            deed(rig);
        };
        populate(10);
        among_few.turns(300, once);
        populate(10000);
        among_many.turns(300, once);
    });
}

// The directory changes a user's number and the code of their handset.
static void dect_change_user_among_many(benchmark::State& state) {
    compare_among_many_handsets(state, [](dect_users_rig& rig) {
        const char* next = rig.find_user("11") ? "12" : "11";
        rig.put_dect_user("User 0", next,
                          lib_string("ipei=\"000010000000\" subs=\"0102\" ac=\"%s\"", next));
        if (rig.user(next).handset->authentication_code != next)
            fail("the user was not changed");
        run_for(5);
    });
}
RATIO_BENCHMARK(dect_change_user_among_many);

// The master stores the state of a handset's features in the directory.
static void dect_store_state_among_many(benchmark::State& state) {
    compare_among_many_handsets(state, [](dect_users_rig& rig) {
        dect_handsets& handsets = rig.users().handsets();
        const dectendpoint& handset = *handsets.find("000010000000");
        handsets.store_handset_fc(handset.ipei, handset.fc == "cw" ? "dnd" : "cw");
        run_for(5);
    });
}
RATIO_BENCHMARK(dect_store_state_among_many);
