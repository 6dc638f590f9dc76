// Feature codes of a handset that its PBX serves.
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/dect/dect_office.h"

namespace tarv_os {

TEST(dect_codes, divert_calls_at_the_pbx) {
    dect_office rig;
    modman::cmd_cmdline("DECT dectfty FTY 0 * D MASTER - /enable");
    rig.kitchen.locate(dect_office::annas_handset);
    const pbx_user& anna = *rig.pbx().users().find_user_by_cn("anna");
    const auto confirms = [&](const char* code) {
        constexpr uint8_t confirm_tone = 5;
        const fake_call_ptr handset = rig.kitchen.dial(dect_office::annas_handset, code);
        rig.wait(100);
        bool confirmed = false;
        for (const event& e : handset->events)
            if (const auto* disc = e.as<sig_event_disc>())
                confirmed |= disc->signal.octets[0] == confirm_tone;
        handset->hang_up();
        return confirmed;
    };
    EXPECT_TRUE(confirms("*21*20#"));
    EXPECT_EQ(get_forward(anna, diversion_kind::cfu).value().number.digits(), "20");
    agreeing_party& carl = rig.dial(rig.carl, "10");
    agreeing_party& bob = rig.answer(rig.bob);
    rig.hangs_up(carl);
    rig.is_over(bob);

    EXPECT_TRUE(confirms("#21#"));
    EXPECT_FALSE(get_forward(anna, diversion_kind::cfu));
}

} // namespace tarv_os
