#include "test/unit/dect/master/dect_call_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(master_call, the_radio_that_answers_first_has_it) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    rig.locate(rig.lobby);
    const fake_call_ptr pbx = rig.call_handset();
    ASSERT_TRUE(pbx);
    EXPECT_EQ(pbx->heard(), "SIG_BIND SIG_CALL_PROC");

    const fake_call_ptr kitchen = rig.ringing_at(rig.kitchen);
    const fake_call_ptr lobby = rig.ringing_at(rig.lobby);
    ASSERT_TRUE(kitchen && lobby);
    EXPECT_EQ(kitchen->setup().cdpn.digits(), rig.ipei);
    EXPECT_EQ(kitchen->setup().cgpn.digits(), "20");
    kitchen->forget();

    lobby->alert();
    EXPECT_EQ(pbx->heard(), "SIG_ALERT");
    EXPECT_EQ(kitchen->heard(), "SIG_DISC");
    EXPECT_EQ(kitchen->last<sig_event_disc>().cause.value(), cause_answered_elsewhere);
    EXPECT_TRUE(kitchen->closed());

    lobby->answer();
    EXPECT_EQ(pbx->heard(), "SIG_CONN");
    lobby->press('5');
    EXPECT_EQ(pbx->digits(), "5");
    pbx->hang_up();
    EXPECT_TRUE(lobby->closed() && pbx->closed());
}

TEST(master_call, a_handset_calls_the_pbx) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    const fake_call_ptr handset = rig.call_pbx(rig.kitchen, "20");
    ASSERT_TRUE(handset);
    const fake_call_ptr pbx = rig.pbx_side().take_call();
    ASSERT_TRUE(pbx);
    EXPECT_EQ(pbx->setup().cdpn.digits(), "20");
    EXPECT_EQ(pbx->setup().cgpn.digits(), "10");
    EXPECT_EQ(pbx->setup().source_email.utf8(), "anna");

    pbx->alert();
    pbx->answer();
    EXPECT_EQ(handset->heard(), "SIG_BIND SIG_ALERT SIG_CONN");
    handset->hang_up();
    EXPECT_TRUE(handset->closed() && pbx->closed());
}

} // namespace tarv_os
