// A handset's call moves between radios while it rings or is connected.
#include "test/unit/dect/radio/air_leg_rig.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {

// The handset agrees where it is, talks at the new radio, and leaves the old one.
static fake_call_ptr move_on(air_leg_rig& rig, const fake_call_ptr& from) {
    from->heard();
    EXPECT_TRUE(rig.arrive());
    EXPECT_EQ(from->heard(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER)");
    from->say_facility(fty_event_tarvelonics_handover_result{});
    rig.carry();
    const fake_call_ptr now = rig.moves.back().handset;
    now->say_facility(fty_event_tarvelonics_handover_complete{});
    rig.carry();
    EXPECT_EQ(from->heard(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER_COMPLETE)");
    from->say(sig_event_disc{});
    from->hang_up();
    rig.carry();
    return now;
}

TEST(dect_handover, a_call_moves_to_another_radio_and_back) {
    for (const bool rings : {false, true})
        for (const bool handset_clears : {false, true}) {
            SCOPED_TRACE(lib_string("%s, cleared by the %s", rings ? "rings" : "connected",
                                    handset_clears ? "handset" : "network"));
            air_leg_rig rig;
            const fake_call_ptr first = rings ? rig.call_to_handset() : rig.call_from_handset();
            if (rings)
                first->alert();
            else
                rig.say(sig_event_conn{});
            EXPECT_EQ(rig.forwarder.active(), "FWD-SLAVE");
            rig.told.forget();

            const fake_call_ptr second = move_on(rig, first);
            ASSERT_TRUE(second);
            if (rings) {
                EXPECT_EQ(second->heard(), "SIG_ALERT(FTY_TARVELONICS_HANDOVER_RESULT)");
                EXPECT_EQ(rig.told.heard(), "");
                second->say(sig_event_conn{});
                rig.carry();
                rig.say(sig_event_channels{});
                rig.carry();
                EXPECT_EQ(rig.told.heard(), "SIG_CONN");
                EXPECT_EQ(second->heard(), "SIG_CONN_ACK");
            } else {
                EXPECT_EQ(second->heard(), "SIG_CONN(FTY_TARVELONICS_HANDOVER_RESULT)");
            }
            EXPECT_EQ(rig.state(), "Connected");
            EXPECT_EQ(rig.forwarder.active(), "FWD-SLAVE-HO-IN");
            EXPECT_TRUE(first->closed());
            second->media_says(ph_event_dtmf{.digit = '5'});

            const fake_call_ptr third = move_on(rig, second);
            ASSERT_TRUE(third);
            EXPECT_TRUE(second->closed());
            EXPECT_EQ(rig.forwarder.open.size(), 2);
            EXPECT_EQ(rig.told.heard(), "");
            third->heard();
            rig.leg->show("20");
            rig.carry();
            EXPECT_EQ(third->heard(), "SIG_INFO");

            if (handset_clears) {
                third->say(sig_event_disc{.cause = cause_ie::of(cause_normal)});
                rig.carry();
                EXPECT_EQ(rig.told.heard(), "SIG_DISC");
            }
            rig.say(sig_event_rel{.cause = cause_ie::of(cause_normal)});
            rig.carry();
            EXPECT_EQ(rig.told.heard(), "SIG_REL");
            EXPECT_TRUE(rig.all_gone());
            EXPECT_EQ(rig.radio.context().statistics.handovers, 2);
            EXPECT_EQ(rig.radio.context().statistics.handovers_cancelled, 0);
        }
}

} // namespace tarv_os
