#include "test/unit/system/two_devices.h"

#include <gtest/gtest.h>

namespace tarv_os {

static void wait() {
    run_for(ticks_per_second);
}

TEST(two_devices, a_phone_calls_holds_consults_and_transfers) {
    constexpr std::array stacks{phone_stack::sip, phone_stack::h323};
    for (int choice = 0; choice < 8; ++choice) {
        SCOPED_TRACE(choice);
        two_devices rig;
        desk_phone anna = rig.add_phone(rig.first, stacks[choice & 1], "anna", "hers"),
                   bob = rig.add_phone(rig.second, stacks[choice >> 1 & 1], "bob", "his"),
                   carl = rig.add_phone(rig.first, stacks[choice >> 2], "carl", "own");
        const std::string before = rig.alive();
        ASSERT_TRUE(anna.is_registered() && bob.is_registered() && carl.is_registered());

        desk_phone::conversation &to_bob = anna.dial("20"), &with_bob = bob.answer();
        wait();
        EXPECT_TRUE(desk_phone::talk(to_bob, with_bob));
        anna.hold(to_bob);
        wait();
        EXPECT_TRUE(desk_phone::is_silent(to_bob, with_bob));
        anna.retrieve(to_bob);
        wait();
        EXPECT_TRUE(desk_phone::talk(to_bob, with_bob));

        anna.hold(to_bob);
        desk_phone::conversation &to_carl = anna.dial("30"), &with_carl = carl.answer();
        wait();
        EXPECT_TRUE(desk_phone::talk(to_carl, with_carl));
        EXPECT_TRUE(desk_phone::is_silent(to_bob, with_bob));
        anna.transfer(to_bob, to_carl);
        wait();
        EXPECT_TRUE(to_bob.over && to_carl.over);
        EXPECT_TRUE(desk_phone::talk(with_bob, with_carl));
        bob.hang_up(with_bob);
        wait();
        EXPECT_TRUE(with_bob.over && with_carl.over);
        EXPECT_EQ(rig.alive(), before);
    }
}

} // namespace tarv_os
