// The cost of one user on a PBX that has many others, each with a phone.
#include "common/pbx/admin/import_export/pbx_upload.h"
#include "common/pbx/users/pbx_user.h"
#include "test/bench/ratio.h"
#include "test/unit/rig/pbx_rig.h"

using namespace tarv_os;

static void compare_among_many_users(benchmark::State& state, void (*deed)(pbx_rig&)) {
    const std::vector<std::string> staff{"<user config='staff'/>", "<grp name='all'/>"};
    compare_in_turns(state, 2, 3, [&](stopwatch& among_many, stopwatch& among_few) {
        pbx_rig rig;
        rig.put_user("staff", "", {"<user cfnr='20'/>", "<pseudo type='config'/>"});
        rig.add_phone("anna", "10", staff);
        int users = 1;
        const auto populate = [&](int count) {
            for (; users < count; ++users)
                rig.add_phone(lib_string("user%u", users), std::to_string(20000 + users), staff);
        };
        auto once = [&] {
            rig.stack().gatekeeper.forget();
            deed(rig);
        };
        populate(10);
        among_few.turns(300, once);
        populate(10000);
        among_many.turns(300, once);
    });
}

// A phone registers and leaves.
static void pbx_register_among_many(benchmark::State& state) {
    compare_among_many_users(state, [](pbx_rig& rig) {
        const pbx_phone phone = rig.register_phone("anna");
        if (!phone.reference)
            fail("the phone was not registered");
        rig.stack().unregister(phone.reference);
    });
}
RATIO_BENCHMARK(pbx_register_among_many);

// The directory gives a user another number and another group, and the PBX follows.
static void pbx_change_user_among_many(benchmark::State& state) {
    compare_among_many_users(state, [](pbx_rig& rig) {
        const std::string next = rig.user("anna").record().e164 == "10" ? "11" : "10";
        rig.put_user("anna", next,
                     {"<user config='staff'/>", "<grp name='all'/>", "<grp name='" + next + "'/>"});
        if (rig.user("anna").address().number.digits() != next)
            fail("the user was not changed");
    });
}
RATIO_BENCHMARK(pbx_change_user_among_many);

// A row of an imported table gives a user another number.
static void pbx_import_row_among_many(benchmark::State& state) {
    compare_among_many_users(state, [](pbx_rig& rig) {
        const std::string next = rig.user("anna").record().e164 == "10" ? "11" : "10";
        const auto import = pbx_upload::create(rig.pbx(), admin_import_export::format::table, {});
        if (import->read("anna;anna;" + next, true))
            fail("the row was not read");
        serial_queue_run();
        if (rig.user("anna").address().number.digits() != next)
            fail("the user was not changed");
    });
}
RATIO_BENCHMARK(pbx_import_row_among_many);

// If all users see each other's calls, 2,000 users make four million such pairs.
static void pbx_pair_that_sees_each_other(benchmark::State& state) {
    constexpr int count = 1000;
    constexpr double limit = 1;
    for (auto _ : state) {
        pbx_rig rig;
        const auto octets_for = [&](const char* name, const char* group) {
            const double before = heap_in_use();
            for (int n = 0; n < count; ++n)
                rig.put_user(lib_string("%s%u", name, n), "", {group});
            return heap_in_use() - before;
        };
        const double apart = octets_for("a", "<grp name='a'/>");
        const double octets =
            (octets_for("b", "<grp name='b' mode='active'/>") - apart) / (count * count);
        state.counters["octets"] = octets;
        state.counters["limit"] = limit;
        if (octets > limit)
            limit_is_broken(state, lib_string("costs %u octets", static_cast<int>(octets)));
    }
}
BENCHMARK(pbx_pair_that_sees_each_other)->Iterations(1);
