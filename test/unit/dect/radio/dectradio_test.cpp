#include "test/unit/rig/dect_radio_rig.h"

namespace tarv_os {

TEST(dectradio, registers_at_its_master_and_tells_the_air_side) {
    dect_radio_rig rig;
    rig.master().come_up();
    EXPECT_EQ(rig.air().heard(), "SIG_DECT_MASTER_UP SIG_DECT_ACTIVATE_RADIO");
    EXPECT_EQ(rig.master().heard(), "<radio><sync master=\"true\"/><stats calls-in=\"0\" "
                                    "calls-out=\"0\" ho=\"0\" ho-failed=\"0\"/></radio>\n"
                                    "<users cmd=\"request\" sys-config=\"true\"/>\n"
                                    "<radio cmd=\"request\" startup-config=\"true\"/>\n");
}

} // namespace tarv_os
