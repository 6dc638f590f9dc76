// Stories of a whole DECT system: see its rig.
#include "test/unit/dect/dect_system_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static constexpr char annas_handset[] = "000010000011";

namespace {

// Anna has a handset, Bob a SIP phone.
struct two_parties : dect_system {
    explicit two_parties(const std::string& options = "") : dect_system(options) {
        put_handset("anna", "10", annas_handset);
        kitchen.subscribe(annas_handset);
        kitchen.locate(annas_handset);
        before = alive();
    }
    ~two_parties() { EXPECT_EQ(alive(), before); }

    struct conversation {
        fake_call_ptr handset;
        app_call& phone;
    };
    conversation anna_calls() {
        const fake_call_ptr handset = kitchen.dial(annas_handset, "20");
        app_call& phone = bob.accept();
        run_for(50);
        phone.tell(sig_event_alert{});
        run_for(50);
        phone.tell(sig_event_conn{.media = app_media(channels_command::select, 6000)});
        run_for(50);
        EXPECT_EQ(handset->heard(), "SIG_ALERT SIG_CONN");
        return {handset, phone};
    }
    conversation bob_calls() {
        app_call& phone = bob.dial({.cdpn = party_number::from_text("10"),
                                    .sending_complete = true,
                                    .media = app_media(channels_command::proposal, 6000)});
        run_for(100);
        const fake_call_ptr handset = kitchen.ringing(annas_handset);
        if (!handset)
            fail("the handset doesn't ring");
        handset->alert();
        run_for(50);
        handset->answer();
        run_for(50);
        EXPECT_TRUE(str::contains(phone.heard(), "SIG_CONN"));
        return {handset, phone};
    }
    static void handset_hangs_up(const conversation& c) {
        c.handset->hang_up();
        run_for(100);
        EXPECT_TRUE(str::contains(c.phone.heard_to_the_end(), "SIG_REL"));
        c.phone.close();
    }
    static void phone_hangs_up(const conversation& c) {
        c.phone.tell(sig_event_rel{.cause = cause_ie::of(cause_normal)});
        c.phone.heard_to_the_end();
        run_for(1000); // the handset hears a tone for a while
        EXPECT_TRUE(c.handset->is_over());
        c.phone.close();
    }

    dect_box& kitchen = add_radio(1);
    h323_line& bob = add_phone("bob", "20");
    std::string before;
};

} // namespace

TEST(dect_system, a_handset_subscribes_and_calls_and_is_called) {
    two_parties rig;
    rig.handset_hangs_up(rig.anna_calls());
    rig.phone_hangs_up(rig.anna_calls());
    rig.handset_hangs_up(rig.bob_calls());
    rig.phone_hangs_up(rig.bob_calls());
}

// The handset comes to another radio in the middle of a call.
static fake_call_ptr move(const fake_call_ptr& from, const dect_box& to) {
    from->heard();
    to.air_says(sig_event_dect_req{.ipei = annas_handset});
    fake_call_ptr now = to.dial(annas_handset, "", event_list(fty_event_tarvelonics_handover{}));
    if (!now)
        fail("the radio doesn't take the handset");
    EXPECT_TRUE(str::contains(from->heard(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER)"));
    from->say_facility(fty_event_tarvelonics_handover_result{});
    run_for(50);
    now->say_facility(fty_event_tarvelonics_handover_complete{});
    run_for(50);
    EXPECT_EQ(from->heard(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER_COMPLETE)");
    from->say(sig_event_disc{});
    from->hang_up();
    run_for(50);
    return now;
}

TEST(dect_system, a_call_moves_to_another_radio_and_back) {
    two_parties rig;
    dect_box& lobby = rig.add_radio(2);
    two_parties::conversation call = rig.anna_calls();
    call.handset = move(call.handset, lobby);
    call.handset = move(call.handset, rig.kitchen);
    rig.handset_hangs_up(call);
}

} // namespace tarv_os
