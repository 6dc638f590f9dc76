#include "common/pbx/admin/listings.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "common/protocol/kerberos/kerberos_event.h"
#include "common/protocol/ldap/ldap_api.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/web_admin_client.h"

#include <gtest/gtest.h>

namespace tarv_os {

constexpr char form_done[] = "<show state=\"ok\"/>";

class admin_editors : public testing::Test, public web_admin_rig {
protected:
    std::string submit(const std::string& line) { return pages.command(line); }
    std::string error_of(const std::string& line) { // "" if there is no error
        const std::string answer = submit(line);
        const xml_body_reader page(answer);
        const xml_body_element show = page.root("show");
        EXPECT_TRUE(show) << answer;
        return show.text_attribute("error") + show.child("user").text_attribute("error");
    }

    std::string guid_of(std::string_view cn) { return hex_of_bytes(user(cn).record().guid); }
    std::string exported(std::string_view cn) {
        packet out;
        write_export_xml(out, user(cn), with_secrets::yes);
        return out.str();
    }
    std::string all_exported() {
        std::string all;
        for (const pbx_user& each : pbx().users().all())
            all += exported(each.cn());
        return all;
    }

    web_admin_client pages{*this};
};

TEST_F(admin_editors, lists_posted_back_unchanged_change_nothing) {
    const struct {
        const char *command, *form;
        std::vector<std::string> stored;
    } lists[] = {
        {"submit-groups",
         "/grp-name a%26b /grp-active on /grp /grp-name c /grp-dyn in /grp-add",
         {"<grp name='a&amp;b' mode='active'/>", "<grp name='c' dyn='in'/>"}},
        {"submit-cfs",
         "/type cfu /e164 20 /bool night /bool-not on /cd-src /src-type do /src-e164 0 /src "
         "/src-ext true /src /cd-end /type cfb /h323 bob /cd-src /cd-end",
         {"<cd type='cfu' bool='night' bool-not='true'><ep e164='20'/><src type='do'>"
          "<ep e164='0'/><ep ext='true'/></src></cd>",
          "<cd type='cfb'><ep h323='bob'/></cd>"}},
        {"submit-forks",
         "/e164 01 /bool night /delay 5 /hw h1 /off on /cw on /min 2 /max 9 /gsm on /fork "
         "/mobility m /fork /h323 bob /bool /fork /h323 c /bool night /bool-not on /fork /h323 d "
         "/bool day /fork",
         {"<fork e164='01' bool='night' delay='5' hw='h1' off='true' cw='true' min='2' max='9' "
          "gsm='true'/>",
          "<fork mobility='m' bool='night'/>", "<fork h323='bob'/>",
          "<fork h323='c' bool='night' bool-not='true'/>", "<fork h323='d' bool='day'/>"}},
        {"submit-profiles",
         "/contact.id 4 /contact.name bob /contact.pr on /contact /contact.num 7 /contact.ext tel "
         "/contact /id 2 /name work /profile /name home /profile",
         {"<profile id='2' name='work'><c id='4' name='bob' pr='true'/><c id='1' num='7' "
          "ext='tel'/></profile>",
          "<profile id='1' name='home'/>"}},
        {"submit-allows",
         "/allow.name bob /allow.online on /allow.dialog on /allow /allow.grp on /allow.add on "
         "/allow.new c /allow.note on /allow /allow.new lost /allow",
         {"<allow name='bob' dialog='true'/>",
          "<allow name='c' grp='true' _online='true' note='true'/>"}},
        {"submit-presence",
         "/contact tel: /status open /activity lunch /presence /contact sip:a /status closed /note "
         "x%20y /presence",
         {"<presence c='tel:' a='lunch'/>", "<presence c='sip:a' s='closed' n='x y'/>"}},
        {"submit-wakeup",
         "/h 7 /m 30 /num 5 /retry 2 /mult on /bool night /bool-not on /wakeup /name lost /wakeup",
         {"<wakeup h='7' m='30' num='5' retry='2' mult='true' bool='night' bool-not='true'/>"}},
    };
    for (const auto& [command, form, stored] : lists) {
        SCOPED_TRACE(command);
        std::vector<std::string> values{"<user/>"};
        values.insert(values.end(), stored.begin(), stored.end());
        put_user("anna", "10", values);
        const std::string before = exported("anna");
        const std::string who =
            std::string(command) + " /cn earlier /guid " + guid_of("anna") + " ";

        EXPECT_EQ(submit(who + form), form_done);
        EXPECT_EQ(exported("anna"), before);
        EXPECT_EQ(submit(who + "/save Cancel"), form_done);
        EXPECT_EQ(exported("anna"), before);
        EXPECT_EQ(submit(who), form_done);
        EXPECT_NE(exported("anna"), before);
        EXPECT_EQ(error_of(who + form + " /save Apply"), "");
        EXPECT_EQ(exported("anna"), before);
        delete_entry("anna");
    }
}

TEST_F(admin_editors, the_directory_gets_each_element_as_in_the_form) {
    const std::pair<const char*, const char*> cases[] = {
        {"submit-forks /e164 0170 /bool night /mobility gsm /hw m1 /gsm on /min 5 /fork",
         R"(<fork e164="0170" bool="night" mobility="gsm" hw="m1" gsm="true" min="5"/>)"},
        {"submit-profiles /contact.id 1 /contact.num 5 /contact.ext %22x%3E /contact /name a "
         "/profile",
         R"(<profile id="1" name="a"><c id="1" num="5" ext="&quot;x&gt;"/></profile>)"},
        {"submit-allows /allow.name bob /allow.presence on /allow.act on /allow.note on /allow",
         R"(<allow name="bob" _online="true" presence="true" act="true" note="true"/>)"},
        {"submit-wakeup /h 07 /m 30 /mult on /wakeup", R"(<wakeup h="07" m="30" mult="on"/>)"},
        {"submit-object /guid * /dev1.hw d1 /dev1.tls on /dev1.no-filter on /dev1.reg on "
         "/dev1.voip SIP /dev1.reg-domain a.example /dev1.reg-proxy 192.0.2.1",
         R"(<device hw="d1" no-filter="true" tls="true">)"
         R"(<reg voip="SIP" gk-id="a.example" prim="192.0.2.1"/></device>)"},
    };
    event_recorder<> directory;
    directory.partner =
        modman::find_interface<ldapapi>("PBX0-DIR")->create_conn({.user = &directory});
    directory.send(ldap_event_bind{.dn = "cn=PBX0"});
    const auto has = [&](std::string_view cn, const char* stored) {
        directory.send(ldap_event_search{.base = ldap_dn_of(cn), .filter = "(cn=*)"});
        const ldap_entry& entry = directory.last<ldap_event_search_result>().entries.at(0);
        return std::ranges::count(entry.values("pbx"), stored) == 1;
    };
    put_user("anna", "10");
    for (const auto& [form, stored] : cases) {
        EXPECT_EQ(submit(std::string(form) + " /cn anna"), form_done);
        EXPECT_TRUE(has("anna", stored)) << stored;
    }
    submit("submit-global /filt x /bool-not on /bool night /e164 0 /next nok /dest /next ok "
           "/dest-last");
    EXPECT_TRUE(has(admin_cn, R"(<filter name="x"><dest bool-not="true" bool="night" e164="0" )"
                              R"(next="nok"/><dest next="ok"/></filter>)"));
}

TEST_F(admin_editors, an_object_posted_back_is_unchanged) {
    put_entry("night", {{"h323", "night"},
                        {"pbx", "<user dnd='true' filter='normal'/>"},
                        {"pbx", "<pseudo type='config'/>"}});
    put_entry("Anna \"A\"",
              {{"h323", "anna"},
               {"e164", "10"},
               {"dn", "Anna <A> & B"},
               {"email", ".;a@b.example"},
               {"hw-id", "h1"},
               {"hide", "true"},
               {"pbx", "<user config='night' url='http://a/?b=%41' cfnr='9' critical='true' "
                       "voicemail-num='7' uc='x'/>"},
               {"pbx", R"(<gw name="g" dsp="d" ac="1" ipei="2" subs="3"/>)"},
               {"pbx", "<unknown a='1'/>"},
               {"pbx", "<grp name='sales'/>"},
               {"pbx", "<device hw='d2' admin='true'/>"},
               {"pbx", "<device hw='d1' text='Desk' tls='true'><reg voip='SIP' prim='192.0.2.1' "
                       "mr='true' coder='G729' gk-id='a.example'/></device>"}});
    const std::string before = exported("Anna \"A\"");
    const std::string id = " /guid " + guid_of("Anna \"A\"");
    const std::string form =
        "submit-object" + id +
        " /cn Anna%20%22A%22 /dn Anna%20%3CA%3E%20%26%20B /h323 anna /e164 10 "
        "/email .%3Ba%40b.example /hw-id h1 /hide on /config night /obj-url "
        "http:%2F%2Fa%2F?b=%2541 "
        "/dnd on /filter normal /cfnr 9 /critical on /voicemail-num 7 /uc x /pwd ******** /pwd1 "
        "/gw.name g /gw.dsp d /gw.ac 1 /gw.ipei 2 /gw.subs 3 /gw.end /search-grp other "
        "/dev1.hw d1 /dev1.text Desk /dev1.tls on /dev1.reg on /dev1.mr on /dev1.coder G729 "
        "/dev1.voip SIP /dev1.reg-domain a.example /dev1.reg-proxy 192.0.2.1 "
        "/device %3Cdevice%20hw='d2'%20admin='true'/%3E /device %3Cuser%20admin='full'/%3E";
    EXPECT_EQ(submit(form), form_done);
    EXPECT_EQ(exported("Anna \"A\""), before);

    // After "Apply" the page shows the object with the new values.
    const std::string page = submit(form + " /text new /tab-active a%26b /save Apply");
    EXPECT_TRUE(page.starts_with("<show state=\"up\"><tab active=\"a&amp;b\"/><user cn=")) << page;
    EXPECT_HAS(page, " text=\"new\"");

    // If a form lacks a switch, the switch is turned off. Missing texts and all lists stay
    // unchanged.
    EXPECT_EQ(submit("submit-object" + id), form_done);
    const user_record& anna = user("Anna \"A\"").record();
    EXPECT_FALSE(anna.hide || anna.critical || anna.h323_email || *user(anna.cn).settings().dnd);
    EXPECT_EQ(anna.dn + anna.text + anna.e164, "Anna <A> & Bnew10");
    EXPECT_EQ(anna.devices.size() + anna.others.size() + anna.groups.size(), 5u);

    // "default-dev" removes all devices that don't have the user's name, and "no-devs" removes
    // those, too.
    EXPECT_EQ(submit("submit-object /default-dev on" + id), form_done);
    EXPECT_EQ(user("Anna \"A\"").record().all_devices().size(), 2u);
    EXPECT_EQ(submit("submit-object /no-devs on" + id), form_done);
    EXPECT_EQ(user("Anna \"A\"").record().all_devices().size(), 0u);

    EXPECT_EQ(submit("submit-object /save Delete" + id), form_done);
    EXPECT_FALSE(pbx().users().find_user_by_h323("anna"));
}

TEST_F(admin_editors, an_old_page_keeps_the_new_subscription_of_a_handset) {
    const std::string subscribed = R"(<gw name="g" ac="1" ipei="2" subs="4" cki="01" ciph="5"/>)";
    put_user("anna", "10", {subscribed});
    const std::string form = "submit-object /guid " + guid_of("anna") + " /gw.name g /gw.ac 1 ";
    EXPECT_EQ(submit(form + "/gw.ipei 2 /gw.subs 3 /gw.end"), form_done);
    EXPECT_EQ(user("anna").record().others, std::vector{subscribed});
    EXPECT_EQ(submit(form + "/gw.subs 4 /gw.end"), form_done); // the IPEI was deleted
    EXPECT_EQ(user("anna").record().others, std::vector<std::string>{R"(<gw name="g" ac="1"/>)"});
}

TEST_F(admin_editors, create_objects) {
    put_user("bob", "200");
    EXPECT_EQ(submit("submit-object /cn north /pseudo loc /h323 north /e164 7 /esc %30 "
                     "/busy-out"),
              form_done);
    EXPECT_EQ(user("north").record().settings.busy_out, std::nullopt);
    EXPECT_EQ(submit("submit-object /cn Anna /pwd a%2Fb /pwd1 a%2Fb /node north /e164 10 "
                     "/busy-out 0 /search-grp sales /dev1.hw d1 /gw on"),
              form_done);
    const user_record& anna = user("Anna").record();
    EXPECT_EQ(anna.node + anna.type + anna.groups.at(0).name + anna.devices.at(0).hw,
              "northgwsalesd1");
    EXPECT_EQ(anna.settings.busy_out, std::nullopt);
    EXPECT_HAS(user("north").record().pseudo, "esc=\"0\"");
    EXPECT_EQ(submit("submit-object /cn twin /busy-out 0 /twin on"), form_done);
    EXPECT_EQ(user("twin").record().settings.busy_out, 0u);
    EXPECT_EQ(submit("submit-object /cn J%FCrgen /dn Gr%F6%DFe"), form_done); // in Latin-1
    EXPECT_EQ(user("J\u00fcrgen").record().dn, "Gr\u00f6\u00dfe");
    EXPECT_HAS(submit("show /user-cn J%FCrgen"), "Gr\u00f6\u00dfe");

    // With the number "?200" the form only asks for a free number, and creates nothing.
    const std::string page = submit("submit-object /cn new /e164 ?200");
    EXPECT_HAS(page, "<user cn=\"new\" e164=\"?200\" new-e164=\"201\"/>");
    EXPECT_FALSE(pbx().users().find_user_by_cn("new"));
}

TEST_F(admin_editors, a_boolean_object_with_more_times_than_count_is_refused) {
    std::string form = "submit-object /cn night /pseudo bool";
    for (int i = 0; i < 32; ++i)
        form += " /mon /time-map";
    EXPECT_EQ(error_of(form + " /tue /time-map"), "Too many Time Maps");
    EXPECT_EQ(error_of(form), "");
}

TEST_F(admin_editors, bad_forms_get_their_error_and_change_nothing) {
    put_user("anna", "10");
    put_user("bob", "20");
    const std::string anna = " /guid " + guid_of("anna") + " ";
    const std::string long_password(24, 'x');
    const std::pair<std::string, const char*> cases[] = {
        {"submit-object /cn x /pwd " + long_password + " /pwd1 " + long_password,
         "Password is too long."},
        {"submit-object /cn x /pwd a /pwd1 b", "Password mismatch"},
        {"submit-object /cn x /pwd a", "Password mismatch"},
        {"submit-object /save Delete", "GUID missing"},
        {"submit-object /save Delete /guid 12", "Invalid GUID"},
        {"submit-object /cn x /pseudo loc", "Name needed for Node"},
        {"submit-object /cn x /pseudo loc /h323 root /e164 1", "No Number allowed for Root Node"},
        {"submit-object /cn x /pseudo loc /h323 x", "Number needed for Node"},
        {"submit-object /cn bob", "cn already exists"},
        {"submit-object /e164 20" + anna, "Duplicate Number"},
        {"submit-presence /contact a /presence /contact a /presence" + anna, "Duplicate contact"},
        {"submit-groups /cn nobody /grp-name g /grp", "Invalid CN"},
        {"submit-password /pwd a /pwd1 b", "password mismatch"},
        {"submit-password /pwd /pwd1 b", "password mismatch"},
        {"submit-password /kadmin.pwd a", "password mismatch"},
        {"submit-password /trust.realm a_b /trust.end", "Invalid realm name"},
        {"submit-password /trust.realm a /trust.pwd x /trust.end", "Password mismatch"},
        {"submit-password /trust.realm a /trust.pwd %C3%A4 /trust.pwd2 %C3%A4 /trust.end",
         "Password contains unsupported characters"},
        {"submit-global /addr 192.0.2.0 /mask any /net", "Invalid IP Filter"},
        {"submit-global /addr 192.0.2.1 /mask /net", "Invalid IP Filter"},
        {"delete-host", "No host name specified"},
    };
    const std::string before = all_exported();
    for (const auto& [line, error] : cases) {
        EXPECT_EQ(error_of(line), error) << line;
        EXPECT_EQ(all_exported(), before) << line;
    }

    // While a change is pending, further changes are refused.
    const std::string answers =
        pages.commands_and_logout({"submit-object /text first" + anna,
                                   "submit-object /text second" + anna, "submit-groups" + anna});
    EXPECT_EQ(user("anna").record().text, "first");
    const size_t refused = answers.find("LDAP operation pending");
    EXPECT_NE(answers.find("LDAP operation pending", refused + 1), answers.npos) << answers;
    EXPECT_TRUE(answers.ends_with(form_done)) << answers;
    // The session for commands without a login.
    EXPECT_TRUE(mem_client_count_is("pbx_admin_session", 1));
}

TEST_F(admin_editors, a_browser_that_leaves_blocks_no_other) {
    modular_entity& forms = *pbx().module().find_entity("ADMIN");
    const auto submit_from = [&](serial& browser, const char* cn) {
        const char* const words[] = {"submit-object", "/cn", cn};
        return forms.path_cmd(browser, words, "").str();
    };
    auto first = std::make_unique<event_recorder<>>();
    event_recorder<> second;
    EXPECT_EQ(submit_from(*first, "anna"), "");
    EXPECT_HAS(submit_from(second, "bob"), "LDAP operation pending");
    first.reset();
    serial_queue_run();
    EXPECT_TRUE(pbx().users().find_user_by_cn("anna"));
    EXPECT_EQ(second.received(), "");
    EXPECT_EQ(submit_from(second, "bob"), "");
    serial_queue_run();
    EXPECT_EQ(second.last<module_event_cmd_result>().data.str(), form_done);
}

TEST_F(admin_editors, obey_the_rights_of_their_user) {
    constexpr const char* levels[] = {"full", "all-objects", "non-critical", "cf-grp", "view"};
    for (const char* level : levels)
        ASSERT_EQ(
            submit(lib_string("submit-object /cn %s /h323 %s /pwd pw /pwd1 pw", level, level)),
            form_done);
    for (const char* level : levels)
        ASSERT_EQ(submit(lib_string("submit-rights /cn %s /admin %s", level, level)), form_done);
    put_user("anna", "10");
    put_user("boss", "11", {"<user critical='true'/>"});
    const std::string anna = " /guid " + guid_of("anna"), boss = " /guid " + guid_of("boss");

    // Each string says which levels of administrators, from `full` to `view`, may run the command
    // ('+').
    const std::pair<std::string, const char*> cases[] = {
        {"submit-object /text a" + anna, "+++--"},
        {"submit-object /text a /critical on" + boss, "++---"},
        {"submit-groups /grp-name g /grp" + anna, "++++-"},
        {"submit-cfs" + boss, "++---"},
        {"submit-rights /admin full" + anna, "+----"},
        {"submit-rights /admin none" + anna, "+----"},
        {"submit-global", "++---"},
        {"submit-password /pwd master /pwd1 master", "+----"},
        {"delete-host /name h", "+----"},
    };
    for (const auto& [line, allowed] : cases) {
        std::string did;
        for (const char* level : levels) {
            const std::string answer = web_admin_client(*this, level, "pw").command(line);
            did += answer.empty() || str::contains(answer, "ights\"") ? '-' : '+';
        }
        EXPECT_EQ(did, allowed) << line;
    }
    EXPECT_EQ(web_admin_client(*this, "view", "pw").command("submit-forks" + anna),
              "<show state=\"ok\" error=\"Insufficient Rights\"/>");

    // An administrator limited to a node creates objects there, and can't change others.
    ASSERT_EQ(submit("submit-rights /cn all-objects /admin all-objects /admin-node north"),
              form_done);
    web_admin_client confined(*this, "all-objects", "pw");
    EXPECT_EQ(confined.command("submit-object /cn new /e164 5 /node"), form_done);
    EXPECT_EQ(user("new").record().node, "north");
    EXPECT_HAS(confined.command("submit-object /text b" + anna), "error=\"Unsufficient rights\"");
    // With the password of an unlimited administrator in the node, everybody could be changed.
    const std::string secret = hex_of_bytes(*pbx().secrets().encipher("secret"));
    for (const auto& [limits, allowed] : {std::pair("", false), {"admin-node='north'", true}}) {
        put_entry("eve",
                  {{"node", "north"},
                   {"pbx", lib_string("<user admin='all-objects' %s pwd='%s'/>", limits, secret)}});
        EXPECT_EQ(confined.command("submit-object /pwd x /pwd1 x /guid " + guid_of("eve")) ==
                      form_done,
                  allowed)
            << limits;
    }
    EXPECT_EQ(confined.command("submit-global"), "");
    ASSERT_EQ(submit("submit-rights /cn all-objects /guid * /admin full /admin-node north"),
              form_done);
    EXPECT_EQ(user("all-objects").record().admin_node, "");
}

// ---- Texts that look like options or markup

TEST_F(admin_editors, no_text_becomes_an_option_or_markup) {
    const std::string hostile = "/hw \"<&'>)(*\\ /save Delete";
    const std::string word = str::url_encode(hostile);
    put_user("anna", "10");
    const std::string id = " /guid " + guid_of("anna") + " ";
    const auto apply = [&](std::string line) {
        for (size_t at; (at = line.find('$')) != line.npos;)
            line.replace(at, 1, word);
        const std::string page = submit(line + id + "/save Apply");
        EXPECT_TRUE(xml_body_reader(page).root("show")) << line << page;
        EXPECT_EQ(xml_body_reader(page).root().child("user").text_attribute("error"), "") << page;
    };
    apply(
        "submit-object /cn $ /dn $ /text $ /fake $ /gi $ /tab-active $ /repsrc $ /h-loc $ /gw.name "
        "$ /gw.ipei $ /gw.end /dev1.hw $ /device $ /search-grp $ /pseudo trunk /num-name $");
    apply("submit-groups /loc $ /grp-name $ /grp-dyn $ /grp");
    apply("submit-cfs /type cfu /h323 $ /bool $ /cd-src /src-type do /src-h323 $ /src /cd-end");
    apply("submit-forks /h323 $ /hw $ /fork");
    apply("submit-profiles /contact.name $ /contact /name $ /profile");
    apply("submit-allows /allow.name $ /allow");
    apply("submit-presence /contact $ /note $ /presence");
    apply("submit-wakeup /h 1 /name $ /wakeup");

    const user_record& anna = user(hostile).record();
    for (const std::string& stored :
         {anna.dn, anna.text, anna.devices.at(0).hw, anna.groups.at(0).name,
          anna.diversions.at(0).target.h323, anna.diversions.at(0).sources.at(0).party.h323,
          anna.forks.at(0).target.h323, anna.profiles.at(0).name,
          anna.profiles.at(0).contacts.at(0).name, anna.allows.at(0).name,
          anna.presence.at(0).contact, anna.presence.at(0).note, anna.wakeups.at(0).target.h323,
          stored_xml(anna.others.at(0)).root().text_attribute("name"),
          stored_xml(anna.pseudo).root().text_attribute("num-name")})
        EXPECT_EQ(stored, hostile);
    EXPECT_EQ(anna.e164, "10");
}

// ---- Settings of the PBX

TEST_F(admin_editors, filters_and_networks_posted_back_change_nothing) {
    const std::string form =
        "submit-global /filt normal /bool-not on /bool night /e164 0 /next nok /dest /next ok "
        "/dest-last /filt a%26b /e164 9 /next normal /dest-last /next lost /dest "
        "/addr 192.0.2.0 /mask 255.255.255.0 /net /access-pwd /addr 2001:db8:: /mask ffff:ffff:: "
        "/net";
    const auto shown = [&] {
        packet out;
        xml_filters(out, pbx());
        xml_access(out, pbx());
        xml_access_pwd(out, pbx());
        return out.str();
    };
    const std::string page = submit(form);
    const std::string before = shown();
    EXPECT_TRUE(page.starts_with("<show state=\"up\">" + before.substr(0, 40))) << page;
    for (const char* part :
         {"<filter name=\"a&amp;b\"><dest e164=\"9\" next=\"normal\"/></filter>",
          "addr=\"192.0.2.0\"", "bool=\"night\" bool-not=\"true\"", "addr=\"2001:db8::\""})
        EXPECT_HAS(before, part);
    EXPECT_LACKS(before, "lost");
    submit(form);
    EXPECT_EQ(shown(), before);

    const struct {
        const char *entry, *error;
        int most;
    } limits[] = {
        {" /addr 192.0.2.1 /mask 255.255.255.255 /net", "Too many IP Filters", 32},
        {" /filt f%d /dest-last", "Too many Filters", 100},
        {" /filt f /next ok /dest", "Too many Filters Destinations", 200},
    };
    for (const auto& [entry, error, most] : limits) {
        std::string line = "submit-global";
        for (int i = 0; i < most; ++i)
            line += str::contains(entry, "%d") ? lib_string(" /filt f%u /dest-last", i) : entry;
        EXPECT_EQ(error_of(line), "") << error;
        EXPECT_EQ(
            error_of(line +
                     " /addr 192.0.2.1 /mask 255.255.255.255 /net /filt g /next ok /dest-last"),
            error);
    }
}

TEST_F(admin_editors, passwords_and_trusted_realms_are_changed) {
    EXPECT_EQ(submit("submit-password /pwd n%2Fw /pwd1 n%2Fw /kadmin.pwd k /kadmin.pwd2 k"),
              "<show state=\"init\" refresh=\"true\"><admin pwd=\"ok\" kadmin.pwd=\"ok\"/></show>");
    EXPECT_EQ(pbx().secrets().password(), "n/w");
    submit("submit-password /pwd ******** /pwd1 /kadmin.pwd /kadmin.pwd.set true");
    EXPECT_EQ(pbx().secrets().password(), "n/w");
    EXPECT_FALSE(pbx().secrets().has_kerberos_password());

    event_recorder<> kerberos;
    EXPECT_EQ(error_of("delete-host /name h"), "LDAP error"); // there is no Kerberos service yet
    pbx().links().kerberos = &kerberos;
    const std::string unchanged =
        "submit-password /trust.realm A.B /trust.pwd ******** /trust.pwd2 "
        "******** /trust.auth 1 /trust.auth.check 1 /trust.admin 2 ";
    EXPECT_EQ(error_of(unchanged + "/trust.admin.check 2 /trust.end"), "");
    EXPECT_EQ(kerberos.received(), "");
    EXPECT_EQ(error_of(unchanged + "/trust.end"), "");
    const auto& update = kerberos.last<kerberos_event_db_update_realm>();
    EXPECT_EQ(update.realm, "A.B");
    EXPECT_FALSE(update.password);
    EXPECT_EQ(update.values, (std::array<uint32_t, 4>{1, 2, 0, 0}));
    kerberos.forget();
    // One command changes only one realm, so the second is ignored.
    submit("submit-password /trust.realm A /trust.pwd /trust.end /trust.realm B /trust.end");
    submit("delete-host /name h");
    EXPECT_EQ(kerberos.received(), "KRB_DB_DELETE_REALM KRB_DB_DELETE_HOST");
}

} // namespace tarv_os
