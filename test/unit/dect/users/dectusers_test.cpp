#include "test/unit/rig/dect_users_rig.h"

namespace tarv_os {

TEST(dectusers, follows_the_directory) {
    dect_users_rig rig({}, false);
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"0102\" ac=\"1234\"");
    rig.put_user("Ben", "20");
    rig.start_master();
    EXPECT_EQ(rig.master.news(), "add(000010000001) loaded settings");

    const dectuser& anna = rig.user("10");
    EXPECT_EQ(anna.address.cn, "Anna");
    EXPECT_EQ(anna.handset->authentication_code, "1234");
    EXPECT_FALSE(rig.users().find_user_by_number(party_number::from_text("20")));
}

} // namespace tarv_os
