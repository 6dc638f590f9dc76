#include "common/dect/radio/broadcast/dectradio_master_bc_reg.h"
#include "test/unit/dect/radio/master_leg_rig.h"

namespace tarv_os {

// A radio that is registered for broadcast calls, with some radios below it.
class broadcast_rig final : public master_leg_rig {
public:
    explicit broadcast_rig(const ip_addr& master = ip_addr::v4(192, 0, 2, 1),
                           uint32_t test_index = 0) {
        context().provider = &stack;
        registration_for_broadcasts = std::make_unique<dectradio_master_bc_reg>(
            context(), registration,
            dectradio_master_bc_reg::place{
                .master = {.addr = master, .gk_id = "DECT"},
                .test_index = test_index,
                .on_call = [this](dectradio_reg_if& on, sig_event_setup setup) {
                    own = &add_leg(on, std::move(setup));
                }});
        registration_for_broadcasts->registration_up();
        above().send_bound(ras_event_registration_up{.addr = master});
        serial_queue_run();
    }
    ~broadcast_rig() {
        registration_for_broadcasts.reset();
        serial_queue_run();
    }

    fake_signaling& above() { return *stack.signalings.at(0); }
    fake_signaling& below() { return *stack.signalings.at(1); }
    context_t add_radio(const std::string& name) {
        return stack.admit("RADIO-BC:" + name + ":b",
                           {.addr = ip_addr::v4(192, 0, 2, 10), .authenticated = 1});
    }
    std::string reported() { // to the master, since the last call
        std::string all;
        for (const event& e : above().events)
            if (const auto* message = e.as<ras_event_tarvelonics_data>())
                all += message->data.str();
        above().forget();
        return all;
    }

    fake_stack stack{"STACK"};
    std::unique_ptr<dectradio_master_bc_reg> registration_for_broadcasts;
    leg_under_test* own = nullptr; // of the last call
};

static size_t live(const char* memory_class) {
    return mem_init(memory_class, 0).live();
}

TEST(dect_radio_broadcast, the_first_who_answers_has_the_call) {
    for (const size_t winner : {0, 1, 2}) { // 0: the radio's own handset
        SCOPED_TRACE(winner);
        broadcast_rig rig;
        const context_t radios[] = {rig.add_radio("A"), rig.add_radio("B")};
        const fake_call_ptr master = rig.above().offer({.cdpn = party_number(0x80, "*"),
                                                        .addr = ip_addr::v4(192, 0, 2, 1),
                                                        .media = {.channel = -1}});
        ASSERT_TRUE(master);
        const fake_call_ptr copies[] = {rig.below().take_call(radios[0]),
                                        rig.below().take_call(radios[1])};
        ASSERT_TRUE(copies[0] && copies[1]);
        EXPECT_TRUE(ip_addr_is_unspecified(copies[0]->setup().addr));

        master->heard();
        if (winner)
            copies[winner - 1]->answer();
        else
            rig.own->leg->send_to_master(sig_event_conn{});
        serial_queue_run();
        EXPECT_EQ(master->heard(), "SIG_CONN"); // nothing of those who have lost
        for (const size_t radio : {1, 2})
            EXPECT_EQ(copies[radio - 1]->cause(), radio == winner ? -1 : 26);
        EXPECT_EQ(rig.own->told.heard(), winner ? "SIG_SETUP SIG_REL" : "SIG_SETUP");

        master->say_facility(fty_event_hold_notify{});
        const std::string hold = "SIG_FACILITY(FTY_HOLD_NOTIFY)";
        EXPECT_EQ(winner ? copies[winner - 1]->heard() : rig.own->told.heard(),
                  (winner ? "SIG_SETUP " : "") + hold);
        master->hang_up();
        EXPECT_TRUE(master->closed());
        EXPECT_EQ(
            live("dectradio_mastercall") + live("dectradio_bc_reg_call") + live("forked_call"), 0u);
    }
}

} // namespace tarv_os
