#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "test/unit/rig/disorder.h"
#include "test/unit/system/two_devices.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Anna calls Bob, puts Bob on hold, calls Carl, and connects Bob with Carl. Each bit of `choice`
// selects H.323 instead of SIP for one phone.
static void tell_story(two_devices& rig, int choice, uint32_t pause) {
    const auto stack = [&](int phone) { return phone_stack{(choice >> phone & 1) != 0}; };
    const auto wait = [&] { run_for(pause); };
    desk_phone anna = rig.add_phone(rig.first, stack(0), "anna", "hers"),
               bob = rig.add_phone(rig.second, stack(1), "bob", "his"),
               carl = rig.add_phone(rig.first, stack(2), "carl", "own");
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
    desk_phone::conversation &to_carl = anna.dial("30"), &with_carl = carl.answer_late();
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

TEST(two_devices, phones_call_hold_consult_and_transfer) {
    for (const ip_version version : {ip_version::ip4, ip_version::ip6})
        for (const char* sip_transport : {"", "TCP", "TLS"})
            for (int choice = 0; choice < 8; ++choice) {
                SCOPED_TRACE(lib_string("%u %s %u", version, sip_transport, choice));
                two_devices rig(version, sip_transport);
                tell_story(rig, choice, ticks_per_second);
            }
}

// Bob's phone names its media while it rings, as a DECT handset does. Then Carl picks up the call.
TEST(two_devices, an_h323_caller_hears_the_colleague_who_picks_up) {
    for (const h323_phone_kind& annas : h323_phone_kinds)
        for (const h323_phone_kind& bobs : h323_phone_kinds)
            for (const uint32_t delay : {0, 5}) {
                SCOPED_TRACE(lib_string("%s, %s, %u ticks", annas.name, bobs.name, delay));
                two_devices rig(ip_version::ip4);
                const auto add_phone = [&](const char* name, const char* password,
                                           uint32_t options) {
                    return rig.add_phone(rig.first, phone_stack::h323, name, password,
                                         srtp_keying::no_srtp, options);
                };
                desk_phone anna = add_phone("anna", "hers", annas.call_options),
                           bob = add_phone("bob", "his", bobs.call_options),
                           carl = add_phone("carl", "own", desk_phone::default_call_options);
                rig.cable.delay = delay;
                desk_phone::conversation& out = anna.dial("20");
                run_for(ticks_per_second);
                bob.name_media(bob.ring());
                run_for(ticks_per_second);
                move_to_phones(*rig.pbx().user("Anna").calls().legs().back(),
                               rig.pbx().user("Carl"), {});
                desk_phone::conversation& in = carl.answer();
                run_for(2 * ticks_per_second);
                EXPECT_TRUE(desk_phone::talk(out, in));
                anna.hang_up(out);
                run_for(ticks_per_second);
                EXPECT_TRUE(out.over && in.over);
            }
}

TEST(two_devices, both_parties_hold_and_retrieve) {
    using hold_kind = desk_phone::hold_kind;
    for (int choice = 0; choice < 64; ++choice) {
        const auto stack = [&](int phone) { return phone_stack{(choice >> phone & 1) != 0}; };
        const bool caller_holds = choice & 4, caller_retrieves = choice & 8;
        const hold_kind by_caller{(choice & 16) != 0}, by_callee{(choice & 32) != 0};
        const auto text = [&](int phone, hold_kind kind) {
            return std::string(stack(phone) == phone_stack::sip ? "SIP" : "H.323") +
                   (kind == hold_kind::notified ? " by notice" : "");
        };
        SCOPED_TRACE(lib_string("%s calls %s, the %s holds first, and the %s retrieves first",
                                text(0, by_caller), text(1, by_callee),
                                caller_holds ? "caller" : "callee",
                                caller_retrieves ? "caller" : "callee"));
        two_devices rig(ip_version::ip4);
        desk_phone anna = rig.add_phone(rig.first, stack(0), "anna", "hers"),
                   bob = rig.add_phone(rig.second, stack(1), "bob", "his");
        const std::string before = rig.alive();
        desk_phone::conversation &out = anna.dial("20"), &in = bob.answer();
        for (const bool caller : {caller_holds, !caller_holds}) {
            run_for(2 * ticks_per_second);
            caller ? anna.hold(out, by_caller) : bob.hold(in, by_callee);
        }
        for (const bool caller : {caller_retrieves, !caller_retrieves}) {
            run_for(20 * ticks_per_second);
            ASSERT_FALSE(out.over || in.over);
            caller ? anna.retrieve(out) : bob.retrieve(in);
        }
        run_for(2 * ticks_per_second);
        EXPECT_TRUE(desk_phone::talk(out, in));
        anna.hang_up(out);
        run_for(ticks_per_second);
        EXPECT_TRUE(out.over && in.over);
        EXPECT_EQ(rig.alive(), before);
    }
}

// Each phone has its own ICE candidates, which it doesn't describe while it holds.
TEST(two_devices, a_party_that_holds_twice_during_a_hold_is_heard_again) {
    for (const bool caller_holds : {false, true}) {
        SCOPED_TRACE(caller_holds);
        two_devices rig(ip_version::ip4);
        desk_phone anna = rig.add_phone(rig.first, phone_stack::sip, "anna", "hers"),
                   bob = rig.add_phone(rig.second, phone_stack::sip, "bob", "his");
        run_for(10 * ticks_per_second);
        desk_phone::conversation &out = anna.dial("20"), &in = bob.answer();
        run_for(2 * ticks_per_second);
        desk_phone &first = caller_holds ? anna : bob, &second = caller_holds ? bob : anna;
        desk_phone::conversation &of_first = caller_holds ? out : in,
                                 &of_second = caller_holds ? in : out;
        const auto act = [](desk_phone& who, desk_phone::conversation& call) {
            call.holds ? who.retrieve(call) : who.hold(call);
            run_for(2 * ticks_per_second);
        };
        act(first, of_first);
        for (int times = 0; times < 3; ++times)
            act(second, of_second);
        act(first, of_first);
        act(second, of_second);
        EXPECT_TRUE(desk_phone::talk(out, in));
        anna.hang_up(out); // the media would outlast the devices
        run_for(ticks_per_second);
        EXPECT_TRUE(out.over && in.over);
    }
}

// A SIP phone without ICE offers no DTLS, but the H.323 phone does when it retrieves.
TEST(two_devices, a_phone_without_ice_hears_a_party_that_retrieves_with_dtls) {
    two_devices rig(ip_version::ip4, "/ice-disabled");
    desk_phone anna = rig.add_phone(rig.first, phone_stack::sip, "anna", "hers", srtp_keying::dtls),
               bob = rig.add_phone(rig.second, phone_stack::h323, "bob", "his", srtp_keying::dtls);
    run_for(10 * ticks_per_second);
    desk_phone::conversation &out = anna.dial("20"), &in = bob.answer();
    run_for(ticks_per_second);
    bob.hold(in);
    run_for(ticks_per_second);
    bob.retrieve(in);
    run_for(ticks_per_second);
    EXPECT_TRUE(desk_phone::talk(out, in));
    anna.hang_up(out);
    run_for(ticks_per_second);
    EXPECT_TRUE(out.over && in.over);
}

TEST(two_devices, phones_also_work_while_frames_are_lost_doubled_and_overtaken) {
    for (int seed = 1; seed <= 16; ++seed) {
        SCOPED_TRACE(seed);
        two_devices rig(seed <= 8 ? ip_version::ip4 : ip_version::ip6);
        chance chances(seed);
        rig.cable.fate = [&] {
            using enum datagram_fate;
            return chances.one_in(20) ? chances.pick({lost, duplicated, reordered}) : arrives;
        };
        tell_story(rig, seed % 8, 20 * ticks_per_second);
    }
}

// Each connection has its own keys, agreed by DTLS between its two ends. The music comes from a
// phone that has registered for that.
TEST(two_devices, speech_and_music_on_hold_are_encrypted) {
    for (int choice = 0; choice < 8; ++choice) {
        SCOPED_TRACE(choice);
        two_devices rig(ip_version::ip4);
        const auto add_phone = [&](const networked_device& in, int phone, const char* name,
                                   const char* password) {
            return rig.add_phone(in, phone_stack{(choice >> phone & 1) != 0}, name, password,
                                 srtp_keying::dtls);
        };
        desk_phone anna = add_phone(rig.first, 0, "anna", "hers"),
                   bob = add_phone(rig.second, 1, "bob", "his"),
                   player = add_phone(rig.first, 2, "_MOH_", "master");
        const std::string before = rig.alive();
        const auto wait = [] { run_for(ticks_per_second); };
        bool overheard = false;
        rig.eth0.wire = [&, wire = rig.eth0.wire](const std::string& frame) {
            overheard |= str::contains(frame, "aaaaaaaa") || str::contains(frame, "bbbbbbbb");
            wire(frame);
        };

        desk_phone::conversation &to_bob = anna.dial("20"), &with_bob = bob.answer();
        wait();
        EXPECT_TRUE(desk_phone::talk(to_bob, with_bob));
        pbx_connector_api& bobs_leg = *rig.pbx().user("Bob").calls().legs().back();
        bobs_leg.hold_request();
        desk_phone::conversation& music = player.answer();
        wait();
        EXPECT_TRUE(desk_phone::talk(music, to_bob));
        EXPECT_TRUE(desk_phone::is_silent(to_bob, with_bob));
        bobs_leg.retrieve_request();
        wait();
        EXPECT_TRUE(music.over);
        EXPECT_TRUE(desk_phone::talk(to_bob, with_bob));
        EXPECT_FALSE(overheard);
        bob.hang_up(with_bob);
        wait();
        EXPECT_TRUE(to_bob.over);
        EXPECT_EQ(rig.alive(), before);
    }
}

// Anna is transferred to the conference, her client holds the call for a while, and Carl takes her
// place.
TEST(two_devices, a_party_that_enters_a_conference_or_returns_is_heard_there) {
    for (int choice = 0; choice < 16; ++choice) {
        SCOPED_TRACE(choice);
        const auto stack = [&](int phone) { return phone_stack{(choice >> phone & 1) != 0}; };
        two_devices rig(ip_version::ip4);
        pbx_admin_client(rig.pbx()).command(
            "<add><user cn='Rooms' h323='rooms' e164='5' pwd='own'><device hw='mcu'/>"
            "<pseudo type='conference' room-number-length='2'>"
            "<mcu-device hw='mcu' media='a' number-of-channels='9' numbers='70'/>"
            "<static-room room-number='12' media='a'/></pseudo></user></add>");
        desk_phone anna = rig.add_phone(rig.first, stack(0), "anna", "hers"),
                   bob = rig.add_phone(rig.second, stack(1), "bob", "his"),
                   carl = rig.add_phone(rig.first, stack(2), "carl", "own"),
                   mcu = rig.add_phone(rig.second, stack(3), "mcu", "own");
        const std::string before = rig.alive();

        desk_phone::conversation &to_bob = anna.dial("20"), &with_anna = bob.answer();
        run_for(ticks_per_second);
        bob.transfer(with_anna, "512");
        desk_phone::conversation& room = mcu.answer();
        run_for(ticks_per_second);
        EXPECT_TRUE(desk_phone::talk(to_bob, room));

        pbx_connector_api& leg = *rig.pbx().user("Anna").calls().legs().back();
        leg.hold_request();
        run_for(ticks_per_second);
        leg.retrieve_request();
        run_for(ticks_per_second);
        EXPECT_TRUE(desk_phone::talk(to_bob, room));

        anna.transfer(to_bob, "30");
        desk_phone::conversation& with_carl = carl.answer();
        run_for(ticks_per_second);
        EXPECT_TRUE(desk_phone::talk(with_carl, room));
        carl.hang_up(with_carl);
        run_for(ticks_per_second);
        EXPECT_TRUE(to_bob.over && with_anna.over && room.over);
        EXPECT_EQ(rig.alive(), before);
    }
}

} // namespace tarv_os
