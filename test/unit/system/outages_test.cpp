// Phones and their calls when a device restarts without signing off, or the cable is unplugged.
#include "test/unit/system/two_devices.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

enum class outage : uint8_t { phones_restart, pbx_restarts, short_break, long_break };
enum class moment : uint8_t { idle, talking, anna_rings, bob_rings };

constexpr uint32_t minute = 60 * ticks_per_second;

// Anna's phone is in the first device, and Bob's in the second one with the PBX.
struct phones_in_an_outage {
    phones_in_an_outage(phone_stack of_anna, phone_stack of_bob)
        : of_anna(of_anna), of_bob(of_bob) {
        run_for(minute);
    }

    void begin_call(moment when) {
        if (when == moment::idle)
            return;
        const bool bob_calls = when == moment::anna_rings;
        out = &(bob_calls ? bob : anna)->dial(bob_calls ? "10" : "20");
        called = (bob_calls ? anna : bob).get();
        run_for(ticks_per_second);
        in = &called->ring();
        if (when == moment::talking)
            called->pick_up(*in);
        run_for(ticks_per_second);
    }
    void suffer(outage what) {
        if (what == outage::phones_restart) {
            rig.restart(rig.first);
            lost = std::exchange(anna, annas_phone());
        } else if (what == outage::pbx_restarts) {
            rig.restart(rig.second);
            lost = std::exchange(bob, bobs_phone());
        } else {
            rig.cable.pull();
            run_for(what == outage::short_break ? minute / 3 : 10 * minute);
            rig.cable.put_back();
        }
    }

    void goes_on() {
        if (in->rings)
            called->pick_up(*in);
        run_for(ticks_per_second);
        EXPECT_TRUE(desk_phone::talk(*out, *in));
        hang_up_all();
    }
    void ends() {
        run_for(4 * minute);
        for (desk_phone* phone : {anna.get(), bob.get()})
            for (const desk_phone::conversation* call : phone->open_calls())
                // Only an unanswered caller may wait longer.
                EXPECT_TRUE(call == out && !call->connected);
        hang_up_all();
        run_for(4 * minute);
        lost.reset();
    }
    void hang_up_all() {
        for (desk_phone* phone : {anna.get(), bob.get(), lost.get()})
            if (phone)
                for (desk_phone::conversation* call : phone->open_calls())
                    phone->hang_up(*call);
    }
    void call_again() {
        for (const auto& [from, to, number] :
             {std::tuple(anna.get(), bob.get(), "20"), {bob.get(), anna.get(), "10"}}) {
            out = &from->dial(number);
            in = &to->answer();
            run_for(ticks_per_second);
            EXPECT_TRUE(desk_phone::talk(*out, *in));
            from->hang_up(*out);
            run_for(ticks_per_second);
        }
    }

    std::unique_ptr<desk_phone> annas_phone() {
        return plug_in(rig.first, of_anna, "anna", "hers");
    }
    std::unique_ptr<desk_phone> bobs_phone() { return plug_in(rig.second, of_bob, "bob", "his"); }
    std::unique_ptr<desk_phone> plug_in(const networked_device& device, phone_stack stack,
                                        const char* name, const char* password) {
        return std::unique_ptr<desk_phone>(
            new desk_phone(rig.add_phone(device, stack, name, password)));
    }

    const phone_stack of_anna, of_bob;
    two_devices rig{ip_version::ip4, "/session-expires 90"};
    std::unique_ptr<desk_phone> anna = annas_phone(), bob = bobs_phone();
    std::unique_ptr<desk_phone> lost; // the phone in a device that was restarted
    desk_phone* called = nullptr;
    desk_phone::conversation *out = nullptr, *in = nullptr;
};

} // namespace

TEST(outages, leave_no_objects_and_working_phones) {
    for (const outage what :
         {outage::phones_restart, outage::pbx_restarts, outage::short_break, outage::long_break})
        for (int choice = 0; choice < 4; ++choice) {
            std::string alive_without_calls;
            for (const moment when :
                 {moment::idle, moment::talking, moment::anna_rings, moment::bob_rings}) {
                SCOPED_TRACE(lib_string("%u %u %u", what, choice, when));
                phones_in_an_outage story(phone_stack{(choice & 1) != 0},
                                          phone_stack{(choice & 2) != 0});
                story.begin_call(when);
                story.suffer(what);
                if (what == outage::short_break && when != moment::idle)
                    story.goes_on();
                else
                    story.ends();
                story.call_again();
                const std::string alive = story.rig.alive();
                if (when == moment::idle)
                    alive_without_calls = alive;
                EXPECT_EQ(alive, alive_without_calls);
            }
        }
}

} // namespace tarv_os
