#include "common/pbx/record/record_xml.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_forks.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/rig/web_admin_client.h"

#include <gtest/gtest.h>

namespace tarv_os {

class web_administration : public testing::Test, public web_admin_rig {
protected:
    void put_admin(const std::string& name, const std::string& rights) {
        put_user(name, "",
                 {"<user admin=" + rights + " pwd='" +
                  hex_of_bytes(*pbx().secrets().encipher("secret")) + "'/>"});
    }
    std::string page(std::string_view line) { // as written in the tests, with T instead of the time
        std::string text = admin.command(line);
        std::ranges::replace(text, '"', '\'');
        if (const size_t time = text.find(" time='"); time != text.npos)
            text.replace(time + 7, text.find('\'', time + 7) - time - 7, "T");
        return text;
    }

    web_admin_client admin{*this};
};

// ---- Rights

TEST_F(web_administration, each_level_has_its_commands) {
    put_user("nobody", "10",
             {"<user pwd='" + hex_of_bytes(*pbx().secrets().encipher("secret")) + "'/>"});
    put_admin("full", "'full'");
    put_admin("all", "'all-objects'");
    put_admin("north", "'all-objects' admin-node='north'");
    put_admin("noncrit", "'non-critical'");
    put_admin("groups", "'cf-grp'");
    put_admin("view", "'view'");
    EXPECT_FALSE(web_admin_client(*this, "nobody", "secret").logged_in());
    EXPECT_FALSE(web_admin_client(*this, "full", "wrong").logged_in());

    // The answer to each administrator: '+': an answer, '-': an empty answer, 'x': an error message
    static constexpr std::pair<const char*, const char*> commands[] = {
        {"show /voip", "++++++++"},
        {"info /reg-parms", "++++++++"},
        {"search /cn a", "++++++++"},
        {"show-object /cn full", "++++++++"},
        {"xml-modes", "++++++++"},
        {"makecall", "++++++++"},
        {"control", "++++++++"},
        {"execute", "++++++++"},
        {"submit-call /id 1", "++++++++"},
        {"download", "++++++++"},
        {"upload", "+------+"},
        {"upload /format csv", "++++---+"},
        {"submit-dyn", "+------+"},
        {"delete-dyn", "+------+"},
        {"xml-info", "++++++++"},
        {"xml-phonebook", "+------+"},
        {"no-such-command", "--------"},
        {"", "--------"},
    };
    std::vector<std::unique_ptr<web_admin_client>> administrators;
    for (const char* name : {"full", "all", "north", "noncrit", "groups", "view"})
        administrators.push_back(std::make_unique<web_admin_client>(*this, name, "secret"));
    administrators.push_back(std::make_unique<web_admin_client>(*this, nullptr, nullptr, 1));
    administrators.push_back(std::make_unique<web_admin_client>(*this));
    for (const auto& [command, expected] : commands) {
        std::string allowed;
        for (const auto& each : administrators) {
            const std::string answer = each->command(command);
            allowed += answer.empty()                                 ? '-'
                       : str::contains(answer, "Insufficient Rights") ? 'x'
                                                                      : '+';
        }
        EXPECT_EQ(allowed, expected) << command;
    }
}

TEST_F(web_administration, a_session_has_only_the_present_rights_of_its_user) {
    put_admin("boss", "'full'");
    web_admin_client boss(*this, "boss", "secret");
    const auto may = [&](const char* command) { return !boss.command(command).empty(); };
    EXPECT_TRUE(may("upload"));
    put_admin("boss", "'all-objects' admin-node='north'");
    EXPECT_EQ(boss.upload("<info><user cn='anna'/></info>"),
              "<info error=\"Insufficient Rights\"/>");
    EXPECT_FALSE(pbx().users().find_user_by_cn("anna"));
    EXPECT_FALSE(may("submit-global"));
    EXPECT_TRUE(may("show /voip"));
    restart();
    EXPECT_TRUE(may("show /voip"));

    put_admin("boss", "'none'");
    EXPECT_FALSE(may("show /voip") || may("submit-rights /cn boss /admin full"));
    delete_entry("boss");
    EXPECT_FALSE(may("show /voip"));
}

TEST_F(web_administration, a_program_keeps_its_rights_when_the_pbx_restarts) {
    put_admin("boss", "'full'");
    pbx_admin_client program(*this, "boss", "secret");
    restart();
    EXPECT_EQ(program.command("<add><user cn='anna'/></add>"), "<ok/>\r\n");
}

TEST_F(web_administration, only_full_administrators_see_stored_passwords) {
    put_admin("full", "'full'");
    put_admin("all", "'all-objects'");
    for (const char* command : {"show /user-cn full", "show /user", "download"}) {
        EXPECT_HAS(web_admin_client(*this, "full", "secret").exported(command), " pwdx=\"")
            << command;
        const std::string seen = web_admin_client(*this, "all", "secret").exported(command);
        EXPECT_HAS(seen, " pwd=\"********\"") << command;
        EXPECT_FALSE(str::contains(seen, "pwdx") || str::contains(seen, " key=")) << command;
    }

    // Phone settings contain passwords in the clear, which other administrators must not see.
    const std::string phone = "<phone><ldap dn=\"pw=\" pw=\"s3\"/><f gk-pwd=\"s4\">a='</f></phone>";
    const std::string hidden =
        "<phone><ldap dn=\"pw=\" pw=\"********\"/><f gk-pwd=\"********\">a='</f></phone>";
    put_user("anna", "10", {phone});
    const auto seen_by = [&](const char* name) {
        return web_admin_client(*this, name, "secret").exported("show /user-cn anna");
    };
    EXPECT_HAS(seen_by("full"), phone);
    EXPECT_HAS(seen_by("all"), hidden);
    // Importing an export in which passwords are hidden must not remove the passwords.
    admin.command("upload");
    admin.upload("<info><user cn='anna'>" + hidden +
                 "</user><user cn='all' pwd='********' e164='30'/></info>");
    EXPECT_EQ(user("anna").record().phone, phone);
    EXPECT_EQ(user("all").record().e164, "30");
    EXPECT_TRUE(user("all").record().password);
}

// ---- Pages

TEST_F(web_administration, show_has_a_header_for_each_state_and_search) {
    put_user("Anna", "10");
    static constexpr std::pair<const char*, const char*> pages[] = {
        {"show /voip", "<show state='up' time='T'><voip id='PBX0-VOIP'/></show>"},
        {"show /access /access-pwd /presence",
         "<show state='up' time='T'><access max='32'/><access-pwd max='32'/>"
         "<presence status='open'/><presence status='closed'/></show>"},
        {"show /sort cn /sort-last cn /sort-order up /hide a.b. /hide-add c. /hide-rem b.",
         "<show time='T' search='' search-loc='' search-grp='' sort='cn' sort-order='down' "
         "hide='a.c.' scroll='0'></show>"},
        {"show /search x%20y /sort cn /sort-last . /sort-order down /scroll 5",
         "<show time='T' search='x y' search-loc='' search-grp='' sort='cn' sort-order='down' "
         "hide='' scroll='5'></show>"},
        {"show /user-new user /user-new none",
         "<show state='up' time='T'><user type='ep'/></show>"},
        {"show /user-new loc",
         "<show state='up' time='T'><user><pseudo type='loc'/><pseudo-common/></user></show>"},
        {"xml-modes /sel users /m1 a /m2",
         "<info cn='device' login-ref='start.xml' sel='users' m1='a'>"
         "<modes modes='!started!pwd'/></info>"},
        {"info /reg-parms", "<info><reg-parms gk-id='pbx.example'/></info>"},
        {"info", "<info/>"},
        {"search /cn zz", "<search/>"},
        {"show-object /cn Anna /devices", "<show><user><device hw='Anna'/></user></show>"},
        {"show-object /cn none /devices", "<show/>"},
    };
    for (const auto& [command, expected] : pages)
        EXPECT_EQ(page(command), expected) << command;
    EXPECT_EQ(page("search /cn an"), "<search><user guid='" +
                                         hex_of_bytes(user("Anna").record().guid) +
                                         "' cn='Anna'/></search>");

    const started_pbx no_password("PBX1", "/mode master"), off("PBX2", "");
    for (const auto& [pbx, state] : {std::pair(&no_password, "init"), {&off, "down"}}) {
        start_web_admin(*pbx);
        EXPECT_EQ(web_admin_client(*pbx).command("show /voip"),
                  lib_string("<show state=\"%s\"/>", state));
    }
}

TEST_F(web_administration, no_text_of_a_command_can_forge_a_page) {
    static constexpr std::string_view hostile = "a\"'<&>) (*\\ b";
    put_user("Anna", "10");
    const std::string encoded = lib_string("%E", hostile);
    const auto attribute = [&](const std::string& command, const char* name) {
        const std::string answer = admin.command(command + encoded);
        const xml_body_reader page(answer);
        EXPECT_TRUE(page) << answer;
        return page.root().text_attribute(name);
    };
    for (const char* name : {"search-loc", "search-grp", "sort", "hide", "scroll"})
        EXPECT_EQ(attribute(lib_string("show /search a /%s ", name), name), hostile) << name;
    for (const char* command :
         {"show /user-new %s /user-cn %s /reg %s /loc %s /filter %s /group %s", "search /cn %s",
          "info /node-users %s", "control /cn %s /name %s /hw %s", "show-object /cn %s",
          "xml-modes /sel %s /m1 %s /menu %s"}) {
        std::string line = command;
        for (size_t at = 0; (at = line.find("%s")) != line.npos;)
            line.replace(at, 2, encoded);
        const std::string answer = admin.command(line);
        EXPECT_TRUE(xml_body_reader(answer)) << answer;
    }
    // Every page contains the administrator's own rights, which must be escaped.
    put_admin("north", "'view' admin-node='&quot;&lt;&amp;'");
    EXPECT_TRUE(xml_body_reader(web_admin_client(*this, "north", "secret").command("show")));
}

// ---- Calls

TEST_F(web_administration, calls_are_placed_by_mobiles_and_cleared) {
    put_user("mob", "8", {"<pseudo type='mobility'/>"});
    const pbx_phone trunk = add_phone("trunk", "0", {"<user type='gw'/>"});
    put_user("anna", "10", {"<fork e164='0171' mobility='mob' hw='cell'/>"});
    const pbx_phone bob = add_phone("bob", "20");

    EXPECT_EQ(page("makecall /cn anna /e164 20 /hw cell /req callthru"),
              "<ocprotocol version='1'><response>ok</response><action cmd='call'></action>"
              "</ocprotocol>");
    EXPECT_EQ(user("anna").forks().find_mobility("cell")->take_callthru(),
              party_number::from_text("20"));
    EXPECT_EQ(page("makecall /cn bob /e164 10"), "1"); // Bob has a phone
    EXPECT_EQ(page("makecall /cn anna /e164 20 /hw none"), "1");
    EXPECT_EQ(page("makecall /cn anna /e164 20 /hw cell /req other"), "1");
    EXPECT_EQ(page("control /cn anna /hw none /oc"),
              "<ocprotocol version='1'><response>not found</response></ocprotocol>");
    EXPECT_EQ(page("control /cn anna"), "<control/>");

    EXPECT_EQ(page("makecall /cn anna /e164 20 /hw cell"), "15");
    const fake_call_ptr mobile = trunk.call();
    ASSERT_TRUE(mobile);
    mobile->answer();
    const fake_call_ptr at_bob = bob.call();
    ASSERT_TRUE(at_bob);
    EXPECT_EQ(at_bob->setup().cgpn.digits(), "10");
    at_bob->answer();
    EXPECT_EQ(page("control /cn anna /hw cell /dtmf 1 /oc"),
              "<ocprotocol version='1'><response>ok</response></ocprotocol>");

    const std::string calls = admin.command("show /call f");
    const xml_body_reader listed(calls);
    const xml_body_element call = listed.root().child("call");
    ASSERT_TRUE(call) << calls;
    const std::string clear =
        lib_string("submit-call /clear /id %s /conf %s", call.child("a-leg").text_attribute("id"),
                   call.text_attribute("conf"));
    put_admin("view", "'view'");
    EXPECT_TRUE(web_admin_client(*this, "view", "secret")
                    .command(clear)
                    .starts_with("<show state=\"ok\"><call "));
    EXPECT_FALSE(at_bob->closed());
    EXPECT_TRUE(admin.command(clear).starts_with("<show state=\"ok\"><call "));
    EXPECT_TRUE(at_bob->closed() || mobile->closed());
    EXPECT_EQ(page("submit-call /clear /id 999999"), "<show state='ok'></show>");
}

TEST_F(web_administration, a_wakeup_can_be_run_immediately) {
    const pbx_phone anna = add_phone("anna", "10", {"<wakeup h='7' m='30'/>"});
    EXPECT_EQ(page("execute /cn anna /wakeup 7%3a31"), "<wakeup/>");
    EXPECT_EQ(page("execute /cn anna /wakeup 7:30"), "<wakeup ret='ok'/>");
    EXPECT_TRUE(anna.call());
}

// ---- Additional PBXs

TEST(dynamic_pbxs, start_with_their_parent_and_share_its_trace_setting) {
    pbx_surroundings world;
    started_pbx parent("PBX0", "/mode master");
    world.vars.create_text("PBX0", "PBX0-a", -1, "/gk-id a");
    world.vars.create_text("PBX0", "PBX0-b", -1, "/gk-id b /mode master");
    start_web_admin(parent);
    const std::unique_ptr<module_entity> a(modman::find("PBX0-a")), b(modman::find("PBX0-b"));
    ASSERT_TRUE(a && b);
    const pbx_api& pbx = *modular_to_api(dynamic_cast<modular*>(b.get()));
    EXPECT_TRUE(pbx.is_started() && pbx.settings().is_dyn_instance);
    EXPECT_FALSE(b->get_serial()->trace);
    parent.pbx().own_serial().trace = true;
    start_web_admin(parent); // the start line is repeated at each change of the configuration
    EXPECT_TRUE(a->get_serial()->trace && b->get_serial()->trace);
}

TEST_F(web_administration, additional_pbxs_are_added_configured_and_deleted) {
    for (const auto& [id, error] : {std::pair("", "Id and Name required"),
                                    {"12345678901234567", "Id too long"},
                                    {"a-b", "Invalid character in Id"}})
        EXPECT_EQ(page(lib_string("submit-dyn /new-dyn-name n /new-dyn-id %s", id)),
                  lib_string("<show state='up' error='%s'></show>", error));

    const std::string other = "<dyn mod='10' id='10' name='?' pbx='.' "
                              "url='/PBX0-10/ADMIN/pbx_config.xml?xsl=admin.xsl'/>";
    vars.create_text("PBX0", "PBX0-10", -1, "/x 1");
    vars.create_text("PBX0-10", "CFG", -1, "kept");
    EXPECT_EQ(page("submit-dyn /new-dyn-name %3cNorth%3e+1 /new-dyn-id 1"),
              "<show state='up'><dyn mod='1' id='1' name='&lt;North&gt; 1' pbx='.' "
              "url='/PBX0-1/ADMIN/pbx_config.xml?xsl=admin.xsl'/>" +
                  other + "</show>");

    // The web administration of the new PBX stores the form.
    const std::unique_ptr<modular> added(dynamic_cast<modular*>(modman::find("PBX0-1")));
    ASSERT_TRUE(added);
    const pbx_api& pbx1 = *modular_to_api(added.get());
    serial_queue_run();
    const auto configure = [&](const char* form) {
        event_recorder<> browser;
        browser.partner = added.get();
        browser.send(module_event_cmd{packet(lib_string("! form %s", form))});
        EXPECT_EQ(browser.received(), "MODULE_CMD_RESULT") << form;
    };
    configure("/mode master /loc north");
    EXPECT_TRUE(pbx1.is_started());
    EXPECT_EQ(vars.read("PBX0", "PBX0-1")->str(), "/gk-id %3CNorth%3E+1 /mode master /loc north");
    EXPECT_EQ(page("submit-dyn /new-dyn-name other /new-dyn-id 1").substr(0, 43),
              "<show state='up' error='Id already in use'>");
    page("delete-dyn /dyn 1");
    EXPECT_NE(vars.value("PBX0", "PBX0-1"), "(none)"); // the PBX is still running

    configure("/mode off");
    EXPECT_EQ(page("delete-dyn /dyn 1"), "<show state='up'>" + other + "</show>");
    EXPECT_EQ(vars.read("PBX0-10", "CFG")->str(), "kept");
    EXPECT_EQ(page("delete-dyn /dyn 10%2fx"), "<show state='up'>" + other + "</show>");
}

} // namespace tarv_os
