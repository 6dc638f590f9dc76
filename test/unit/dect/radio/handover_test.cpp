// A handset's call moves between radios while it rings or is connected.
#include "test/unit/dect/radio/air_leg_rig.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {

// Moves a handset's call: the handset agrees at its old radio, continues at the new one, and leaves
// the old one.
static fake_call_ptr move_on(air_leg_rig& rig, const fake_call_ptr& from) {
    std::ignore = from->received();
    EXPECT_TRUE(rig.arrive());
    EXPECT_EQ(from->received(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER)");
    from->send_facility(fty_event_tarvelonics_handover_result{});
    rig.carry();
    const fake_call_ptr now = rig.moves.back().handset;
    now->send_facility(fty_event_tarvelonics_handover_complete{});
    rig.carry();
    EXPECT_EQ(from->received(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER_COMPLETE)");
    from->send(sig_event_disc{});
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
                rig.send_to_handset(sig_event_conn{});
            EXPECT_EQ(rig.forwarder.active(), "FWD-SLAVE");
            rig.to_call.forget();

            const fake_call_ptr second = move_on(rig, first);
            ASSERT_TRUE(second);
            if (rings) {
                EXPECT_EQ(second->received(), "SIG_ALERT(FTY_TARVELONICS_HANDOVER_RESULT)");
                EXPECT_EQ(rig.to_call.received(), "");
                second->send(sig_event_conn{});
                rig.carry();
                rig.send_to_handset(sig_event_channels{});
                rig.carry();
                EXPECT_EQ(rig.to_call.received(), "SIG_CONN");
                EXPECT_EQ(second->received(), "SIG_CONN_ACK");
            } else {
                EXPECT_EQ(second->received(), "SIG_CONN(FTY_TARVELONICS_HANDOVER_RESULT)");
            }
            EXPECT_EQ(rig.state(), "Connected");
            EXPECT_EQ(rig.forwarder.active(), "FWD-SLAVE-HO-IN");
            EXPECT_TRUE(first->closed());
            second->send_from_channel(ph_event_dtmf{.digit = '5'});

            const fake_call_ptr third = move_on(rig, second);
            ASSERT_TRUE(third);
            EXPECT_TRUE(second->closed());
            EXPECT_EQ(rig.forwarder.open.size(), 2);
            EXPECT_EQ(rig.to_call.received(), "");
            std::ignore = third->received();
            rig.leg->show("20");
            rig.carry();
            EXPECT_EQ(third->received(), "SIG_INFO");

            if (handset_clears) {
                third->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
                rig.carry();
                EXPECT_EQ(rig.to_call.received(), "SIG_DISC");
            }
            rig.send_to_handset(sig_event_rel{.cause = cause_ie::of(cause_normal)});
            rig.carry();
            EXPECT_EQ(rig.to_call.received(), "SIG_REL");
            EXPECT_TRUE(rig.all_gone());
            EXPECT_EQ(rig.radio.context().statistics.handovers, 2);
            EXPECT_EQ(rig.radio.context().statistics.handovers_cancelled, 0);
        }
}

TEST(dect_handover, a_call_that_cant_move_stays) {
    enum class why { nobody_asked, declined, left, no_channels, one_is_asked_already };
    const struct {
        why reason;
        int cause; // cause that the handset receives at its new radio
    } rows[] = {{why::nobody_asked, 81},
                {why::declined, cause_interworking},
                {why::left, 0},
                {why::no_channels, cause_resource_unavailable},
                {why::one_is_asked_already, 81}};
    for (const auto& [reason, cause] : rows) {
        SCOPED_TRACE(static_cast<int>(reason));
        air_leg_rig rig;
        const fake_call_ptr handset = rig.call_from_handset();
        rig.send_to_handset(sig_event_conn{});
        if (reason == why::nobody_asked)
            handset->hang_up();
        else if (reason == why::no_channels)
            rig.forwarder.capacity = 2;
        else if (reason == why::one_is_asked_already)
            rig.arrive();
        const bool taken = reason != why::nobody_asked && reason != why::one_is_asked_already;
        EXPECT_EQ(rig.arrive(), taken);
        if (reason == why::declined)
            handset->send_facility(fty_event_tarvelonics_handover_result{.error = 1});
        else if (reason == why::left)
            handset->hang_up();
        rig.carry();
        const fake_call& refused = *rig.moves.back().handset;
        const sig_event_disc* const disc =
            refused.events.empty() ? nullptr : refused.events.back().as<sig_event_disc>();
        EXPECT_EQ(disc ? disc->cause.value() : refused.cause(), cause);
        EXPECT_EQ(rig.leg && rig.leg->has_air_call(),
                  reason != why::nobody_asked && reason != why::left);
        EXPECT_EQ(rig.radio.log_lines.received(), reason == why::no_channels ? "LOG_ERROR" : "");
        rig.clear();
        EXPECT_TRUE(rig.all_gone());
    }
}

TEST(dect_facility_call, passes_facilities_between_handset_and_master) {
    air_leg_rig rig;
    fake_signaling& at_master = rig.radio.registration.master;
    const packet_list facilities{{event_to_packet(fty_event_mwi_activate{})}};

    const fake_call_ptr handset =
        rig.air.offer({.facilities = facilities, .media = {.channel = 0}});
    const fake_call_ptr master = at_master.take_call();
    EXPECT_EQ(master->received(), "SIG_SETUP(FTY_MWI_ACTIVATE)");
    master->send(sig_event_conn{.facilities = facilities});
    EXPECT_EQ(handset->received(), "SIG_CONN(FTY_MWI_ACTIVATE)");
    handset->hang_up(cause_user_busy);
    EXPECT_EQ(master->cause(), cause_user_busy);
    EXPECT_TRUE(rig.all_gone());

    rig.master_calls_with({.facilities = facilities, .media = {.channel = 0}});
    const fake_call_ptr called = rig.air.take_call();
    EXPECT_EQ(called->received(), "SIG_SETUP(FTY_MWI_ACTIVATE)");
    at_master.open_calls().back()->hang_up();
    EXPECT_TRUE(called->is_over());
    EXPECT_TRUE(rig.all_gone());
}

// ---- Random events

// Handsets, masters and the radio call send events at random, and channels run out.
class air_disorder : public chance {
public:
    using chance::chance;

    void step() {
        rig_.forwarder.capacity = one_in(5) ? below(4) : 100;
        rig_.signal_now = pick<uint8_t>({0x3f, 0x01});
        if (!rig_.leg)
            return one_in(2) ? void(rig_.call_from_handset()) : void(rig_.call_to_handset());
        switch (below(6)) {
        case 0:
            rig_.arrive();
            break;
        case 1:
            rig_.send_to_handset(anything());
            break;
        case 2:
            rig_.leg->play(below(16));
            rig_.leg->show("20");
            break;
        case 3:
            rig_.carry();
            break;
        default:
            if (const auto calls = calls_of_anybody(); !calls.empty()) {
                const fake_call_ptr call = one_of(calls);
                call->slow = one_in(2);
                if (one_in(8))
                    call->hang_up();
                else
                    call->send(anything());
            }
        }
    }
    void wind_up() {
        rig_.clear();
        EXPECT_TRUE(rig_.all_gone());
    }

private:
    std::vector<fake_call_ptr> calls_of_anybody() {
        std::vector<fake_call_ptr> calls = rig_.air.open_calls();
        for (const fake_call_ptr& each : rig_.radio.registration.master.open_calls())
            calls.push_back(each);
        return calls;
    }
    event anything() {
        switch (below(12)) {
        case 0:
            return sig_event_setup_ack{};
        case 1:
            return sig_event_call_proc{};
        case 2:
            return sig_event_alert{};
        case 3:
            return sig_event_conn{};
        case 4:
            return sig_event_disc{.in_band_info = one_in(2)};
        case 5:
            return sig_event_channels{};
        case 6:
            return sig_event_info{.keypad = octets(pick({"!", "1"}), 1)};
        case 7:
            return sig_event_user_info{};
        case 8:
            return facility(fty_event_tarvelonics_handover{});
        case 9:
            return facility(fty_event_tarvelonics_handover_complete{});
        default:
            return facility(fty_event_tarvelonics_handover_result{.error = one_in(4)});
        }
    }
    static event facility(event which) {
        return sig_event_facility{.facilities = {{event_to_packet(std::move(which))}}};
    }

    air_leg_rig rig_;
};

TEST(dect_handover, leaves_no_objects_after_random_events) {
    play_at_random<air_disorder>(400, 60, {"dectradio_dectcall"});
}

} // namespace tarv_os
