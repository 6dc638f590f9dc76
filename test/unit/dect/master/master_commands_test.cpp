#include "test/unit/rig/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// What a page gets from a master that has just been started, and what it gets for less than it
// needs.
TEST(master_commands, answer_exactly) {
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

} // namespace tarv_os
