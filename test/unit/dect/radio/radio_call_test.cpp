#include "test/unit/dect/radio/radio_call_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Legs are numbered 0, 1 ... in the order of their start.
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
    rig.radio.registration.profile.conf_unit_number = "99";
    (prepare(rig), ...);
    rig.play(story.situation);
    std::ignore = rig.masters();
    std::ignore = rig.handset();
    rig.play(story.steps);
    EXPECT_EQ(rig.masters(), story.masters);
    EXPECT_EQ(rig.handset(), story.handset);
    EXPECT_TRUE(rig.wind_up());
}

TEST(dect_radio_call, the_recall_key_and_the_digit_after_it) {
    constexpr const char* dialling = "out 0<alert";
    constexpr const char* one = "out 0<conn";
    constexpr const char* second_waits = "out 0<conn in +2";
    constexpr const char* second_rings = "out 0<conn >R 1<alert";
    constexpr const char* one_held = "out 0<conn >R 1<conn";
    constexpr const char* third_has_gone = "out 0<conn >R 1<conn in +2 2<rel";
    constexpr const char* second_hung_up = "out 0<conn >R 1<conn 1<disc";
    constexpr const char* conference_begins = "out 0<conn >R 1<conn >R >3";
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

        {"in >alert", ">R >1", "0:REL16", "REL"}, // the call isn't answered yet, and can't dial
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

        // If a party leaves before the conference unit has answered, the handset continues with its
        // current party.
        {conference_begins, "0<rel", "2:REL16 1:CHANNEL_UNPAUSE", "tone4 unpause"},
        {conference_begins, ">R >1", "0:REL16 2:REL16 1:CHANNEL_UNPAUSE", "unpause"},
        {conference_begins, ">R >3", "2:REL16 0:CHANNEL_UNPAUSE_DONE 1:CHANNEL_UNPAUSE", "unpause"},
    };
    for (const call_story& row : rows)
        expect(row);
}

TEST(dect_radio_call, digits_are_dialled_or_sent_as_tones) {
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
        // The master clears the call: the handset hears a tone until it is released.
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
        // The handset clears the call.
        {"dial", ">disc +1", "0:DISC16", "tone4 DISC REL"},
        {"out 0<alert", ">rel", "0:REL16", ""},
        {"out 0<conn", ">disc +1", "0:DISC16", "tone4 DISC REL"},
        {"in", ">rel", "0:REL16", ""},
        {"in >alert", ">disc +1", "0:DISC16", "tone4 DISC REL"},
        {"in >alert >conn", ">rel", "0:REL16", ""},
        {"out 0<alert 0<disc1", ">disc", "0:REL", "REL"},
        // One of several calls is cleared.
        {"out 0<conn in +2", "0<disc", "0:DISC", "tone4 DISC"},
        {"out 0<conn in +2", ">rel", "0:REL16 1:REL26", ""},
        {"out 0<conn >R 1<conn", "0<disc", "0:REL", ""},
        {"out 0<conn >R 1<conn", "0<rel 1<rel +200", "", "tone4 DISC REL"},
        {"out 0<conn >R 1<conn", ">rel", "0:REL16 1:REL16", ""},
        {"out 0<conn >R 1<conn >R >3 2<conn", "2<disc >R",
         "2:REL16 0:part 0:CHANNEL_UNPAUSE_DONE 1:part 1:hold 1:CHANNEL_UNPAUSE_DONE 1:retrieve",
         "pause tonec tone3f unpause"},
        {"out 0<conn >R 1<conn >R >3 2<conn", ">rel", "1:REL16 0:REL16 2:REL16", ""},
        // The second call was postponed and now reaches the handset.
        {"in in", ">rel", "0:REL16", "SETUP"},
    };
    for (const call_story& row : rows)
        expect(row);
}

TEST(dect_radio_call, calls_are_joined_and_transferred) {
    constexpr const char* second_rings = "out 0<conn >R 1<alert";
    constexpr const char* one_held = "out 0<conn >R 1<conn";
    constexpr const char* being_joined = "out 0<conn >R 1<conn >R >4";
    const call_story rows[] = {
        // The handset joins or transfers calls.
        {second_rings, ">disc 0<done", "0:join1 0:REL 1:REL", "DISC REL"},
        {"out 0<conn >R >4 >0", ">disc", "0:FTY_CT_INITIATE(40) 1:DISC16", "DISC tone4"},
        {"out 0<conn >R >4 >0 1<disc17", ">disc", "0:FTY_CT_INITIATE(40)", "DISC"},
        {being_joined, "0<done", "0:REL 1:REL", "tone5 REL"},
        {being_joined, "0<refused", "0:retrieve", "unpause tonec"},
        {being_joined, "0<identified 0<rel 1<rel", "", "tone5 REL"},
        {being_joined, "0<identified 1<rel 0<disc +250", "0:REL16", "tone5 DISC16 REL"},
        {"out 0<conn in +2 >R >5 >4 >0 >#", "1<refused +100", "", "tonec tone7"},
        // A master transfers a call.
        {"out 0<conn", "0<transfer", "1:SETUP(40)+FTY_CT_SETUP", "unpause"},
        {"out 0<conn", "0<reroute", "1:SETUP(40)+FTY_DIVERTING_LEG2", "unpause"},
        {"out 0<conn 0<transfer", "1<placed 1<conn 0<rel", "", ""},
        {"out 0<conn 0<transfer", "1<rel", "", "tone4 unpause"},
        {one_held, "0<transfer 2<placed 2<conn", "2:SETUP(40)+FTY_CT_SETUP 2:hold", ""},
        {one_held, "0<transfer 2<rel", "2:SETUP(40)+FTY_CT_SETUP", ""},
        {"in >alert 0<transfer", ">conn", "", ""}, // the other party hasn't answered yet
        {"out 0<conn in", "1<transfer", "1:FTY_CT_INITIATE_RESULT1", ""},
        {"out 0<conn in", "1<reroute", "1:FTY_DIVERSION_CALLREROUTE_RESULT1", ""},
        {"out 0<conn 0<transfer", "0<transfer", "0:FTY_CT_INITIATE_RESULT1", ""},
    };
    for (const call_story& row : rows)
        expect(row);
    expect({second_rings, ">disc +1", "1:DISC16 0:REL16", "tone4 DISC REL"},
           [](radio_call_rig& rig) { rig.radio.system.disc_no_ct = true; });
}

TEST(dect_radio_call, masters_offer_replace_and_connect_calls) {
    const call_story rows[] = {
        {"in in", ">alert", "1:waits 0:ALERT", "waiting1=4"},
        {"in in 1<rel", ">alert", "0:ALERT", ""},
        {"in in", "0<rel +1 >alert >conn 1<disc", "1:ALERT 1:CONN",
         "tone4 DISC REL SETUP tone4 DISC"},
        {"in >alert in in", ">conn +2", "0:CONN", "tone7"},
        {"out 0<conn", "0=", "1:CONN 0:REL", "unpause"},
        {"in >alert", "0=", "1:ALERT 0:REL", ""},
        {"out 0<conn in +2", "1=", "2:waits 1:REL", ""},
        {"out 0<conn >R 1<conn", "0=", "2:CONN 2:hold 0:REL", ""},
        {"in in", "1= >alert", "1:REL 2:waits 0:ALERT", "waiting2=4"},
        // Only the handset itself can answer.
        {"in", "0<connect >alert >conn", "0:ALERT 0:CONN", "unpause"},
        {"in >alert", "0<connect", "", "unpause FTY_TARVELONICS_REMOTE_CONTROL"},
        {"in >alert in", "1<connect", "0:waits 1:CONN",
         "waiting0=4 waiting1=5 unpause FTY_TARVELONICS_REMOTE_CONTROL"},
        {"out 0<conn", "0<hold 0<retrieve", "", "tone9 tone3f"},
    };
    for (const call_story& row : rows)
        expect(row);
}

TEST(dect_radio_call, a_handset_without_a_user_dials_the_master_first) {
    using outcome = radio_masters::choice::outcome;
    const struct {
        const char* keys;
        outcome master;
        const char* asked_for;
        const char* masters;
        const char* handset;
        context_t registration = 1;
    } rows[] = {
        {">23", outcome::use, "", "0:SETUP(23)", "tone3f"},
        {">* >12 >*345", outcome::use, "12", "0:SETUP(*345)", "tone3f", 2},
        {">*12*", outcome::use, "12", "0:SETUP(*)", "tone3f toned", 2},
        {">*3852*7", outcome::use, "", "0:SETUP(*3852*7)", "tone3f"},
        {">**", outcome::use, "", "", "tone3f tonec DISC28"},
        {">*12345678901234567890 >12345678901", outcome::use, "", "", "tone3f tonec DISC28"},
        {">*12*3 +60", outcome::ask_again, "12 12 12 12", "", "tone3f tonec DISC27"},
        {">*12*3", outcome::unknown, "12", "", "tone3f tonec DISC27"},
        {">*12*3", outcome::unusable, "12", "", "tone3f tonec DISC41"},
        {">disc", outcome::use, "", "", "REL"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.keys);
        radio_call_rig rig(radio_call_rig::option::anonymous);
        rig.next_master = {row.master, &rig.other_master};
        rig.play("dial");
        EXPECT_EQ(rig.handset(), "toned SETUP_ACK");
        rig.play(row.keys);
        EXPECT_EQ(rig.asked_for, row.asked_for);
        EXPECT_EQ(rig.masters(), row.masters);
        EXPECT_EQ(rig.handset(), row.handset);
        EXPECT_TRUE(rig.legs.empty() || rig.legs[0]->registration == row.registration);
        EXPECT_TRUE(rig.wind_up());
    }
    radio_call_rig rig(radio_call_rig::option::anonymous);
    rig.play("out");
    EXPECT_EQ(rig.masters(), "0:SETUP(23)");
    EXPECT_TRUE(rig.wind_up());
}

TEST(dect_radio_call, the_handset_shows_the_progress_of_its_calls) {
    const struct {
        const char* steps;
        const char* handset;
    } story[] = {
        {"out 0<conn", "'0 begins' '0' CONN"},      {"in +2", "waiting1=4 '1 waits' tone7"},
        {">R >2", "waiting1=5 '1' tone3f unpause"}, {">R >R", "pause toned '1' '1 goes to'"},
        {">4 >#", "tone3f '1 dials 4' tone5"},
    };
    radio_call_rig rig(radio_call_rig::option::with_texts);
    rig.radio.system.kp = true;
    for (const auto& [steps, handset] : story) {
        SCOPED_TRACE(steps);
        rig.play(steps);
        EXPECT_EQ(rig.handset(), handset);
    }
    EXPECT_TRUE(rig.wind_up());
}

// If they were accepted, the channel that has offered the media would stay forever.
TEST(dect_radio_call, media_of_the_handset_without_a_call_are_refused) {
    radio_call_rig rig;
    rig.play("out 0<rel17");
    std::ignore = rig.handset();
    rig.air->call.media_from_air(channel_event_media_initialized{});
    EXPECT_EQ(rig.handset(), "CHANNEL_MEDIA_REJECT");
    EXPECT_TRUE(rig.wind_up());
}

TEST(dect_radio_call, status_and_faults_name_the_handset) {
    radio_call_rig rig;
    rig.play("in >alert >conn in in");
    xml_body_writer status(xml_declaration::none, "calls");
    rig.call->write_xml(status.root());
    EXPECT_EQ(status.str(), "<calls><call ipei=\"000010000011\" dir=\"&lt;\" radio=\"true\">\r\n"
                            "      <dect/>\r\n"
                            "      <master-call n=\"1\"/>\r\n"
                            "      <master-call n=\"2\"/>\r\n"
                            "      <master-call n=\"0\"/>\r\n"
                            "    </call></calls>");
    rig.air->call.fault({.code = 7, .details = packet("<x/>", 4)});
    serial_queue_run();
    EXPECT_EQ(rig.faults.last<log_event_error>().details.str(),
              "<dect><radio ipei=\"000010000011\"><x/></radio></dect>");
    EXPECT_TRUE(rig.wind_up());
}

} // namespace tarv_os
