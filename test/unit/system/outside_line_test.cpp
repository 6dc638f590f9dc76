#include "test/unit/system/outside_line.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(outside_line, a_caller_is_held_and_transferred) {
    for (const phone_stack stack : {phone_stack::sip, phone_stack::h323}) {
        two_devices rig(ip_version::ip4);
        const outside_line line(rig);
        desk_phone anna = rig.add_phone(rig.first, stack, "anna", "hers"),
                   bob = rig.add_phone(rig.second, stack, "bob", "his"), carl = line.add_phone();
        const std::string before = rig.alive();
        const auto wait = [] { run_for(ticks_per_second); };

        desk_phone::conversation &out = carl.dial("10"), &in = anna.answer();
        wait();
        EXPECT_TRUE(desk_phone::talk(out, in));
        anna.hold(in);
        wait();
        EXPECT_TRUE(desk_phone::is_silent(out, in));
        desk_phone::conversation &to_bob = anna.dial("20"), &with_bob = bob.answer();
        wait();
        EXPECT_TRUE(desk_phone::talk(to_bob, with_bob));
        anna.transfer(in, to_bob);
        wait();
        EXPECT_TRUE(in.over && to_bob.over);
        EXPECT_TRUE(desk_phone::talk(out, with_bob));
        carl.hang_up(out);
        wait();
        EXPECT_TRUE(with_bob.over);

        desk_phone::conversation &to_carl = bob.dial("0777"), &with_carl = carl.answer();
        wait();
        EXPECT_TRUE(desk_phone::talk(to_carl, with_carl));
        bob.transfer(to_carl, "10");
        desk_phone::conversation& with_anna = anna.answer();
        wait();
        EXPECT_TRUE(to_carl.over);
        EXPECT_TRUE(desk_phone::talk(with_carl, with_anna));
        anna.hang_up(with_anna);
        wait();
        EXPECT_EQ(rig.alive(), before);
    }
}

// The phone has called itself through the PBX. If it connected the two calls, they would form a
// ring without a user who could hang up.
TEST(outside_line, connecting_both_ends_of_ones_own_call_ends_it) {
    for (const bool by_anna : {false, true}) {
        SCOPED_TRACE(by_anna);
        two_devices rig(ip_version::ip4);
        outside_line line(rig);
        desk_phone anna = rig.add_phone(rig.first, phone_stack::sip, "anna", "hers"),
                   carl = line.add_phone();
        const std::string before = rig.alive();
        const auto wait = [] { run_for(ticks_per_second); };

        desk_phone::conversation& out = carl.dial(by_anna ? "10" : "0777");
        if (by_anna) {
            desk_phone::conversation& in = anna.answer();
            wait();
            anna.transfer(in, "0777");
        }
        desk_phone::conversation& in = carl.answer();
        wait();
        EXPECT_TRUE(desk_phone::talk(out, in));
        carl.transfer(out, in);
        wait();
        EXPECT_TRUE(out.over && in.over);
        line.forget_records();
        EXPECT_EQ(rig.alive(), before);
    }
}

// The carrier plays music to the held party, and doesn't signal the end of the hold.
TEST(outside_line, a_party_held_and_transferred_by_an_outside_phone_is_heard_at_the_target) {
    for (const phone_stack stack : {phone_stack::sip, phone_stack::h323}) {
        two_devices rig(ip_version::ip4);
        const outside_line line(rig);
        desk_phone anna = rig.add_phone(rig.first, stack, "anna", "hers"), carl = line.add_phone();
        run_for(10 * ticks_per_second);
        desk_phone::conversation &out = anna.dial("0777"), &in = carl.answer();
        run_for(ticks_per_second);
        carl.hold(in, desk_phone::hold_kind::notified);
        run_for(ticks_per_second);
        EXPECT_TRUE(out.is_held);
        carl.transfer(in, "778");
        desk_phone::conversation& next = carl.answer();
        run_for(4 * ticks_per_second);
        EXPECT_FALSE(out.is_held);
        EXPECT_TRUE(desk_phone::talk(out, next));
        anna.hang_up(out);
        run_for(ticks_per_second);
        EXPECT_TRUE(in.over && next.over);
    }
}

} // namespace tarv_os
