// A radio's list of handsets, which its masters keep up to date.
#include "test/unit/rig/dect/dect_radio_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static std::string ipei_of(int handset) {
    return lib_string("0000100000%02u", handset);
}

// A radio that has received its settings, and with them may pass handsets on to its air side.
struct handset_copy_rig : dect_radio_rig {
    handset_copy_rig() {
        master().come_up();
        master().send(users_message(users_sys_config{packet("<dect sys-id='1' ac='0815'/>")}));
        std::ignore = events_to_air();
    }
    void announce(users_handsets message, std::initializer_list<int> handsets,
                  context_t registration = 1) {
        for (const int each : handsets)
            message.handsets.push_back({.ipei = ipei_of(each)});
        users().handle(users_message(std::move(message)), registration);
        serial_queue_run();
    }
    std::string known() const { // returns the numbers of the known handsets, such as "1 2 5"
        std::string all;
        for (auto* each = users().next_handset(""); each; each = users().next_handset(each->ipei))
            all += (all.empty() ? "" : " ") + std::to_string(std::stoi(each->ipei.substr(10)));
        return all;
    }
    void confirm_deletions() {
        for (context_t ref = 1; ref < 20; ++ref)
            send_from_air(sig_event_dect_del_ack{ref});
    }
};

TEST(dect_local_handsets, a_full_list_comes_in_pieces_and_removes_other_handsets) {
    handset_copy_rig rig;
    rig.announce({.command = users_command::add}, {1, 2, 3, 4, 5, 6, 7, 8, 9});
    // A handset announced by another master.
    rig.announce({.command = users_command::add}, {15}, 2);
    rig.announce({.command = users_command::overwrite, .first = true}, {19, 8});
    rig.announce({.command = users_command::overwrite}, {5});
    rig.announce({.command = users_command::overwrite, .last = true}, {4, 2});
    rig.confirm_deletions();
    EXPECT_EQ(rig.known(), "2 4 5 8 15 19");

    // The next list starts without the flag that marks a first message.
    rig.announce({.command = users_command::overwrite, .last = true}, {8});
    rig.confirm_deletions();
    EXPECT_EQ(rig.known(), "8 15");
    rig.announce({.command = users_command::overwrite, .first = true, .last = true}, {});
    rig.confirm_deletions();
    EXPECT_EQ(rig.known(), "15");
}

TEST(dect_local_handsets, belong_to_the_master_that_sent_them) {
    handset_copy_rig rig;
    const auto announce = [&](context_t registration, bool anonymous) {
        rig.users().handle(
            users_message(users_handsets{
                .command = users_command::update,
                .handsets = {{.ipei = ipei_of(1), .pin = "1234", .anonymous = anonymous}}}),
            registration);
        const dectlocalendpoint& handset = rig.handset(ipei_of(1));
        return lib_string("%u %s", handset.get_reg_ref(), handset.authentication_code);
    };
    EXPECT_EQ(announce(1, false), "1 1234");
    EXPECT_EQ(announce(2, false), "1 1234");
    // Handset 1 now uses the authentication code of the system.
    EXPECT_EQ(announce(1, true), "1 0815");
    EXPECT_EQ(announce(2, false), "2 1234");
    rig.announce({.command = users_command::remove}, {1});
    EXPECT_EQ(rig.known(), "1");
}

TEST(dect_local_handsets, a_returning_handset_survives_the_late_answer_to_its_deletion) {
    handset_copy_rig rig;
    rig.announce({.command = users_command::add}, {1});
    EXPECT_EQ(rig.air().received().substr(0, 12), "SIG_DECT_MAS");
    rig.announce({.command = users_command::remove}, {1});
    EXPECT_EQ(rig.air().received(), "SIG_DECT_DEL");
    EXPECT_EQ(rig.known(), "1"); // the handset stays until the air side confirms its deletion
    rig.announce({.command = users_command::add}, {1});
    EXPECT_EQ(rig.air().received(), "SIG_DECT_ADD");
    rig.send_from_air(sig_event_dect_del_ack{1});
    EXPECT_EQ(rig.known(), "1");
    rig.announce({.command = users_command::remove}, {1});
    rig.send_from_air(sig_event_dect_del_ack{1});
    EXPECT_EQ(rig.known(), "");
    EXPECT_TRUE(mem_client_count_is("dectlocalendpoint", 0));
}

TEST(dect_local_handsets, notify_the_air_side_of_changes) {
    handset_copy_rig rig;
    handset_entry message{.ipei = ipei_of(1), .subscription = octets("\1", 1), .cki = "0001"};
    const auto announce = [&] {
        rig.master().send(
            users_message(users_handsets{.command = users_command::update, .handsets = {message}}));
        return rig.air().received();
    };
    announce();
    EXPECT_EQ(announce(), "");
    message.display = "Anna";
    EXPECT_EQ(announce(), "SIG_DECT_ADD");
    message.mcid = "12";
    EXPECT_EQ(announce(), "SIG_DECT_MCID_UPDATE");
    message.fc = "mwi=2:1:1";
    EXPECT_EQ(announce(), "SIG_DECT_MWI");
    message.fc = "mwi=1:1:1,cfu=12"; // the handset already shows these values
    EXPECT_EQ(announce(), "");
    message.cipher_key = octets("\1", 1);
    EXPECT_EQ(announce(), "SIG_DECT_CIPH_UPDATE");
}

// The masters need the notification if a handset subscribes, or if another registration serves it
// now.
TEST(dect_local_handsets, the_masters_are_notified_of_subscriptions) {
    handset_copy_rig rig;
    std::string subscription(25, 's');
    rig.add_handset({.ipei = ipei_of(1), .subscription = octets(byte_view(subscription))});
    std::ignore = rig.master().received();
    const auto agree = [&](context_t registration) {
        rig.users().update_subscription(
            {.ipei = ipei_of(1), .subscription = octets(byte_view(subscription))}, registration);
        serial_queue_run();
        return rig.master().received();
    };
    const context_t here = rig.handset(ipei_of(1)).get_reg_ref();
    EXPECT_EQ(agree(here), "");
    subscription[23] = 'x'; // this byte is a counter, whose changes don't matter
    EXPECT_EQ(agree(here), "");
    subscription[1] = 'x';
    EXPECT_EQ(agree(here), "<users cmd=\"subscription\" ipei=\"000010000001\" "
                           "subs=\"73787373737373737373737373737373737373737373737873\"/>\n");
    subscription[1] = 's';
    EXPECT_EQ(agree(here + 1), "<users cmd=\"subscription\" ipei=\"000010000001\"/>\n");
    EXPECT_EQ(rig.handset(ipei_of(1)).get_reg_ref(), here + 1);
}

TEST(dect_local_handsets, the_settings_come_from_the_master) {
    handset_copy_rig rig;
    const auto announce = [&](const char* dect) {
        rig.master().send(users_message(users_sys_config{packet(dect)}));
    };
    EXPECT_EQ(rig.vars.value("DECT", "SARI-PARK"), "1");
    announce(
        "<dect sys-name='Building' sys-id='31100' sys-mask='0x1f' ac-mode='USER' tones='4' "
        "oem1='a,b' oem3='5'><coder model='G722' frame='20'/><config>&lt;info/></config></dect>");
    const system_settings& settings = rig.users().settings();
    EXPECT_EQ(settings.name, "Building");
    EXPECT_EQ(settings.tones, 4);
    EXPECT_EQ(settings.coder.coder, coder::g722);
    EXPECT_EQ(rig.users().oem_list(), "a%2Cb,,5,");
    EXPECT_EQ(rig.vars.value("DECT", "SARI-PARK"), "31100");
    EXPECT_EQ(rig.vars.value("DYN-CONFIG", "RADIO"), "<info/>");
    const auto& sent = rig.air().last<sig_event_dect_config_radio>();
    EXPECT_EQ(sent.mask, 0x31f);
    EXPECT_EQ(sent.ac_mode, 0);

    modman::cmd_cmdline("DECT dectlocalusers USERS /trace");
    EXPECT_EQ(settings.name, "Building"); // a command line doesn't reset the settings
    announce("");                         // a message without settings doesn't reset them either
    EXPECT_EQ(rig.vars.value("DECT", "SARI-PARK"), "31100");
    announce("<dect/>");
    EXPECT_EQ(settings.name, "Building");
    EXPECT_EQ(rig.vars.value("DECT", "SARI-PARK"), "(none)");
    EXPECT_EQ(rig.air().last<sig_event_dect_config_radio>().mask, 0x100);
}

TEST(dect_local_handsets, answer_the_administration) {
    handset_copy_rig rig;
    rig.add_handset({.ipei = ipei_of(2),
                     .display = "Anna",
                     .subscription = octets("abcdef", 6),
                     .cipher_key = octets("key", 3),
                     .e164 = "11"});
    rig.add_handset({.ipei = ipei_of(1), .anonymous = true});
    const struct {
        const char *command, *answer;
    } rows[] = {
        {"", "Command missed. Try 'help'.\r\n"},
        {"help", "Commands:    \r\nshow-endpoints\r\nshow-sys-id  \r\ninit         \r\n"
                 "tunneltest <message>\r\n"},
        {"show-sys-id", "sys-id: 1.\r\n"},
        {"show-endpoints",
         "<endpoints number=\"2\">\r\n"
         "<ep ipei=\"000010000001\" subscription=\"010203\" pin=\"********\" anonymous=\"true\" "
         "unknown=\"true\"/>\r\n"
         "<ep ipei=\"000010000002\" subscription=\"616263\" cipher_key=\"********\" e164=\"11\" "
         "dsp=\"Anna\"/>\r\n"
         "</endpoints>"},
        {"tunneltest hello", "OK.\r\n"},
        {"init", "OK.\r\n"},
        {"other", "Command unknown. Try 'help'.\r\n"},
    };
    std::ignore = rig.master().received();
    for (const auto& row : rows)
        EXPECT_EQ(rig.command(row.command, "USERS"), row.answer);
    EXPECT_EQ(rig.master().received(), "<users cmd=\"message\" message=\"hello\"/>\n");
    EXPECT_TRUE(rig.events_to_air().ends_with("slave=0,master=0,alt-master=0,power=0)\n"));
}

} // namespace tarv_os
