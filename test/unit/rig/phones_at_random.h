// Phones that act at random, in tests that put other parts of the PBX under load.
#pragma once

#include "test/unit/rig/disorder.h"
#include "test/unit/rig/pbx_rig.h"

namespace tarv_os {

class phones_at_random : protected chance {
protected:
    using chance::chance;

    // Makes one call hang up, alert, answer, or do `own_act`, which is specific to the test. The
    // network may refuse calls until this function is called again.
    void act_on_random_call(const pbx_rig& rig, const std::function<void(fake_call&)>& own_act) {
        rig.phones().full = one_in(15);
        rig.tones().full = one_in(15);
        std::vector<fake_call_ptr> calls = rig.phones().open_calls();
        if (calls.empty())
            return;
        fake_call& call = *one_of(calls);
        call.unreachable = one_in(20);
        const bool called = !call.events.empty() && call.events[0].is<sig_event_setup>();
        switch (below(called ? 4 : 2)) {
        case 0:
            return call.hang_up();
        case 1:
            return own_act(call);
        case 2:
            return call.alert();
        default:
            return call.answer();
        }
    }

    static void all_hang_up(const pbx_rig& rig) {
        rig.phones().full = rig.tones().full = false;
        for (int round = 0; round < 5; ++round) // the end of one call may begin another
            for (fake_signaling* on : {&rig.phones(), &rig.tones()})
                for (const fake_call_ptr& each : on->open_calls())
                    each->hang_up();
    }
};

} // namespace tarv_os
