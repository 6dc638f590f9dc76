#include "test/unit/dect/radio/radio_call_rig.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {
namespace {

// The handset, the masters and other radios act at random.
class radio_call_disorder : public chance {
public:
    explicit radio_call_disorder(unsigned seed)
        : chance(seed),
          rig_(one_in(4) ? radio_call_rig::option::anonymous : radio_call_rig::option::with_texts) {
        system_settings& system = rig_.radio.system;
        system.kp = !one_in(4);
        system.disc_no_ct = one_in(4);
        system.short_busy_tone = one_in(4);
        if (!one_in(4))
            rig_.radio.registration.profile.conf_unit_number = "99";
        rig_.step(pick({"in", "out", "dial"}));
    }

    void step() {
        if (!rig_.call) {
            rig_.begin();
            mover_.reset();
            rig_.step(pick({"in", "out", "dial"}));
        }
        using deed = void (radio_call_disorder::*)();
        (this->*pick<deed>({&radio_call_disorder::master_acts, &radio_call_disorder::master_acts,
                            &radio_call_disorder::master_acts, &radio_call_disorder::handset_acts,
                            &radio_call_disorder::handset_acts, &radio_call_disorder::press_key,
                            &radio_call_disorder::press_key, &radio_call_disorder::press_key,
                            &radio_call_disorder::master_calls, &radio_call_disorder::master_calls,
                            &radio_call_disorder::handset_moves, &radio_call_disorder::wait}))();
        if (!one_in(3))
            rig_.settle();
    }

    void wind_up() {
        if (mover_ && rig_.call)
            rig_.call->detach_handover_out(*mover_);
        EXPECT_TRUE(rig_.wind_up());
    }

private:
    static bool is_released(const radio_master_leg& leg) {
        return leg.state() == master_leg_state::released;
    }

    void master_acts() {
        if (rig_.legs.empty())
            return;
        played_master_leg& leg = *one_of(rig_.legs).second;
        if (is_released(leg) || leg.number() > 9) // steps can name only ten legs
            return;
        const char* const word =
            pick({"ack",     "proc", "alert",      "conn", "conn",     "conn",     "disc",
                  "disc17",  "rel",  "rel26",      "hold", "retrieve", "transfer", "reroute",
                  "connect", "meet", "identified", "done", "refused",  "placed"});
        rig_.step(lib_string("%u<%s", leg.number(), word));
    }
    void handset_acts() {
        if (rig_.air && rig_.air->state() != air_state::released)
            rig_.step(pick({">alert", ">conn", ">conn", ">disc", ">rel"}));
    }
    void press_key() {
        if (rig_.air && rig_.air->state() != air_state::released)
            rig_.step(pick({">R", ">R", ">R", ">R", ">0", ">1", ">2", ">3", ">4", ">5", ">9", ">*",
                            ">#", ">*12*3"}));
    }
    void master_calls() {
        if (rig_.call->has_ended() || rig_.legs.size() > 7)
            return;
        if (!rig_.legs.empty() && one_in(3))
            rig_.replace(one_of(rig_.legs).second->transfer().identity());
        else
            rig_.offer(mover_ && !rig_.air ? dectradio_call::turn::postponed
                                           : dectradio_call::turn::now);
    }
    void handset_moves() {
        if (mover_) {
            rig_.call->detach_handover_out(*mover_);
            mover_.reset();
        } else if (!rig_.call->has_ended()) {
            mover_.emplace("MOVER");
            EXPECT_TRUE(rig_.call->attach_handover_out(*mover_));
        }
    }
    void wait() { run_for(pick({1, 20, 75, 250, 1500})); }

    radio_call_rig rig_;
    std::optional<serial> mover_;
};

} // namespace

TEST(dect_radio_call, random_events_leave_no_leg) {
    play_at_random<radio_call_disorder>(2000, 60,
                                        {"dectradio_call", "played_air_leg", "played_master_leg"});
}

} // namespace tarv_os
