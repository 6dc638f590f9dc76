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

} // namespace tarv_os
