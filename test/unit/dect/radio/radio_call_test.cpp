#include "test/unit/dect/radio/radio_call_rig.h"

namespace tarv_os {

// Legs have the numbers 0, 1 ... in the order in which they begin.
struct call_story {
    const char* situation;
    const char* steps;
    const char* masters;
    const char* handset;
};

static void expect(const call_story& story, auto... prepare) {
    SCOPED_TRACE(lib_string("%s: %s", story.situation, story.steps));
    radio_call_rig rig;
    rig.radio.system.kp = true;
    rig.radio.registration.told.conf_unit_number = "99";
    (prepare(rig), ...);
    rig.play(story.situation);
    rig.masters();
    rig.handset();
    rig.play(story.steps);
    EXPECT_EQ(rig.masters(), story.masters);
    EXPECT_EQ(rig.handset(), story.handset);
    EXPECT_TRUE(rig.wind_up());
}

TEST(dect_radio_call, the_recall_key_and_the_digit_behind_it) {
    constexpr const char* dialling = "out 0<alert";
    constexpr const char* one = "out 0<conn";
    constexpr const char* second_waits = "out 0<conn in +2";
    constexpr const char* second_rings = "out 0<conn >R 1<alert";
    constexpr const char* one_held = "out 0<conn >R 1<conn";
    constexpr const char* third_has_gone = "out 0<conn >R 1<conn in +2 2<rel";
    constexpr const char* second_hung_up = "out 0<conn >R 1<conn 1<disc";
    constexpr const char* conference = "out 0<conn >R 1<conn >R >3 2<conn";
    const call_story rows[] = {
        {one, ">R", "0:hold 1:SETUP", "unpause"},
        {one, ">R >4 >0", "0:hold 1:SETUP 1:INFO(4) 1:INFO(0)", "unpause"},
        {one, ">R >R >R", "0:hold 1:SETUP 1:REL 0:retrieve", "unpause toned tone3f unpause"},
        {one, ">R >R >4 >0 >#", "0:hold 1:SETUP 1:REL 0:FTY_CT_INITIATE(40)",
         "unpause toned tone3f tone5"},
        {one, ">R >R >4 >0 +250", "0:hold 1:SETUP 1:REL 0:FTY_CT_INITIATE(40)",
         "unpause toned tone3f tone5"},
        {dialling, ">R +75", "", ""},
        {dialling, ">R >2", "0:PH-DTMF2", ""},
        {second_hung_up, ">R", "0:retrieve", "tone3f unpause"},

        {one_held, ">R +75", "1:hold 2:SETUP", "unpause"},
        {one_held, ">R >0", "", ""},
        {one_held, ">R >1", "1:REL16 0:retrieve", "unpause"},
        {one_held, ">R >2", "1:hold 0:retrieve", "unpause"},
        {one_held, ">R >3", "2:SETUP(99)", ""},
        {one_held, ">R >3 2<conn", "2:SETUP(99) 0:meet(99) 1:meet(99)", "pause unpause"},
        {one_held, ">R >4", "0:join1", "pause"},
        {one_held, ">R >5", "", "tone4"},
        {one_held, ">R >9", "1:hold 2:SETUP 2:INFO(9)", "unpause"},
        {second_rings, ">R >4 +250", "0:join1", "tone5 pause REL16"},
        {third_has_gone, ">R >1", "1:REL16", "tone4"},
        {third_has_gone, ">R >2", "", "tone4"},

        {second_waits, ">R >0", "1:REL21", "waiting1=7 tone3f"},
        {second_waits, ">R >1", "0:REL16 1:CONN", "waiting1=5 tone3f unpause"},
        {second_waits, ">R >2", "0:hold 1:CONN", "waiting1=5 tone3f unpause"},
        {second_waits, ">R >5 >4 >0 >#", "1:FTY_CT_INITIATE(40)", "toned tone3f tone5"},
        {second_waits, ">R >5 >R", "", "toned tone7"},
        {second_waits, ">R >5 1<rel", "", "toned tone4 waiting1=7"},

        {conference, ">R >1", "1:REL16 2:REL16 0:part 0:retrieve 0:CHANNEL_UNPAUSE", "unpause"},
        {conference, ">R >2",
         "2:REL16 0:part 1:part 1:hold 1:CHANNEL_UNPAUSE_DONE 0:retrieve 0:CHANNEL_UNPAUSE",
         "unpause"},
        {conference, ">R >3", "2:REL16 0:part 0:CHANNEL_UNPAUSE_DONE 1:part 1:CHANNEL_UNPAUSE",
         "unpause"},
        {conference, ">R >4", "0:join1", ""},
        {conference, ">R >5", "", "tone4"},
    };
    for (const call_story& row : rows)
        expect(row);
}

TEST(dect_radio_call, digits_are_dialled_or_spoken) {
    const struct {
        bool kp, inband;
        call_story story;
    } rows[] = {
        {false, false, {"out 0<conn", ">5", "0:PH-DTMF5", ""}},
        {false, false, {"out 0<conn", ">R", "0:PH-DTMF!", ""}},
        {false, true, {"out 0<conn", ">5", "", "inbandINFO5"}},
        {false, false, {"dial", "0<ack >5 >67", "0:INFO(5) 0:INFO(67)", "tone0 SETUP_ACK tone3f"}},
        {true, false, {"dial", "0<ack >5 >67", "0:INFO(5) 0:INFO(67)", "tone0 SETUP_ACK tone3f"}},
        {true, false, {"out 0<conn", ">5", "0:PH-DTMF5", ""}},
        {true, false, {"out 0<conn", ">x", "", ""}},
    };
    for (const auto& row : rows)
        expect(row.story, [&](radio_call_rig& rig) {
            rig.radio.system.kp = row.kp;
            rig.radio.system.inband_dtmf = row.inband;
        });
}

TEST(dect_radio_call, either_side_clears_in_each_state) {
    const call_story rows[] = {
        // The master: a tone, until the handset is released
        {"out", "0<rel17 +199", "", "tone4 DISC17"},
        {"out", "0<rel17 +200", "", "tone4 DISC17 REL"},
        {"out 0<alert", "0<disc1 +1499", "", "tonec DISC1"},
        {"out 0<alert", "0<disc1 +1500", "0:REL", "tonec DISC1 REL"},
        {"out 0<conn", "0<disc +200", "0:DISC", "tone4 DISC REL"},
        {"out 0<conn", "0<disc26 +1", "0:DISC", "tonec DISC26 REL"},
        {"out 0<conn", "0<rel +200", "", "tone4 DISC REL"},
        {"in", "0<rel +1", "", "tone4 DISC REL"},
        {"in >alert", "0<disc26 +1", "0:REL", "tonec DISC26 REL"},
        {"in >alert >conn", "0<disc +200", "0:REL", "tone4 DISC REL"},
        // The handset
        {"dial", ">disc +1", "0:DISC16", "tone4 DISC REL"},
        {"out 0<alert", ">rel", "0:REL16", ""},
        {"out 0<conn", ">disc +1", "0:DISC16", "tone4 DISC REL"},
        {"in", ">rel", "0:REL16", ""},
        {"in >alert", ">disc +1", "0:DISC16", "tone4 DISC REL"},
        {"in >alert >conn", ">rel", "0:REL16", ""},
        {"out 0<alert 0<disc1", ">disc +1500", "0:REL", "REL"},
        // With more calls
        {"out 0<conn in +2", "0<disc", "0:DISC", "tone4 DISC"},
        {"out 0<conn in +2", ">rel", "0:REL16 1:REL26", ""},
        {"out 0<conn >R 1<conn", "0<disc", "0:REL", ""},
        {"out 0<conn >R 1<conn", "0<rel 1<rel +200", "", "tone4 DISC REL"},
        {"out 0<conn >R 1<conn", ">rel", "0:REL16 1:REL16", ""},
        {"out 0<conn >R 1<conn >R >3 2<conn", "2<disc >R",
         "2:REL16 0:part 0:CHANNEL_UNPAUSE_DONE 1:part 1:hold 1:CHANNEL_UNPAUSE_DONE 1:retrieve",
         "pause tonec tone3f unpause"},
        {"out 0<conn >R 1<conn >R >3 2<conn", ">rel", "1:REL16 0:REL16 2:REL16", ""},
        {"in in", ">rel", "0:REL16", "SETUP"}, // the postponed one is next
    };
    for (const call_story& row : rows)
        expect(row);
}

} // namespace tarv_os
