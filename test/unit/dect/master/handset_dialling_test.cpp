#include "test/unit/dect/master/dect_call_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Returns what the PBX receives while a handset dials: "number", or "number+" for a complete setup,
// then the digits and keys that follow.
static std::string dialled_at(const dect_call_rig& rig, fake_call_ptr& pbx) {
    std::string all;
    if (!pbx && (pbx = rig.pbx_side().take_call()))
        all = lib_string("%n%s", pbx->setup().cdpn, pbx->setup().sending_complete ? "+" : "");
    if (!pbx)
        return "-";
    for (event& e : pbx->events)
        if (const auto* info = e.as<sig_event_info>())
            all += lib_string(" %n%s", info->cdpn,
                              std::string(info->keypad.begin(), info->keypad.end()));
    pbx->forget();
    return all + pbx->digits();
}

TEST(handset_dialling, reaches_the_pbx_digit_by_digit_or_at_once) {
    struct step {
        const char* dialled; // digits; "k" precedes keypad characters
        uint32_t ticks;      // time that passes after this step
        const char* at_pbx;
    };
    static const struct {
        const char* options;
        const char* first;
        bool complete;
        std::vector<step> steps;
    } rows[] = {
        {"", "1", false, {{"", 0, "1"}, {"23", 0, " 23"}, {"k^5", 0, "5"}, {"k7", 0, "5"}}},
        {"/dtmf-as-keypad", "1", false, {{"", 0, "1"}, {"k^56", 0, " 56"}}},
        {"/enbloc", "12", true, {{"", 0, "12+"}}},
        {"/enbloc", "12", false, {{"", 199, "-"}, {"3", 199, "-"}, {"4", 200, "1234+"}}},
        {"/enbloc", "", false, {{"", 5999, "-"}, {"", 1, "+"}}},
        {"/enbloc", "", false, {{"123", 1, "123+"}}}, // a number from the phone book
        {"/enbloc", "12", false, {{"#", 199, "-"}, {"", 1, "12#+"}}},
        {"/enbloc /enbloc-send-key", "12", false, {{"#", 1, "12+"}}},
    };
    for (const auto& [options, first, complete, steps] : rows) {
        SCOPED_TRACE(lib_string("%s %s", options, first));
        dect_call_rig rig(options);
        rig.locate(rig.kitchen);
        const fake_call_ptr handset = rig.call_pbx(rig.kitchen, first, complete);
        fake_call_ptr pbx;
        for (const auto& [dialled, ticks, at_pbx] : steps) {
            if (*dialled == 'k')
                handset->send(sig_event_info{.keypad = octets(dialled + 1, strlen(dialled + 1))});
            else if (*dialled)
                handset->send(sig_event_info{.cdpn = party_number(party_number::unknown, dialled)});
            rig.time.pass(ticks);
            EXPECT_EQ(dialled_at(rig, pbx), at_pbx) << dialled;
        }
        handset->hang_up();
    }
}

} // namespace tarv_os
