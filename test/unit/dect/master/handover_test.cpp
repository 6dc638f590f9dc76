#include "test/unit/dect/master/dect_call_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Makes a radio ask for the call of a handset that has moved to that radio.
static fake_call_ptr ask_for_call(const dect_call_rig& rig, const dect_test_radio& at) {
    return rig.radio_side().offer(
        {.cgpn = party_number(party_number::unknown, rig.ipei),
         .facilities = {{event_to_packet(fty_event_tarvelonics_handover{})}},
         .reference = at.reference,
         .media = app_media(channels_command::proposal)});
}

static std::string counters(dect_call_rig& rig) {
    const std::string page = rig.command("xml-calls");
    std::string all;
    for (const char* name : {"handovers", "handovers-cancel"}) {
        const size_t at = page.find(lib_string("name=\"%s\" value=\"", name));
        all += page.substr(page.find("value=\"", at) + 7, 1);
    }
    return all;
}

// Ringing and connected calls are tested in both directions. The master joins the two radios; the
// call itself stays at the first radio.
TEST(handover, joins_the_new_radio_with_the_radio_that_has_the_call) {
    enum kind : uint8_t { ringing, answered, outgoing };
    for (const kind when : {ringing, answered, outgoing}) {
        SCOPED_TRACE(when);
        dect_call_rig rig;
        rig.locate(rig.kitchen);
        fake_call_ptr handset, pbx;
        if (when == outgoing) {
            handset = rig.call_pbx(rig.kitchen, "20");
            pbx = rig.pbx_side().take_call();
        } else {
            pbx = rig.call_handset();
            handset = rig.ringing_at(rig.kitchen);
            handset->alert();
            if (when == answered)
                handset->answer();
        }

        const fake_call_ptr lobby = ask_for_call(rig, rig.lobby);
        const fake_call_ptr kitchen = rig.ringing_at(rig.kitchen);
        ASSERT_TRUE(lobby && kitchen);
        EXPECT_EQ(kitchen->setup().cdpn.digits(), rig.ipei);
        EXPECT_EQ(kitchen->received(), "SIG_BIND SIG_SETUP(FTY_TARVELONICS_HANDOVER)");
        kitchen->answer();
        lobby->send_facility(fty_event_tarvelonics_handover_complete{});
        EXPECT_EQ(lobby->received(), "SIG_BIND SIG_CONN");
        EXPECT_EQ(kitchen->received(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER_COMPLETE)");
        EXPECT_FALSE(handset->closed() || pbx->closed());

        lobby->hang_up();
        EXPECT_TRUE(lobby->closed() && kitchen->closed());
        EXPECT_EQ(counters(rig), "10");
        pbx->hang_up();
    }
}

TEST(handover, is_refused_without_a_call_and_counted_when_abandoned) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    EXPECT_FALSE(ask_for_call(rig, rig.lobby));
    EXPECT_TRUE(rig.call_pbx(rig.kitchen, "20")) << "the radios' listener still listens";
    const fake_call_ptr pbx = rig.pbx_side().take_call();

    const fake_call_ptr lobby = ask_for_call(rig, rig.lobby);
    rig.ringing_at(rig.kitchen)->hang_up();
    EXPECT_TRUE(lobby->closed());
    EXPECT_EQ(counters(rig), "11");

    rig.kitchen.leave();
    EXPECT_FALSE(ask_for_call(rig, rig.lobby)) << "the radio that held the call has gone";
    pbx->hang_up();
}

} // namespace tarv_os
