#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_users_rig.h"
#include "test/unit/rig/dect/users_admin_client.h"

#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/voip/media/coder_setting.h"

#include <gtest/gtest.h>

namespace tarv_os {

constexpr char annas_handset[] = "000010000001";

// Returns the error shown on the page that answers a form.
static std::string error_in(const std::string& page) {
    const xml_body_reader document(page);
    const xml_body_element show = document.root("show");
    const xml_body_element user = show.child("user");
    return std::string(user ? user.text_attribute("error") : show.text_attribute("error"));
}

static std::string guid_of(const dect_users_rig& rig, const char* number) {
    return lib_string("%H", rig.user(number).guid);
}

// ---- One user

TEST(dect_pages, refuses_a_wrong_user_form) {
    dect_users_rig rig("1"); // handsets need a code
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"01\" cki=\"0001\"");
    rig.put_dect_user("Ben", "20", "ipei=\"000010000002\" subs=\"01\" cki=\"0002\"");
    rig.users().subscriptions().update_subscription(
        {.ipei = "000010000003", .subscription = {"x", 1}}, 0);
    users_admin_client client(rig.users());
    const std::string anna = "/save OK /guid " + guid_of(rig, "10") + " /cn Anna ";
    const std::string before = rig.entry("Anna").values("pbx")[1], long_password(24, 'x');
    const struct {
        std::string fields;
        const char* error;
    } cases[] = {
        {"/cn Anna", "Wrong operation"},
        {"/save Delete /cn Anna", "GUID missing"},
        {"/save Delete /guid 00", "User does not exist"},
        {"/save OK /guid 00", "Invalid GUID"},
        {"/save OK /dn Carl", "Long Name missing"},
        {"/save OK /cn Ben", "Long Name already exists"},
        {anna + "/e164 20", "Duplicate Number"},
        {anna + "/pwd a /pwd1 b", "Password mismatch"},
        {anna + "/pwd a", "Password mismatch"},
        {anna + "/pwd " + long_password + " /pwd1 " + long_password, "Password is too long."},
        {anna + "/gw.ipei 0000100000", "IPEI is too short."},
        {anna + "/gw.ipei 00001000000x", "IPEI includes a wrong character."},
        {anna + "/gw.ipei 0000100000010", "IPEI checksum error"},
        {anna + "/gw.ipei 00001000000161", "IPEI is too long."},
        {anna + "/gw.ipei 000010000002", "Duplicate IPEI"},
        {anna + "/gw.ipei 000010000001 /gw.ipei 000010000002", "Duplicate IPEI"},
        {anna + "/gw.ipei 000010000003", "IPEI exists in anonymous list."},
        {anna + "/gw.ac 12x", "Invalid character in AC"},
        {anna + "/gw.ac 123456789", "AC too long"},
        {anna + "/gw.cki 01", "CKI is too short."},
        {anna + "/gw.cki 000A", "Invalid character in CKI"},
        {anna + "/gw.cki 00011", "CKI too long"},
        {anna + "/gw.cki 0002", "Duplicate CKI"},
        {anna + "/gw.ipei 000010000001 /gw.end", "AC missing"},
        {anna + "/gw.ac x /gw.ipei 1", "Invalid character in AC"}, // the first error is reported
    };
    for (const auto& [fields, error] : cases)
        EXPECT_EQ(error_in(client.command("submit-user " + fields)), error) << fields;
    EXPECT_EQ(rig.entry("Anna").values("pbx")[1], before);
    EXPECT_EQ(client.command("submit-user /save Cancel /gw.ac x"), "<show state=\"ok\"/>");
}

TEST(dect_pages, saves_and_deletes_a_user) {
    dect_users_rig rig;
    set_passwords(rig.pbx(), nullptr, {.password = "master"});
    run_for(1);
    users_admin_client client(rig.users());
    EXPECT_EQ(
        client.command("submit-user /cmd submit-user /save OK /cn Anna+M%FCller /dn Anna /e164 "
                       "10 /pwd secret /pwd1 secret /gw.dsp Anna /gw.ac 1234 /gw.ipei "
                       "/gw.end"),
        "<show state=\"ok\"/>");
    EXPECT_EQ(rig.user("10").password, "secret");
    EXPECT_EQ(rig.entry("Anna M\u00fcller").values("pbx").back(),
              "<gw name=\"DECT\" ac=\"1234\"/>");
    EXPECT_HAS(client.command("show /user-cn Anna+M%FCller"), "e164=\"10\"");

    // The form stays open. Its echoed values can't become markup, and the password is unchanged.
    const std::string anna = "/guid " + guid_of(rig, "10");
    const std::string page = client.command("submit-user /cmd submit-user /save Apply " + anna +
                                            " /dn %3Cb%3E%22 /pwd ******** /critical on /e164");
    const xml_body_reader document(page);
    EXPECT_EQ(document.root("show").child("user").attribute("dn"), "<b>\"");
    EXPECT_EQ(document.root("show").child("user").attribute("e164"), text());
    const dectuser* saved = rig.users().context().users.find_cn("Anna M\u00fcller");
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->password, "secret");
    EXPECT_TRUE(saved->critical);

    // The second command is refused while the change by the first one is pending.
    const std::string both =
        client.commands("submit-user /save OK /dn A " + anna, "submit-user /save Delete " + anna);
    EXPECT_HAS(both, "error=\"LDAP operation pending\"");
    EXPECT_TRUE(both.ends_with("<show state=\"ok\"/>")) << both;
    EXPECT_EQ(client.command("submit-user /save Delete " + anna), "<show state=\"ok\"/>");
    EXPECT_TRUE(rig.entry("Anna M\u00fcller").attributes.empty());
}

// ---- Rights

TEST(dect_pages, limit_administrators_to_their_rights) {
    dect_users_rig rig;
    set_passwords(rig.pbx(), nullptr, {.password = "master"});
    run_for(1);
    rig.put_dect_user("Anna", "10", "ac=\"1234\"");
    rig.put_user("Chief", "20", {"<user critical=\"true\"/>", "<gw name=\"DECT\" ac=\"1\"/>"});
    const std::string anna = "submit-user /save OK /guid " + guid_of(rig, "10");
    const std::string chief = "submit-user /save OK /guid " + guid_of(rig, "20");
    rig.put_user("Boss", "30", {"<user admin=\"cf-grp\"/>", "<gw name=\"DECT\"/>"});
    const std::string boss = "submit-user /save OK /guid " + guid_of(rig, "30");
    const struct {
        std::string command;
        dect_rights lowest; // the lowest sufficient rights
    } cases[] = {
        {anna + " /dn A", dect_rights::non_critical},
        {chief + " /dn B", dect_rights::all_objects},
        {anna + " /critical on", dect_rights::all_objects},
        {anna + " /critical", dect_rights::non_critical},
        {anna + " /admin none", dect_rights::full},
        {anna + " /pwd x /pwd1 x", dect_rights::non_critical},
        {boss + " /dn C", dect_rights::non_critical},
        {boss + " /pwd x /pwd1 x", dect_rights::full}, // it would give Boss's rights
        {"form /pwd master /pwd2 master", dect_rights::full},
        {"submit-unknown /save OK /ipei 000010000009", dect_rights::full},
        {"do-import", dect_rights::non_critical},
        {"do-import-unknown", dect_rights::full},
        {"clear-import", dect_rights::non_critical},
        {"clear-import-unknown", dect_rights::non_critical},
    };
    for (const dect_rights rights : {dect_rights::full, dect_rights::all_objects,
                                     dect_rights::non_critical, dect_rights::cf_grp}) {
        const char* const name = dect_rights_name(rights);
        rig.put_user(name, "9" + std::to_string(static_cast<int>(rights)),
                     {lib_string("<user admin=\"%s\" pwd=\"%s\"/>", name,
                                 rig.users().context().secrets.encipher("own")),
                      "<gw name=\"DECT\"/>"});
        users_admin_client client(rig.users(), name, "own");
        ASSERT_TRUE(client.logged_in()) << name;
        for (const auto& [command, lowest] : cases) {
            const std::string answer = client.command(command);
            if (rights == dect_rights::cf_grp && command.starts_with("form"))
                continue; // administrators with these rights only see the settings
            EXPECT_EQ(str::contains(answer, "\"Insufficient rights\""), rights > lowest)
                << name << ": " << command << answer;
        }
        EXPECT_EQ(rig.users().admin_password(), "master");
        EXPECT_EQ(client.command(lib_string("submit-user /save OK /pwd y /pwd1 y /cn %s /guid *",
                                            name)) == "<show state=\"ok\"/>",
                  rights != dect_rights::cf_grp);
    }
    EXPECT_FALSE(users_admin_client(rig.users(), "Anna", "").logged_in());
}

TEST(dect_pages, end_with_the_rights_of_their_user) {
    dect_users_rig rig;
    set_passwords(rig.pbx(), nullptr, {.password = "master"});
    run_for(1);
    const auto put_boss = [&](const char* rights) {
        rig.put_user("Boss", "10",
                     {lib_string("<user admin=\"%s\" pwd=\"%s\"/>", rights,
                                 rig.users().context().secrets.encipher("own")),
                      "<gw name=\"DECT\"/>"});
    };
    put_boss("full");
    users_admin_client boss(rig.users(), "Boss", "own");
    const std::string form = "submit-user /save OK /guid " + guid_of(rig, "10") + " /admin full";
    EXPECT_EQ(boss.command(form), "<show state=\"ok\"/>");
    put_boss("non-critical");
    EXPECT_EQ(error_in(boss.command(form)), "Insufficient rights");
    put_boss("none");
    EXPECT_EQ(boss.command(form), "?\r\n");
}

// ---- The password

TEST(dect_pages, share_their_password_with_the_pbx) {
    dect_users_rig rig;
    rig.put_user("Anna", "10", {"<user admin=\"full\"/>", "<gw name=\"DECT\"/>"});
    EXPECT_EQ(set_passwords(rig.pbx(), nullptr, {.password = "of the pbx"}), nullptr);
    run_for(1);
    std::vector<ldap_attribute> values{{"pbx", "<filter name=\"local\"/>"}};
    for (std::string& value : rig.entry("_ADMIN_").values("pbx"))
        values.push_back({"pbx", std::move(value)});
    rig.put_entry("_ADMIN_", values);

    // The directory entry also contains the key for the users' passwords, so Anna can log in.
    users_admin_client device(rig.users());
    EXPECT_HAS(device.command("xml-info"), "pwd=\"********\"");
    device.command("submit-user /save OK /pwd hers /pwd1 hers /guid " + guid_of(rig, "10"));
    users_admin_client anna(rig.users(), "Anna", "hers");
    ASSERT_TRUE(anna.logged_in());

    const std::string wrong = anna.command("form /ac 4711 /pwd new /pwd2 other");
    EXPECT_HAS(wrong, "error=\"Password mismatch\"");
    run_for(1);
    EXPECT_EQ(rig.pbx().secrets().password(), "of the pbx");
    // The other fields of the form are saved in spite of the mismatch.
    EXPECT_EQ(rig.users().settings().ac, "4711");
    EXPECT_LACKS(anna.command("form /ac 4712 /pwd new /pwd2 new"), "error=");
    run_for(1);
    EXPECT_EQ(rig.pbx().secrets().password(), "new");
    EXPECT_EQ(rig.users().settings().ac, "4712");
    EXPECT_EQ(rig.entry("_ADMIN_").value("pbx").substr(0, 6), "<user ");
    EXPECT_TRUE(std::ranges::count(rig.entry("_ADMIN_").values("pbx"), "<filter name=\"local\"/>"));
    EXPECT_TRUE(users_admin_client(rig.users(), "Anna", "hers").logged_in());
}

TEST(dect_pages, store_the_settings_of_the_system) {
    dect_users_rig rig("1");
    users_admin_client client(rig.users());
    const std::string info =
        client.command("form /sys-mask ff /ac 123 /ac-mode USER /tones 1 /kp on /oem3 2 "
                       "/coder.model G722 /coder.frame 20 /coder.exclusive on /coder.sc on "
                       "/lcoder.model G711A /lcoder.frame 30 /pwd ******** /pwd2 ********");
    run_for(1);
    const system_settings& settings = rig.users().settings();
    EXPECT_EQ(settings.sys_mask, 0xffu);
    EXPECT_EQ(settings.ac, "-");
    EXPECT_EQ(settings.ac_mode, dect_ac_mode::user);
    EXPECT_TRUE(settings.kp);
    EXPECT_EQ(settings.default_language(), 2);
    EXPECT_EQ(coder_spec_text(settings.coder), "G722,20,esk4");
    EXPECT_EQ(coder_spec_text(settings.lcoder), "G711A,30,k4");
    EXPECT_HAS(rig.entry("DECT").value("pbx"), "<coder model=\"G722\"") << info;
    EXPECT_HAS(info, "text=\"With User AC\" selected=\"true\"");
    EXPECT_EQ(client.lines,
              (std::vector<std::string>{"rem DECT", "add DECT", "write", "activate"}));
}

// ---- Lists

TEST(dect_pages, list_users_and_handsets) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\"");
    rig.put_dect_user("Ben", "20", "");
    users_admin_client client(rig.users());
    const auto begins = [&](const char* command, std::string_view start) {
        const std::string page = client.command(command);
        EXPECT_EQ(page.substr(0, start.size()), start) << command;
        return page;
    };
    begins("show /search A%22 /sort cn /sort-last cn /sort-order up /user",
           "<show master=\"true\" search=\"A&quot;\" sort=\"cn\" sort-order=\"down\">\r\n</show>");
    begins("show /search A /sort cn /sort-last e164 /sort-order down",
           "<show master=\"true\" search=\"A\" sort=\"cn\" sort-order=\"down\">");
    const std::string all = begins("show /search /sort e164 /user", "<show master=\"true\"");
    EXPECT_TRUE(str::contains(all, "sort=\"10\"") && str::contains(all, "sort=\"20\"")) << all;
    const std::string one = client.command("show /user-cn Ben /user-new");
    EXPECT_TRUE(str::contains(one, "cn=\"Ben\"") && !str::contains(one, "Anna")) << one;
    EXPECT_TRUE(one.ends_with("<user/></show>")) << one;

    begins("submit-unknown /save OK /ipei 000010000009", "<show state=\"ok\"/>");
    begins("submit-unknown /save OK /ipei 000010000009",
           "<show error=\"Duplicate IPEI\" ipei=\"000010000009\"/>");
    EXPECT_HAS(client.command("unknown"),
               "<ep ipei=\"000010000009\""); // Anna's handset isn't listed
    client.command("unknown /del 000010000001");
    EXPECT_TRUE(rig.users().handsets().find(annas_handset));
    EXPECT_LACKS(client.command("unknown /del 000010000009"), "<ep");

    EXPECT_EQ(client.command("nothing"), "?\r\n");
    EXPECT_EQ(client.command("submit-fty /guid " + guid_of(rig, "10")), "?");
    EXPECT_EQ(client.command("show /user-cn " + std::string(2040, 'x')),
              "<error text='too many arguments'/>");
}

TEST(dect_pages, let_a_handset_subscribe) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\"");
    users_admin_client client(rig.users());
    client.command("form /ac-mode USER");
    run_for(1);
    std::ignore = rig.master.news();
    // A second click starts the subscription again.
    for (int i = 0; i < 2; ++i) {
        EXPECT_HAS(client.command("show /subscribe 000010000001"), "subscribe-link=\"true\"");
        EXPECT_EQ(rig.master.news(), "subscribe(000010000001,0)");
        EXPECT_TRUE(rig.users().handsets().find(annas_handset)->entry().subscribing);
    }
}

TEST(dect_pages, show_data_of_the_master) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\"");
    users_admin_client client(rig.users());
    rig.master.feature_form = "<features/>";
    EXPECT_EQ(client.command("submit-fty /guid " + guid_of(rig, "10")), "<features/>");

    const auto modes = [&] {
        const std::string page = client.command("xml-modes /m1 a%26b /m2 /sel");
        const xml_body_reader document(page);
        const xml_body_element info = document.root("info");
        EXPECT_EQ(info.attribute("m1"), "a&b");
        EXPECT_FALSE(info.attribute("m2"));
        EXPECT_EQ(info.attribute("login-ref"), "login.xml");
        return info.child("modes").text_attribute("modes");
    };
    rig.users().set_protocol("H323");
    EXPECT_EQ(modes(), "!primaster!master!fc!suppl!prot!admin!no-user-management");
    rig.users().set_protocol("PLENVAR");
    rig.users().set_roles({.standby = true, .pari_active = true});
    rig.users().radio_started();
    EXPECT_EQ(modes(), "!master!radio!pari!sari!suppl!plenvar!admin!rfpscan!no-user-management");
    EXPECT_HAS(client.command("show /user-new"), "<user/><prot pr=\"PLENVAR\"/>");
}

// ---- Files

TEST(dect_pages, import_their_own_exports) {
    dect_users_rig rig;
    const std::string users = "Anna;anna;10;A. Smith;auth;Hall;000010000001;;\r\n"
                              "Ben;;20;;;;;;\r\n"
                              "J\xc3\xb6rg;;30;;;;;;\r\n";
    users_admin_client client(rig.users());
    constexpr char taken[] = "<info status='ok' name='Import file'/>";
    EXPECT_EQ(client.upload(2, users + "Otto;;20\r\n"), taken); // skipped: Ben has this number
    EXPECT_HAS(client.command("show-import"), "<user cn=\"Anna\"");
    EXPECT_EQ(client.command("do-import"),
              "<import status=\"ok\" counter=\"3\" error-counter=\"0\"/>");
    EXPECT_EQ(client.command("export /search 1 /user") + client.command("export /search 2 /user") +
                  client.command("export /search 3 /user"),
              users);
    EXPECT_EQ(client.command("do-import"), "<import cause=\"No users to import.\"/>");

    const std::string handsets = "000010000008;\r\n000010000009;\r\n";
    EXPECT_EQ(client.upload(4, handsets), taken);
    EXPECT_EQ(client.command("do-import-unknown"), "<import status=\"ok\" counter=\"2\"/>");
    EXPECT_EQ(client.command("export-unknown"), handsets);
}

TEST(dect_pages, report_the_wrong_lines_of_a_file) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\"");
    users_admin_client client(rig.users());
    const auto errors_of = [&](uint32_t kind, const std::string& file) {
        client.upload(kind, file);
        std::string page = client.command("show-import");
        const size_t errors = page.find("<file-errors");
        return errors == page.npos ? "" : page.substr(errors);
    };
    const auto one = [](int row, const char* cause) {
        return lib_string("<file-errors count=\"1\"><error row=\"%i\" cause=\"%s\"/>"
                          "</file-errors></show>",
                          row, cause);
    };
    EXPECT_EQ(errors_of(2, "Ben;;20\n\nanna;;30"), one(3, "Long name already exists."));
    EXPECT_EQ(errors_of(2, "\xef\xbb\xbf" + std::string("anna;;30")),
              one(1, "Long name already exists."));
    EXPECT_EQ(errors_of(2, "Carl;;10\n"), one(1, "User number already exists."));
    // This name is already waiting to be imported.
    EXPECT_EQ(errors_of(2, "BEN;;40"), one(1, "Long name already exists."));
    EXPECT_EQ(errors_of(2, "Carl;;40;;;;000010000001"), one(1, "IPEI already exists."));
    EXPECT_EQ(errors_of(2, "Carl"), one(1, "Number is missed."));
    EXPECT_EQ(errors_of(4, "000010000001"), one(1, "IPEI already exists."));
    EXPECT_EQ(errors_of(4, "00001000000x;"), one(1, "IPEI includes an illegal character."));
    EXPECT_EQ(errors_of(4, std::string(2500, '\n')),
              one(2001, "Too many rows. Further rows skipped."));

    // An entry without an IPEI can't be added.
    EXPECT_EQ(errors_of(4, ";\n"), "");
    EXPECT_EQ(client.command("do-import-unknown"),
              "<import error=\"Duplicate IPEI\" error-counter=\"1\" status=\"ok\" counter=\"0\"/>");
    client.command("clear-import");
    EXPECT_EQ(client.command("show-import"), "<show/>");

    const std::pair<std::string, const char*> refused[] = {
        {std::string(0x20001, 'x'), "file too large."},
        {"\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1 and more", "xls file format not supported."},
        {"PK\x03\x04 and more", "xls file format not supported."},
        {"\xff\xfe and more", "xls file format not supported."}, // UTF-16
    };
    for (const auto& [file, cause] : refused)
        EXPECT_EQ(client.upload(2, file),
                  lib_string("<info name='Import file' cause='%s'/>", cause));
    EXPECT_EQ(client.upload(3, "x"), "<info name='Unknown' cause='unused type.'/>");
}

} // namespace tarv_os
