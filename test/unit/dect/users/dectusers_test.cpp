#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_users_rig.h"

#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/pbx_secrets.h"

#include <gtest/gtest.h>

namespace tarv_os {

constexpr char ipei[] = "000010000001";

TEST(dectusers, follows_the_directory) {
    dect_users_rig rig("0", false);
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"0102\" ac=\"1234\"");
    rig.put_user("Ben", "20"); // has no handset
    rig.put_user("Carl", "30", {"<gw name=\"OTHER\" ipei=\"000010000002\"/>"});
    rig.start_master();
    EXPECT_EQ(rig.master.news(), "add(000010000001) loaded settings");
    EXPECT_EQ(rig.user("10").address.cn, "Anna");
    for (const char* other : {"20", "30"})
        EXPECT_FALSE(rig.find_user(other)) << other;

    // The handset moves to another user. The directory first reports that the old user has lost it.
    rig.put_dect_user("Anna", "11", "ac=\"1234\"");
    EXPECT_EQ(rig.master.news(), "");
    EXPECT_TRUE(rig.users().handsets().find(ipei)->is_anonymous());
    rig.put_dect_user("Dora", "40", "ipei=\"000010000001\" subs=\"0102\"");
    EXPECT_EQ(rig.master.news(), "change(000010000001,0x790)");
    EXPECT_EQ(rig.user("40").handset->ipei, ipei);
    EXPECT_EQ(rig.user("11").handset->ipei, "");

    rig.delete_entry("Dora");
    EXPECT_EQ(rig.master.news(), "remove(000010000001)");
    EXPECT_FALSE(rig.users().handsets().find(ipei));

    // A handset without a new user is forgotten.
    rig.put_dect_user("Anna", "11", "ipei=\"000010000001\"");
    rig.put_dect_user("Anna", "11", "");
    std::ignore = rig.master.news();
    run_for(2249);
    EXPECT_EQ(rig.master.news(), "");
    run_for(1);
    EXPECT_EQ(rig.master.news(), "remove(000010000001)");
}

TEST(dectusers, reads_a_large_directory_page_by_page) {
    dect_users_rig rig("0", false);
    rig.users().context().directory.set_page_size(2);
    for (int i = 0; i < 5; ++i)
        rig.put_dect_user(lib_string("User %u", i), lib_string("1%u", i),
                          lib_string("ipei=\"00001000000%u\"", i));
    rig.start_master();
    EXPECT_EQ(rig.master.news(), "add(000010000000) add(000010000001)");
    EXPECT_STREQ(
        rig.users().context().writer.save({.cn = "User 4"}, nullptr, user_writer::number_check::on),
        "LDAP operation pending"); // the master hasn't read this entry yet
    // The changed user moves to the last page of the directory's answer.
    rig.put_dect_user("User 0", "20", "ipei=\"000010000000\"");
    EXPECT_EQ(rig.master.news(), "change(000010000000,0x200)");
    run_for(50);
    EXPECT_EQ(rig.master.news(), "add(000010000002) add(000010000003)");
    run_for(50);
    EXPECT_EQ(rig.master.news(), "add(000010000004) loaded settings");
}

TEST(dectusers, accepts_a_password_before_all_users_are_read) {
    dect_users_rig rig("0", false);
    rig.users().context().directory.set_page_size(1);
    for (const char* number : {"10", "20"})
        rig.put_dect_user(number, number, "");
    credentials& secrets = rig.users().context().secrets;
    rig.users().set_roles({.master = true});
    rig.users().connect();
    EXPECT_FALSE(secrets.set_password("early")); // the directory may have a password
    run_for(1);
    EXPECT_FALSE(rig.users().loaded());
    EXPECT_TRUE(secrets.set_password("secret"));
    run_for(1);
    EXPECT_EQ(rig.pbx().secrets().password(), "secret");
}

// A new key would make the stored passwords of all users unreadable.
TEST(dectusers, accepts_no_password_after_the_search_for_the_key_has_failed) {
    dect_users_rig rig("0", false);
    rig.users().set_roles({.master = true});
    rig.users().connect();
    constexpr context_t search_for_the_key = 2;
    event failed =
        ldap_event_search_result{.result = ldap_result::other, .context = search_for_the_key};
    users_context& database = rig.users().context();
    EXPECT_TRUE(database.directory.on_event(nullptr, failed));
    EXPECT_FALSE(database.secrets.set_password("early"));
    run_for(1); // all entries have been read, among them the key's
    EXPECT_TRUE(database.secrets.set_password("secret"));
}

TEST(dectusers, keeps_one_handset_per_user) {
    dect_users_rig rig;
    rig.put_user(
        "Anna", "10",
        {"<gw name=\"DECT\" ipei=\"000010000002\"/>", "<gw name=\"DECT\" ipei=\"000010000001\"/>"});
    EXPECT_EQ(rig.user("10").handset->ipei, ipei);
    EXPECT_EQ(rig.entry("Anna").values("pbx"),
              std::vector<std::string>{"<gw name=\"DECT\" ipei=\"000010000001\"/>"});
}

TEST(dectusers, a_released_number_goes_to_a_user_who_was_refused_it) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\"");
    rig.put_dect_user("Ben", "10", "ipei=\"000010000002\"");
    rig.put_dect_user("Carl", "10", "ipei=\"000010000003\"");
    EXPECT_EQ(rig.user("10").address.cn, "Anna");
    std::ignore = rig.master.news();
    rig.put_entry("Anna", {{"e164", "11"}});
    run_for(1);
    EXPECT_EQ(rig.user("10").address.cn, "Ben");
    EXPECT_EQ(rig.master.news(), "change(000010000001,0x200) change(000010000002,0x200)");
    rig.delete_entry("Ben");
    run_for(1);
    EXPECT_EQ(rig.user("10").address.cn, "Carl");
}

// Ben's entry is a copy of Anna's.
TEST(dectusers, a_handset_returns_when_a_copied_entry_no_longer_names_it) {
    dect_users_rig rig;
    const auto owner = [&] {
        run_for(1);
        const dectendpoint* handset = rig.users().handsets().find(ipei);
        return handset && handset->get_user() ? handset->get_user()->address.cn.view() : "nobody";
    };
    for (const bool is_deleted : {false, true}) {
        rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"01\"");
        rig.put_dect_user("Ben", "20", "ipei=\"000010000001\" subs=\"01\"");
        EXPECT_EQ(owner(), "Ben");
        if (is_deleted)
            rig.delete_entry("Ben");
        else
            rig.put_dect_user("Ben", "20", "ipei=\"000010000002\"");
        EXPECT_EQ(owner(), "Anna");
    }
}

// ---- Writing

TEST(dectusers, writes_keep_the_values_of_the_pbx) {
    dect_users_rig rig;
    const std::vector<std::string> of_pbx{
        "<user cfnr=\"20\" admin=\"full\"/>", "<grp name=\"sales\"/>",
        "<fork e164=\"0123\" mobility=\"m\"/>", "<gw name=\"OTHER\" ipei=\"000010000009\"/>"};
    std::vector<std::string> values = of_pbx;
    values.push_back("<gw name=\"DECT\" ipei=\"000010000001\" subs=\"01\"/>");
    rig.put_user("Anna", "10", values);

    rig.users().handsets().store_handset_fc(ipei, "cw");
    run_for(1);
    values.back() = "<gw name=\"DECT\" subs=\"01\" ipei=\"000010000001\" fc=\"cw\"/>";
    EXPECT_EQ(rig.entry("Anna").values("pbx"), values);

    // The release of a handset goes through the PBX, which writes the whole user again.
    EXPECT_TRUE(rig.users().handsets().unassign_handset(ipei));
    run_for(1);
    values.back() = "<gw name=\"DECT\" fc=\"cw\"/>";
    EXPECT_EQ(rig.entry("Anna").values("pbx"), values);
    EXPECT_EQ(rig.entry("Anna").value("h323"), "Anna");
}

// Like the PBX, the DECT system ignores later <user> values, which users with fewer rights can
// write.
TEST(dectusers, only_the_first_settings_of_a_user_count) {
    dect_users_rig rig;
    const std::vector<std::string> values{"<user admin=\"cf-grp\"/>", "<user admin=\"full\"/>",
                                          "<gw name=\"DECT\"/>"};
    rig.put_user("Anna", "10", values);
    EXPECT_EQ(rig.user("10").admin, dect_rights::cf_grp);
}

// Ben's entry names a handset that already belongs to Anna, so Ben has none.
TEST(dectusers, a_user_without_a_handset_stays_in_the_system) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"01\"");
    rig.put_dect_user("Ben", "20", "ipei=\"000010000001\" subs=\"01\"");
    EXPECT_FALSE(rig.user("10").handset);
    rig.users().context().writer.save({.critical = "on"}, &rig.user("10"),
                                      user_writer::number_check::on);
    run_for(1);
    EXPECT_TRUE(rig.user("10").critical);
}

TEST(dectusers, saves_submitted_users) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ac=\"1234\"");
    rig.put_dect_user("Ben", "20", "ac=\"1234\"");
    rig.put_user("Carl", "30");
    const std::string anna = lib_string("%H", rig.user("10").guid);

    const struct {
        submitted_user user;
        const char* error;
    } cases[] = {
        {{.guid = "00"}, "Invalid GUID"},
        {{.cn = "Ben", .guid = anna}, "Long Name already exists"},
        {{.cn = "Dora", .guid = "*"}, "Invalid GUID"},
        {{.dn = "Dora"}, "Long Name missing"},
        {{.cn = "ben"}, "Long Name already exists"},
        {{.cn = "Carl"}, "Long Name already exists"}, // would overwrite a user of the PBX
        {{.cn = "_ADMIN_"}, "Long Name already exists"},
        {{.cn = "DECT"}, "Long Name already exists"},
        {{.guid = anna, .e164 = "20"}, "Duplicate Number"},
        {{.cn = "Anna Smith", .dn = "A. Smith", .guid = anna, .e164 = "", .admin = "cf-grp"},
         nullptr},
        {{.cn = "Dora", .e164 = "40", .critical = "on", .handsets = {{"<gw name=\"DECT\"/>"}}},
         nullptr},
    };
    int answers = 0;
    for (const auto& [user, error] : cases)
        EXPECT_STREQ(rig.users().context().writer.save(user, nullptr, user_writer::number_check::on,
                                                       [&](bool ok) { answers += ok; }),
                     error);
    run_for(1);
    EXPECT_EQ(answers, 2);

    EXPECT_TRUE(rig.entry("Anna").attributes.empty());
    const ldap_entry renamed = rig.entry("Anna Smith");
    EXPECT_EQ(renamed.value("dn"), "A. Smith");
    EXPECT_EQ(renamed.value("e164"), "");
    EXPECT_EQ(renamed.value("h323"), "Anna");
    EXPECT_EQ(renamed.values("pbx"), (std::vector<std::string>{"<user admin=\"cf-grp\"/>",
                                                               "<gw name=\"DECT\" ac=\"1234\"/>"}));
    EXPECT_EQ(rig.entry("Dora").value("pbx"), "<user critical=\"on\"/>");
}

TEST(dectusers, reports_when_the_directory_refuses_to_delete) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ac=\"1234\"");
    const guid anna = rig.user("10").guid;
    std::vector<bool> ended;
    for (int i = 0; i < 2; ++i) // the second removal fails, because Anna is already gone
        EXPECT_FALSE(rig.users().context().writer.remove(
            anna, [&](bool deleted) { ended.push_back(deleted); }));
    run_for(1);
    EXPECT_EQ(ended, (std::vector{true, false}));
}

// A handset's own name must also survive when its user is renamed.
TEST(dectusers, a_handset_keeps_its_own_name) {
    dect_users_rig rig;
    rig.put_user("Anna", "10", {"<gw name=\"DECT\" ipei=\"000010000001\" dsp=\"Kitchen\"/>"});
    rig.put_user("Ben", "20", {"<gw name=\"DECT\" ipei=\"000010000002\"/>"});
    for (const auto& [number, shown] : {std::pair("10", "Kitchen"), {"20", "Smith"}}) {
        rig.users().context().writer.save({.dn = "Smith"}, &rig.user(number),
                                          user_writer::number_check::on);
        run_for(1);
        EXPECT_EQ(rig.user(number).handset->display_name, shown);
    }
}

TEST(dectusers, shares_the_password_with_the_pbx) {
    dect_users_rig rig;
    std::ignore = rig.master.news();
    EXPECT_EQ(set_passwords(rig.pbx(), nullptr, {.password = "secret"}), nullptr);
    run_for(1);
    EXPECT_EQ(rig.users().admin_password(), "secret");
    EXPECT_EQ(rig.master.news(), "password");

    rig.users().context().secrets.set_password("other");
    // A new password applies only after the directory has stored it.
    EXPECT_EQ(rig.users().admin_password(), "secret");
    run_for(1);
    EXPECT_EQ(rig.pbx().secrets().password(), "other");
    EXPECT_EQ(rig.users().admin_password(), "other");
    EXPECT_EQ(rig.vars.value("PBX0", "PWD").substr(0, 6), std::string("other") + '\0');

    // The entry "_ADMIN_" belongs to the PBX, and its filters and other values must be kept.
    std::vector<ldap_attribute> values;
    for (std::string& value : rig.entry("_ADMIN_").values("pbx"))
        values.push_back({"pbx", std::move(value)});
    values.insert(values.begin(), {"pbx", "<filter name=\"local\"/>"});
    rig.put_entry("_ADMIN_", values);
    rig.users().context().secrets.set_password("third");
    run_for(1);
    EXPECT_EQ(rig.pbx().secrets().password(), "third");
    const std::vector<std::string> kept = rig.entry("_ADMIN_").values("pbx");
    EXPECT_TRUE(std::ranges::count(kept, "<filter name=\"local\"/>"));
}

// A device may receive the directory of another device. It can read the users' passwords only with
// that device's administrator password.
TEST(dectusers, user_passwords_need_the_key) {
    dect_users_rig rig;
    EXPECT_EQ(set_passwords(rig.pbx(), nullptr, {.password = "secret"}), nullptr);
    run_for(1);
    const auto save = [&](submitted_user user) {
        EXPECT_STREQ(
            rig.users().context().writer.save(user, nullptr, user_writer::number_check::on),
            nullptr);
        run_for(1);
    };
    save({.cn = "Anna",
          .h323 = "anna",
          .e164 = "10",
          .admin = "full",
          .password = "1234",
          .handsets = {{"<gw name=\"DECT\" ipei=\"000010000001\"/>"}}});
    EXPECT_EQ(rig.user("10").password, "1234");
    EXPECT_EQ(rig.users().lookup("anna", false, 0).password, "1234");
    rig.put_dect_user("Ben", "20", "");
    EXPECT_EQ(rig.user("20").password, "");

    rig.vars.remove("PBX0", "KEY");
    rig.vars.remove("PBX0", "PWD");
    rig.restart();
    EXPECT_EQ(rig.user("10").password, "");
    EXPECT_FALSE(rig.users().lookup("anna", false, 0).name);
    std::ignore = rig.master.news();
    rig.users().context().secrets.set_password("wrong");
    EXPECT_EQ(rig.user("10").password, "");
    rig.users().context().secrets.set_password("secret");
    EXPECT_EQ(rig.user("10").password, "1234");
    EXPECT_EQ(rig.master.news(), "password change(000010000001,0x400) password");

    // A form without a password keeps the old one.
    save({.dn = "Anna S.", .guid = lib_string("%H", rig.user("10").guid)});
    EXPECT_EQ(rig.user("10").password, "1234");
}

// ---- The system

TEST(dectusers, keeps_its_settings_in_the_directory) {
    dect_users_rig rig("0", false);
    rig.users().set_protocol("H323");
    const std::string settings = " ac=\"1234\" ac-mode=\"NO\" tones=\"10\"";
    const std::string coders =
        " oem3=\"2\"><coder model=\"G711A\" frame=\"20\" exclusive=\"true\" "
        "srtp=\"34\" keying=\"3\"/><lcoder model=\"G722\" frame=\"30\"/></dect>";
    rig.put_entry("DECT", {{"e164", "99"},
                           {"pbx", "<user cfnr=\"1\"/>"},
                           {"pbx", "<gw name=\"DECT\" ipei=\"000010000001\"/>"},
                           {"pbx", "<dect sys-id=\"77\"" + settings + coders},
                           {"pbx", "<grp name=\"all\"/>"}});
    rig.start_master();
    EXPECT_EQ(rig.users().settings().default_language(), 2);
    EXPECT_EQ(rig.users().settings().coder.srtp, srtp_suite::aes128_80);
    EXPECT_EQ(rig.vars.value("DECT", "SARI-PARK"), "77");
    const ldap_entry entry = rig.entry("DECT");
    EXPECT_EQ(entry.values("pbx"),
              (std::vector<std::string>{"<dect sys-id=\"77\"" + settings + " kp=\"true\"" + coders,
                                        "<pseudo type=\"dect\"/>", "<user cfnr=\"1\"/>",
                                        "<grp name=\"all\"/>"}));
    EXPECT_EQ(entry.value("e164"), "99");

    std::ignore = rig.master.news();
    rig.users().context().system.set_sys_id("78");
    run_for(1);
    EXPECT_EQ(rig.master.news(), "settings settings");
    EXPECT_EQ(rig.vars.value("DECT", "SARI-PARK"), "78");
    rig.restart();
    EXPECT_EQ(rig.users().settings().sys_id, "78");
}

TEST(dectusers, reports_when_the_directory_is_disconnected) {
    dect_users_rig rig;
    const auto hear = [&](const char* status) {
        rig.log().forget();
        rig.vars.create_text("LDAPREP0", "STATUS", -1, status);
        run_for(1);
        return rig.log().received() +
               (rig.users().context().replication.allows_subscribing() ? " yes" : " no");
    };
    EXPECT_EQ(hear("Completed"), " yes");
    EXPECT_EQ(hear("Up"), "LOG_ALARM no");
    EXPECT_EQ(hear("Down"), " no");
    EXPECT_EQ(hear("Completed"), "LOG_ALARM_CLEAR yes");
}

// ---- Handsets without a user

// Anna has a place for a handset with a code, Ben a place without a code, Carl a handset, and Fred
// a handset without a code. Dora's number is the beginning of Emil's.
TEST(dectusers, logs_handsets_in_by_keypad) {
    using result = dectusers_if::login_result;
    const struct {
        const char* dialled;
        result expected;
        const char* user; // the user who has the handset afterwards
    } cases[] = {
        {"", result::wait, nullptr},
        {"10", result::not_a_login, nullptr},
        {"*", result::wait, nullptr},
        {"**", result::not_a_login, nullptr},
        {"*1", result::wait, nullptr},
        {"*9", result::not_a_login, nullptr},
        {"*10", result::wait, nullptr},
        {"*10*123", result::wait, nullptr},
        {"*10*1234", result::wait, nullptr},
        {"*10*123456", result::not_a_login, nullptr},
        {"*10*4321#", result::not_a_login, nullptr},
        {"*10#1234#", result::wait, nullptr},
        {"*10*1234#", result::logged_in, "10"},
        {"*20", result::logged_in, "20"},
        {"*30*1234#", result::logged_in, "30"},
        {"*40", result::wait, nullptr},
        {"*40*1234#", result::logged_in, "40"},
        {"*60", result::not_a_login, nullptr},
        {"\x15", result::wait, nullptr},
        {"\x15*50", result::wait, nullptr},
        {"\x15*50*12", result::wait, nullptr},
        {"\x15*50*12*", result::not_a_login, nullptr},
        {"\x15*50*12#", result::logged_in, "50"},
        {"\x15*50#", result::logged_in, "50"},
    };
    const party_number identity(party_number::unknown, lib_string("%s9", ipei));
    for (const auto& [dialled, expected, user] : cases) {
        SCOPED_TRACE(dialled);
        dect_users_rig rig;
        rig.put_dect_user("Anna", "10", "ac=\"1234\"");
        rig.put_dect_user("Ben", "20", "");
        rig.put_dect_user("Carl", "30", "ipei=\"000010000007\" subs=\"07\" dsp=\"C\" ac=\"1234\"");
        rig.put_dect_user("Dora", "40", "ac=\"1234\"");
        rig.put_dect_user("Emil", "401", "ac=\"1234\"");
        rig.put_dect_user("Fred", "60", "ipei=\"000010000008\" subs=\"08\"");
        rig.subscribe(ipei);
        const dectendpoint& handset = *rig.users().handsets().find(ipei);
        const octets subscription = handset.subscription;

        EXPECT_EQ(rig.users().keypad_login(identity, party_number(0x80, dialled)), expected);
        run_for(1);
        EXPECT_EQ(handset.is_anonymous(), !user);
        EXPECT_EQ(rig.vars.value("GW-DECT/PP", ipei) == "(none)", !!user);
        if (!user)
            continue;
        const auto user_now = [&] {
            const dectuser_if* found = rig.users().handsets().find(ipei)->get_user();
            return found ? found->address.number.digits() : "nobody";
        };
        EXPECT_EQ(user_now(), user);
        rig.restart();
        EXPECT_EQ(user_now(), user);
        EXPECT_EQ(rig.users().handsets().find(ipei)->subscription, subscription);
        if (user != std::string_view("30"))
            continue;
        EXPECT_EQ(rig.users().handsets().find(ipei)->display_name, "C");
        EXPECT_TRUE(rig.users().handsets().find("000010000007")->is_anonymous());
    }
}

// The handset's features change just before it logs out. The directory reports these two changes
// one after the other, and the first report still has the user.
TEST(dectusers, a_handset_that_logs_out_stays_logged_out) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"0102\"");
    std::ignore = rig.master.news();
    rig.users().handsets().store_handset_fc(ipei, "cw");
    EXPECT_TRUE(rig.users().handsets().unassign_handset(ipei));
    run_for(5000);
    EXPECT_EQ(rig.master.news(), "change(000010000001,0x1000) change(000010000001,0x12d0)");
    EXPECT_TRUE(rig.users().handsets().find(ipei)->is_anonymous());
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"0102\"");
    EXPECT_FALSE(rig.users().handsets().find(ipei)->is_anonymous());

    rig.users().handsets().store_handset_fc(ipei, "dnd");
    rig.users().handsets().delete_handset(ipei);
    run_for(1);
    EXPECT_FALSE(rig.users().handsets().find(ipei));
}

TEST(dectusers, a_hot_desking_user_is_deleted_at_logout) {
    dect_users_rig rig;
    rig.subscribe(ipei);
    const party_number identity(0x80, ipei);
    rig.users().keypad_login(identity, party_number(0x80, "\x15*50*12#"));
    run_for(1);
    EXPECT_EQ(rig.entry("User-000010000001").value("auth"), "50");
    EXPECT_TRUE(rig.users().handsets().unassign_handset(ipei));
    EXPECT_TRUE(mem_client_count_is("dectusers_update", 1));
    run_for(5000);
    EXPECT_TRUE(rig.entry("User-000010000001").attributes.empty());
    ASSERT_TRUE(rig.users().handsets().find(ipei));
    EXPECT_TRUE(rig.users().handsets().find(ipei)->is_anonymous());
    EXPECT_NE(rig.vars.value("GW-DECT/PP", ipei), "(none)");
}

// The directory that these users come from doesn't know their handsets.
TEST(dectusers, users_of_another_directory_keep_their_handsets) {
    dect_users_rig rig;
    rig.vars.create_text("LDAPREP0", "LOCAL-ATTRS", -1, "<attrs><attr name=\"ipei\"/></attrs>");
    rig.put_entry("Anna", {{"e164", "10"},
                           {"repsrc", "ad"},
                           {"ipei", ipei},
                           {"authCode", "77"},
                           {"asab_pbx_dsp", "A."},
                           {"pbx", "<gw name=\"DECT\" ipei=\"000010000002\" subs=\"01\"/>"}});
    const dectuser& anna = rig.user("10");
    EXPECT_EQ(anna.handset->ipei, ipei);
    EXPECT_TRUE(anna.handset->subscription.empty());
    EXPECT_EQ(anna.handset->authentication_code, "77");
    EXPECT_EQ(anna.address.dn, "A.");
    EXPECT_FALSE(rig.users().handsets().unassign_handset(ipei));
}

TEST(dectusers, keeps_handsets_without_a_user_after_a_restart) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"0102\"");
    rig.subscribe("000010000002");
    EXPECT_TRUE(rig.users().handsets().unassign_handset(ipei));
    run_for(1);
    rig.restart();
    for (const char* each : {ipei, "000010000002"}) {
        const dectendpoint* handset = rig.users().handsets().find(each);
        ASSERT_TRUE(handset) << each;
        EXPECT_TRUE(handset->is_anonymous());
        EXPECT_FALSE(handset->subscription.empty());
        EXPECT_EQ(handset->display_name, "Please login.");
    }
    rig.users().subscriptions().update_subscription({.ipei = ipei}, 0);
    EXPECT_FALSE(rig.users().handsets().find(ipei));
    EXPECT_EQ(rig.vars.value("GW-DECT/PP", ipei), "(none)");
    EXPECT_EQ(rig.vars.value("GW-DECT/TS", ipei), "(none)");
}

TEST(dectusers, refuses_handsets_with_an_invalid_ipei) {
    dect_users_rig rig;
    for (const char* wrong : {"", "00001000000", "00001000000/", "00001000000100001000000"})
        for (int i = 0; i < 2; ++i)
            rig.subscribe(wrong);
    EXPECT_FALSE(rig.users().handsets().next(""));
    EXPECT_FALSE(rig.users().handsets().find(""));
    rig.vars.create_text("GW-DECT/PP", "00001000000/", -1, "01");
    rig.restart();
    EXPECT_FALSE(rig.users().handsets().next(""));
}

// ---- Radios

class dectusers_radios : public testing::Test {
protected:
    static constexpr int handsets = 25;

    static std::string number(int i) { return lib_string("0000100000%02u", i); }
    void put(int i, const std::string& shown) {
        rig.put_dect_user(lib_string("User %u", i), lib_string("1%02u", i),
                          lib_string("ipei=\"%s\" dsp=\"%s\" subs=\"%s\" ciph=\"%s\" cki=\"1%03u\"",
                                     number(i), shown, std::string(64, '5'), std::string(32, 'c'),
                                     i));
    }
    void add_radio(context_t radio) {
        rig.master.radios[radio];
        rig.users().radios().radio_registered(radio, dect_radios::kind::configured);
        rig.users().radio_message(users_request{.all = true, .sys_config = true}, radio);
    }
    void remove_radio(context_t radio) {
        rig.users().radios().radio_unregistered(radio);
        rig.master.radios.erase(radio);
    }
    dect_users_rig rig;
};

TEST_F(dectusers_radios, end_up_with_the_same_handsets) {
    for (int i = 0; i < handsets; ++i)
        put(i, "old");
    for (const context_t radio : {1, 2, 3})
        add_radio(radio);
    for (int i = 0; i < handsets; ++i) { // these changes happen while the lists are being sent
        if (i % 3 == 0)
            put(i, "new");
        if (i % 5 == 0)
            rig.delete_entry(lib_string("User %u", i));
        if (i % 7 == 0)
            rig.subscribe(lib_string("0000200000%02u", i));
        run_for(1);
        if (i == 8)
            remove_radio(2);
        if (i == 12)
            add_radio(4);
        if (i == 16)
            rig.users().radio_message(users_request{.all = true}, 1);
    }
    run_for(500);
    const handset_entries wanted = rig.known_handsets();
    EXPECT_EQ(wanted.size(), 24u);
    EXPECT_EQ(rig.master.radios.size(), 3u);
    for (const auto& [radio, copy] : rig.master.radios) {
        EXPECT_EQ(described(copy.handsets), described(wanted)) << radio;
        EXPECT_HAS(copy.sys_config, "ac-mode=\"SYSTEM\"") << radio;
    }
}

// The database sends twenty messages at a time, each to all radios before the next.
TEST_F(dectusers_radios, receive_changes_at_a_limited_rate) {
    put(0, "old");
    for (context_t radio = 1; radio <= 9; ++radio)
        add_radio(radio);
    run_for(500);
    const auto received_messages = [&] {
        std::string all;
        for (auto& [radio, copy] : rig.master.radios)
            all += std::to_string(std::exchange(copy.messages, 0));
        return all;
    };
    received_messages();
    for (int i = 1; i <= 3; ++i)
        put(i, "new");
    EXPECT_EQ(received_messages(), "000000000");
    run_for(5);
    EXPECT_EQ(received_messages(), "332222222"); // 20 of the 27 messages
    run_for(5);
    EXPECT_EQ(received_messages(), "001111111");
}

// This applies to systems whose radios ask for the handsets that they serve.
TEST(dectusers, notifies_only_the_radios_that_serve_a_handset) {
    dect_users_rig rig("1");
    for (const context_t radio : {1, 2, 3}) {
        rig.master.radios[radio];
        rig.users().radios().radio_registered(radio, dect_radios::kind::configured);
    }
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"01\"");
    const auto received_messages = [&] {
        std::string all;
        for (auto& [radio, copy] : rig.master.radios)
            all += std::to_string(std::exchange(copy.messages, 0));
        return all;
    };
    EXPECT_EQ(received_messages(), "000");
    rig.users().radios().location_update(ipei, 1);
    rig.master.located_at = {1, 2};
    rig.users().handsets().store_handset_ac(ipei, "12345678901234567890");
    EXPECT_EQ(received_messages(), "110");
    EXPECT_EQ(rig.master.radios[1].handsets.at(ipei).pin, "123456789012345");

    const auto answer = [&](radio_request request) {
        const auto message = rig.users().handset_response(request);
        return message ? write_dect_message(*message).str() : "";
    };
    EXPECT_EQ(answer({.ipei = "000010000002"}), "");
    EXPECT_HAS(answer({.ipei = ipei}), "cmd=\"response\"");
    EXPECT_HAS(answer({.ipei = ipei, .ar_request = true}), "cmd=\"response\"");
    rig.users().set_roles({});
    EXPECT_EQ(answer({.ipei = ipei, .ar_request = true}),
              "<master cmd=\"reject\"><ep ipei=\"000010000001\"/></master>");
}

// ---- Subscriptions with a handset's own code

TEST(dectusers, opens_the_system_for_a_handset) {
    dect_users_rig rig;
    rig.put_entry("DECT", {{"pbx", "<dect sys-id=\"1\" ac=\"0000\" ac-mode=\"USER\"/>"}});
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\"");
    rig.master.radios[1];
    rig.users().radios().radio_registered(1, dect_radios::kind::configured);
    const auto mode = [&] {
        run_for(5);
        const std::string_view config = rig.master.radios[1].sys_config;
        return std::string(config.substr(config.find("ac-mode")).substr(9, 4));
    };
    rig.users().context().system.report_changes();
    rig.subscribe("000010000002"); // no subscription was requested
    EXPECT_FALSE(rig.users().handsets().find("000010000002"));
    rig.subscribe(ipei);
    EXPECT_TRUE(rig.user("10").handset->subscription.empty());

    rig.users().subscriptions().subscription_request(ipei);
    rig.user("10").handset->set_subscribing(true);
    EXPECT_EQ(mode(), "USER");
    std::ignore = rig.master.news();
    rig.subscribe(ipei);
    EXPECT_EQ(rig.master.news(), "subscribe(000010000001,1) change(000010000001,0x1)");
    EXPECT_TRUE(rig.users().handsets().find(ipei)->is_subscription_confirmed());
    EXPECT_EQ(mode(), "NO\" "); // the system is closed again
    rig.users().radio_message(
        users_subscription{.ipei = ipei,
                           .subscription = rig.users().handsets().find(ipei)->subscription,
                           .cki = "0001",
                           .cipher_key = octets("0123456789abcdef", 16)},
        1);
    run_for(1);
    EXPECT_FALSE(rig.users().handsets().find(ipei)->is_subscription_confirmed());
    EXPECT_EQ(rig.users().handsets().find_cki("0001"), rig.users().handsets().find(ipei));

    rig.users().subscriptions().subscription_request(ipei);
    EXPECT_EQ(mode(), "USER");
    run_for(6000);
    EXPECT_EQ(mode(), "NO\" ");
    EXPECT_TRUE(mem_client_count_is("dectusers_subscription_request", 0));
}

TEST(dectusers, a_radio_may_report_a_handset_before_its_user_releases_it) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"01\"");
    const handset_entry copy{.ipei = ipei, .subscription = octets("\2", 1), .time_stamp = 1000};
    rig.users().radio_message(users_handsets{.handsets = {copy}}, 1);
    run_for(300);
    EXPECT_FALSE(rig.users().handsets().find(ipei)->is_anonymous());
    rig.users().handsets().delete_handset(ipei);
    run_for(199);
    EXPECT_FALSE(rig.users().handsets().find(ipei));
    run_for(1);
    ASSERT_TRUE(rig.users().handsets().find(ipei));
    EXPECT_TRUE(rig.users().handsets().find(ipei)->is_anonymous());
    EXPECT_TRUE(mem_client_count_is("dectusers_delayed_anon_creator", 0));
}

// Records the sender of the last event.
struct sender_watcher final : event_watcher {
    serial* sender = nullptr;
    void event_sent(serial& receiver, serial& from, event& e) override {
        sender = &from;
        from.post(receiver, std::move(e));
    }
    void serial_destroyed(serial&) override {}
};

// If the release of a handset doesn't reach the directory, the handset returns to its user when the
// directory is available again.
TEST(dectusers, returns_a_handset_released_while_the_directory_was_away) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"01\"");
    serial& users = rig.users().context().self;
    sender_watcher watcher;
    users.watcher = &watcher;
    rig.put_dect_user("Ben", "20", "");
    users.watcher = nullptr;
    watcher.sender->send(users, ldap_event_disconnected{});
    run_for(1);
    EXPECT_TRUE(rig.users().handsets().unassign_handset("000010000001"));
    EXPECT_FALSE(rig.user("10").handset);

    rig.users().connect();
    run_for(1);
    ASSERT_TRUE(rig.user("10").handset);
    EXPECT_EQ(rig.user("10").handset->ipei, "000010000001");
}

} // namespace tarv_os
