#include "common/dect/master/handsets/dectmaster_ep.h"
#include "test/unit/dect/master/dect_call_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// A master whose handsets are all behind two trunks.
struct trunk_call_rig : dect_master_rig {
    explicit trunk_call_rig(const std::string& pbx)
        : dect_master_rig("/mode ACTIVE /pari-active /prot PLENVAR /pbx " + pbx +
                              " /trunks 192.0.2.31,0,0,1,a:192.0.2.32,0,0,1,b",
                          stacks::played, dect_call_rig::as_member) {
        run_for(2 * ticks_per_second);
        add_handset("anna", "10", dect_call_rig::ipei);
        radio = add_radio("ZB11-01");
        radio.say(
            handset_location{.step = location_step::registration, .ipei = dect_call_rig::ipei});
        run_for(2 * ticks_per_second);
    }
    ~trunk_call_rig() { EXPECT_EQ(dect_call_rig::left(), ""); }

    fake_signaling& radio_side() const { return radios().signaling_of("DECTMASTER-SIG-RADIOS"); }
    fake_call_ptr call(const char* dialled) const {
        return radio_side().offer({.cgpn = party_number(party_number::unknown, dect_call_rig::ipei),
                                   .cdpn = party_number(party_number::unknown, dialled),
                                   .reference = radio.reference,
                                   .media = app_media(channels_command::proposal)});
    }
    // The call at whichever trunk has it.
    fake_call_ptr at_trunk() const {
        for (const auto& trunk : pbx().signalings)
            if (const fake_call_ptr taken = trunk->take_call())
                return taken;
        return nullptr;
    }
    dect_test_radio radio;
};

static std::string keys_heard(fake_call& trunk) {
    std::string all;
    for (const event& e : trunk.events)
        if (const auto* info = e.as<sig_event_info>())
            all += std::string(info->keypad.begin(), info->keypad.end()) + " ";
    trunk.forget();
    return all;
}

TEST(trunk_call, tries_the_next_trunk_and_dials_when_that_answers) {
    trunk_call_rig rig("ZUK");
    const fake_call_ptr handset = rig.call("20");
    ASSERT_TRUE(handset);
    const fake_call_ptr full = rig.at_trunk();
    ASSERT_TRUE(full);
    EXPECT_FALSE(full->setup().cdpn);
    full->hang_up(cause_channel_unavailable);
    const fake_call_ptr free = rig.at_trunk();
    ASSERT_TRUE(free);
    EXPECT_NE(free->setup().addr, full->setup().addr);
    handset->say(sig_event_info{.cdpn = party_number::from_text("1")});
    free->answer();
    EXPECT_EQ(keys_heard(*free), "2 0 1 ");
    handset->say(sig_event_info{.keypad = octets("^\x15", 2)});
    EXPECT_EQ(keys_heard(*free), "\x1bH ");
    handset->hang_up(cause_user_busy);
    EXPECT_EQ(free->cause(), cause_call_rejected) << "the trunk knows no busy";
}

TEST(trunk_call, finds_the_handset_by_its_number) {
    for (const char* pbx : {"ZUK", "WEX"}) {
        trunk_call_rig rig(pbx);
        fake_signaling& trunk = *rig.pbx().signalings.front();
        const call_media media = app_media(channels_command::proposal);
        EXPECT_FALSE(trunk.offer({.cdpn = party_number::from_text("11"), .media = media}));
        EXPECT_EQ(trunk.refusal.value(), cause_subscriber_absent);
        const fake_call_ptr caller =
            trunk.offer({.cdpn = party_number::from_text("10"), .media = media});
        ASSERT_TRUE(caller) << pbx;
        const fake_call_ptr handset = rig.radio_side().take_call(rig.radio.reference);
        ASSERT_TRUE(handset) << pbx;
        handset->answer();
        caller->hang_up();
        EXPECT_TRUE(handset->closed());
    }
}

// Of two masters at a PBX that knows one place of a handset, the one whose id it has serves it.
TEST(trunk_call, leaves_a_handset_to_the_master_that_has_claimed_it) {
    trunk_call_rig rig("WEX");
    dectendpoint_if& handset = *rig.users().find_handset(dect_call_rig::ipei);
    EXPECT_EQ(handset.get_master_id(), "0");
    rig.radio.heard();
    rig.users().store_handset_master_id(handset, "7");
    serial_queue_run();
    EXPECT_EQ(rig.radio.heard(), "<lc ipei=\"000010000011\"/>\n");
    rig.radio.say(location_cancel_confirm{.ipei = handset.ipei});
    rig.radio.say(handset_location{.step = location_step::registration, .ipei = handset.ipei});
    EXPECT_TRUE(rig.master().find_ep(handset)->locations.empty());
}

} // namespace tarv_os
