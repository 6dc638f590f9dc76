#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// The answers of a master that has just started. Some commands are incomplete.
TEST(master_commands, return_exact_answers) {
    static constexpr const char* rows[][2] = {
        {"", "?\r\n"},
        {"XML-RADIOS", "?\r\n"},
        {"show_add_popup", "?\r\n"},
        {"unreg", "?\r\n"},
        {"unreg nobody", "?\r\n"},
        {"endpoints", "<endpoints>\r\n</endpoints>"},
        {"xml-radios /sort1 a<b /userlevel 1 /clear-stats /del R1 /move <x>",
         "<radios sort1=\"a&lt;b\" sort-order1=\"ascending\" sort2=\"name\" "
         "sort-order2=\"ascending\" userlevel=\"1\" mode=\"1\" manufacturer_name=\"MANUFACTURER\" "
         "modes=\"\"><move>&lt;x&gt;</move></radios>"},
        {"xml-radios /add nobody /save OK",
         "<radio_add state=\"ok\" manufacturer_name=\"MANUFACTURER\"/>"},
        {"submit-call /cancel /id 7", "<show state=\"ok\"/>"},
        {"xml-calls /clr",
         "<info><master-stats time=\"0\" bhca-time=\"0\">"
         "<count text=\"Calls In\" name=\"calls-in\" value=\"0\"/>"
         "<count text=\"Calls In Delivered\" name=\"calls-in-response\" value=\"0\"/>"
         "<count text=\"Calls Out\" name=\"calls-out\" value=\"0\"/>"
         "<count text=\"Handover\" name=\"handovers\" value=\"0\"/>"
         "<count text=\"Handover Canceled\" name=\"handovers-cancel\" value=\"0\"/>"
         "<count text=\"Abnormal Call Release\" name=\"abnormal-disc\" value=\"0\"/>"
         "<count text=\"Busy Hour Call Attempts\" name=\"bhca-attempts\" value=\"0\"/>"
         "</master-stats></info>"},
    };
    dect_master_rig rig;
    for (const auto& [command, answer] : rows)
        EXPECT_EQ(rig.command(command), answer) << command;
}

static dect_test_radio add_radio_with_id(dect_master_rig& rig, const char* name, const char* id) {
    packet aliases;
    alias_list_put_h323(aliases, std::string("RADIO:") + name);
    alias_list_put_e164(aliases, id);
    return rig.register_at(
        "DECT", "",
        {.addr = ip_addr::v4(192, 0, 2, 20), .port = 1718, .alias = aliases, .authenticated = 1});
}

TEST(master_commands, propose_the_id_of_a_new_radio) {
    dect_master_rig rig;
    const auto proposed = [&](const char* radio) {
        const std::string page = rig.command(std::string("show_add_popup /radio_add ") + radio);
        const size_t at = page.find(" radio-id=\"");
        return at == page.npos ? "none" : page.substr(at + 11, page.find('"', at + 11) - at - 11);
    };
    for (const auto& [name, id] : {std::pair{"a-1", "1"}, std::pair{"b-2", "0x2"},
                                   std::pair{"c-3", "4"}, std::pair{"d-4", "0"}})
        add_radio_with_id(rig, name, id);
    EXPECT_EQ(proposed("nobody"), "none");
    EXPECT_EQ(proposed("c-3"), "4");
    EXPECT_EQ(proposed("d-4"), "3");
}

// The new radio takes over the id of the broken one.
TEST(master_commands, replace_a_broken_radio_by_a_new_one) {
    dect_master_rig rig("/mode ACTIVE /pari-active");
    add_radio_with_id(rig, "broken-1", "7").leave();
    add_radio_with_id(rig, "new-2", "9");
    rig.airsync().forget();
    rig.command("xml-radios /del broken-1 /new new-2 /userlevel 1");
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "new-2"), "9,");
    EXPECT_EQ(rig.airsync().received(), "");

    rig.command("xml-radios /del broken-1 /new new-2");
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "new-2"), "7,");
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "broken-1"), "(none)");
    std::string moved;
    for (const event& e : rig.airsync().events)
        if (const auto* report = e.as<sig_event_airsync_data>())
            moved += lib_string("%s %s %s\n", report->name, report->parameters, report->data.str());
    EXPECT_EQ(moved, "broken-1 9 <airsync><move/></airsync>\n"
                     "new-2 7 <airsync><move/></airsync>\n");
    EXPECT_TRUE(
        rig.radios().gatekeeper_of("DECT").last<ras_event_registration_verify>().unregister);
    add_radio_with_id(rig, "new-2", "9"); // the new radio hasn't received its new id yet
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "new-2"), "7,");
}

} // namespace tarv_os
