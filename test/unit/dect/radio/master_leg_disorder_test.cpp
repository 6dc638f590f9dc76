// Masters, the radios below, and a radio's call act at random on a few legs.
#include "test/unit/dect/radio/broadcast_rig.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {

namespace {

class master_leg_disorder final : chance {
public:
    explicit master_leg_disorder(unsigned seed) : chance(seed) {
        for (const char* name : {"A", "B"})
            radios_.push_back(rig_.add_radio(name));
    }

    void step() {
        leg_under_test* leg = any_leg();
        if (!leg || one_in(10))
            return begin_call();
        const size_t what = below(12);
        if (what == 0)
            rig_.time.pass(pick({50, 1300, 3000}));
        else if (what == 1 && !copies_.empty())
            answer_copy(*one_of(copies_));
        else if (what == 2)
            leg->leg->open_conference_leg(party_number(0x80, "900"));
        else if (what == 3)
            leg->leg->close_conference_leg();
        else if (what < 6)
            transfer(*leg);
        else if (leg->master)
            one_of(leg_steps).second(*leg);
        serial_queue_run();
    }

    void wind_up() {
        for (size_t n = 0; n < legs_; ++n)
            if (rig_.leg(n).leg)
                rig_.leg(n)->send_to_master(sig_event_rel{});
        serial_queue_run();
        for (fake_signaling* each : {&rig_.registration.master, &rig_.above(), &rig_.below()})
            for (const fake_call_ptr& call : each->open_calls())
                call->hang_up();
        rig_.time.pass(5000);
        serial_queue_run();
    }

private:
    using leg_under_test = master_leg_rig::leg_under_test;

    leg_under_test* any_leg() {
        leg_under_test* const leg = legs_ ? &rig_.leg(below(legs_)) : nullptr;
        return leg && leg->leg ? leg : nullptr;
    }

    void begin_call() {
        rig_.identity = pick({"*", "000010000011"});
        ++legs_;
        if (one_in(2)) {
            rig_.above().offer({.cdpn = party_number(0x80, rig_.identity)});
            for (const context_t radio : radios_)
                copies_.push_back(rig_.below().take_call(radio));
        } else {
            rig_.add_leg(pick({call_direction::from_handset, call_direction::to_handset}));
        }
    }

    void answer_copy(fake_call& copy) {
        const size_t what = below(4);
        if (what == 0)
            copy.answer();
        else if (what == 1)
            copy.alert();
        else if (what == 2)
            copy.send(
                sig_event_disc{.cause = cause_ie::of(pick({cause_normal, cause_no_circuit}))});
        else
            copy.hang_up(pick({cause_normal, cause_no_circuit}));
    }

    void transfer(leg_under_test& leg) {
        leg_under_test* const other = any_leg();
        if (!other || other == &leg)
            return static_cast<void>(leg->transfer().deflect(fty_event_ct_initiate{}));
        if (one_in(2))
            return static_cast<void>(leg->transfer().transfer_to(*other->leg));
        if (leg->step() != transfer_step::none || other->leg->step() != transfer_step::none)
            return;
        if (one_in(2))
            leg->transfer().expect_initiate(*other->leg);
        else
            leg->transfer().expect_reroute(*other->leg);
        other->leg->transfer().complete_for(*leg.leg);
    }

    radio_broadcast_rig rig_;
    std::vector<context_t> radios_;
    std::vector<fake_call_ptr> copies_;
    size_t legs_ = 0;
};

} // namespace

TEST(dect_master_leg_disorder, leaves_no_objects) {
    play_at_random<master_leg_disorder>(
        300, 80,
        {"dectradio_mastercall", "dectradio_confcall", "dectradio_bc_reg_call", "quickdb_ldap"});
}

} // namespace tarv_os
