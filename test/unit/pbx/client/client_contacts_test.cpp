// Profiles, contacts, presence and access rights, as clients see and change them.
#include "common/os/memory.h"
#include "common/pbx/users/pbx_user.h"
#include "common/protocol/ldap/ldap_api.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/client/client_exchange.h"

using namespace tarv_os;

namespace {

// The arguments of a contact after its id, in the order in which they are signed.
pbx_client_app::argument_list contact(const char* id, const char* type, const char* display,
                                      const char* number, const char* name) {
    pbx_client_app::argument_list all{{"type", type}, {"display", display}, {"number", number},
                                      {"name", name}, {"presence", ""},     {"dialog", "true"}};
    if (*id)
        all.insert(all.begin(), {"id", id});
    return all;
}

pbx_client_app::argument_list grants(const char* list) {
    return {{"allows", list}};
}

} // namespace

TEST(client_contacts, profiles_and_contacts_are_edited_and_survive_a_new_login) {
    client_rig rig;
    rig.add_account("anna", "10");
    pbx_client_app anna(rig, "anna");
    std::ignore = anna.updates();
    play(anna,
         {
             {"contact-add", contact("", "sip", "", "1", ""), ""},
             {"contact-add", contact("", "tel", "", "", "x"), ""},
             {"contact-add", contact("", "sip", "", "", "a\"<&"),
              "<update-profiles><profile id='1' name='.' active='true'/></update-profiles>"
              "<add-contact id='1' type='sip' name='a&quot;&lt;&amp;' dialog='true'/>"},
             {"contact-add", contact("", "tel", "Town hall", "0711", ""),
              "<add-contact id='2' type='tel' display='Town hall' number='0711' dialog='true'/>"},
             {"contact-update", contact("2", "tel", "", "0712", ""),
              "<update-contact id='2' type='tel' number='0712' dialog='true'/>"},
             {"contact-update", contact("9", "tel", "", "0712", ""), ""},
             {"contact-remove", {{"id", "1"}}, "<remove-contact id='1'/>"},
             {"contact-remove", {{"id", "65538"}}, ""},
             {"profile-add",
              {{"name", "work"}},
              "<remove-contact id='2'/><update-profiles><profile id='1' name='.'/>"
              "<profile id='2' name='work' active='true'/></update-profiles>"},
             {"profile-update",
              {{"id", "1"}, {"name", "home"}},
              "<update-profiles><profile id='1' name='home'/>"
              "<profile id='2' name='work' active='true'/></update-profiles>"},
             {"profile-select", {{"id", "7"}}, ""},
             {"profile-remove",
              {{"id", "2"}},
              "<update-profiles><profile id='1' name='home' active='true'/></update-profiles>"
              "<add-contact id='2' type='tel' number='0712' dialog='true'/>"},
         });
    EXPECT_EQ(pbx_client_app(rig, "anna").updates(),
              "<update-profiles><profile id='1' name='home' active='true'/></update-profiles>"
              "<add-contact id='2' type='tel' number='0712' dialog='true'/>"
              "<update-devices><device hw='anna' text='anna'/></update-devices>"
              "<add-reg addr='192.0.2.9' port='5001' hw='anna'/><update-presence/>");
}

TEST(client_contacts, the_calls_of_a_contact_have_numbers_that_the_clients_user_can_dial) {
    client_rig rig;
    rig.put_user("north", "7", {"<pseudo type='loc' esc='0'/>"});
    rig.put_entry("bob", {{"node", "north"}});
    const pbx_phone bob =
        rig.add_account("bob", "4", "", {"<allow name='anna' dialog='true' ids='true'/>"});
    rig.add_phone("carol", "30");
    rig.add_account("anna", "10", "", {"<profile id='1' name='.'><c id='1' num='74'/></profile>"});
    pbx_client_app anna(rig, "anna");
    std::ignore = anna.updates();
    bob.dial("030");
    EXPECT_HAS(anna.updates(), "state='calling' number='30'");
}

TEST(client_contacts, a_contact_gets_no_new_name_while_it_is_watched) {
    client_rig rig;
    rig.add_account("bob", "20");
    rig.add_account("anna", "10", "",
                    {"<profile id='1' name='.'><c id='1' name='bob'/></profile>"});
    pbx_client_app anna(rig, "anna");
    std::ignore = anna.updates();
    rig.put_entry("bob", {{"dn", "Bobby"}});
    EXPECT_EQ(anna.updates(), "");
}

TEST(client_contacts, a_contact_shows_only_the_information_it_grants) {
    client_rig rig;
    rig.add_account("anna", "10", "", {"<profile id='1' name='.'><c id='1' num='20'/></profile>"});
    const pbx_phone bobs_phone = rig.add_account("bob", "20");
    const pbx_phone carols_phone = rig.add_phone("carol", "30");
    pbx_client_app anna(rig, "anna"), bob(rig, "bob");
    EXPECT_HAS(anna.updates(), "<add-contact id='1' type='int' number='20'/>"
                               "<update-contact-state id='1' state='up' displaynumber='20'"
                               " displayname='bob' name='bob' email='bob'/><update-devices>");
    EXPECT_HAS(bob.updates(), "<update-unallowed active='true'>"
                              "<unallowed display='anna' name='anna'/></update-unallowed>");

    play(bob,
         {
             {"allow-request", {}, "<allow-result><unallowed name='anna'/></allow-result>"},
             {"allow-add", grants("/name anna /online true /presence true"), "<update-unallowed/>"},
             {"presence-update",
              {{"activity", "busy"}, {"note", "dentist"}},
              "<update-presence activity='busy' note='dentist'"
              " display-activity='busy' display-note='dentist'/>"},
         });
    const std::string seen = anna.updates();
    EXPECT_TRUE(seen.ends_with("<update-contact-presence id='1' phone-status='open'"
                               " im-status='closed' activity='busy'/>"))
        << seen;
    play(anna, {{"ep-request",
                 {{"number", "20"}, {"name", ""}},
                 "<ep-display number='20' displaynumber='20' displayname='bob' h323='bob'"
                 " email='bob'/><ep-presence number='20' phone-status='open' im-status='closed'"
                 " activity='busy'/><ep-complete number='20' found='true'/>"}});

    play(bob, {{"allow-update2", grants("/a anna /f 000011"), ""}});
    EXPECT_EQ(anna.updates(), "<update-contact-presence id='1'/>");

    const fake_call_ptr out = carols_phone.dial("20"), in = bobs_phone.call();
    in->alert();
    const std::string call = anna.updates();
    EXPECT_TRUE(
        call.starts_with("<add-contact-call contact='1' id='0' direction='incoming' conf="));
    EXPECT_TRUE(call.ends_with("<update-contact-call contact='1' id='0' state='alerting'"
                               " number='30' name='carol'/>"));
    EXPECT_EQ(anna.ask("contact-call-pickup", {{"contact", "1"}, {"id", "0"}}), "ok");
    EXPECT_TRUE(in->is_over());
    EXPECT_EQ(rig.phones().open_calls().size(), 2u); // Carol's call, and a new call to Anna
    EXPECT_TRUE(anna.updates().ends_with("<remove-contact-call contact='1' id='0'/>"));
    out->hang_up();

    // A call is hidden when the right to see it ends, but a new right shows only new calls.
    const fake_call_ptr next = carols_phone.dial("20", "R");
    EXPECT_TRUE(anna.updates().ends_with(" state='calling'/>")); // the caller's number is withheld
    std::ignore = bob.updates();
    play(bob, {{"allow-update2", grants("/a anna /f 000010"), ""}});
    EXPECT_EQ(anna.updates(), "<remove-contact-call contact='1' id='1'/>");
    play(bob, {{"allow-update2", grants("/a anna /f 000011"), ""}});
    EXPECT_EQ(anna.updates(), "");
    next->hang_up();
    std::ignore = anna.updates();

    rig.delete_entry("bob");
    EXPECT_EQ(anna.updates(), "<update-contact-presence id='1'/>"
                              "<update-contact-state id='1' state='down'/>");
    EXPECT_EQ(bob.ask("allow-request"), "<error/>");
    rig.delete_entry("anna");
    EXPECT_TRUE(mem_client_count_is("pbx_client_session", 0));
    EXPECT_TRUE(mem_client_count_is("pbx_client_contact", 0));
}

TEST(client_contacts, each_report_of_another_pbx_is_shown) {
    client_rig rig;
    rig.add_account(
        "anna", "10", "",
        {"<profile id='1' name='.'><c id='1' name='nina' ext='tel' pr='true'/></profile>"});
    const pbx_phone north = rig.add_phone("north", "7", {"<pseudo type='loc'/>"});
    rig.put_entry("nina", {{"h323", "nina"}, {"e164", "70"}, {"loc", "north"}});
    pbx_client_app anna(rig, "anna");
    const fake_call_ptr there = north.call();
    there->answer();
    std::ignore = anna.updates();
    const std::string away =
        "<update-contact-presence id='1' phone-status='open' activity='away'/>";
    for (int i = 0; i < 2; ++i) {
        there->send_facility(
            fty_event_presence_notify{.activity = presence::away, .contact = "tel:"});
        EXPECT_EQ(anna.updates(), away);
    }
    there->hang_up(); // the other PBX is down
    EXPECT_EQ(anna.updates(), "<update-contact-presence id='1'/>"
                              "<update-contact-state id='1' state='down'/>");
}

TEST(client_contacts, lists_of_grants_are_accepted_whole_or_not_at_all) {
    client_rig rig;
    rig.add_account("anna", "10");
    pbx_client_app anna(rig, "anna");
    const struct {
        const char* message;
        const char* list;
        const char* then; // the entries after the request: names, with '*' for a group, and rights
    } lists[] = {
        {"allow-update",
         "/allow /name Sales%20Team /grp true /online true /ids true /allow.end"
         " /allow /presence true /allow.end"
         " /allow /name bob /online false /presence true /note true /dialog true /allow.end",
         "Sales Team*:c bob:31 "},
        {"allow-update", "/allow /allow /allow.end", "Sales Team*:c bob:31 "},
        {"allow-update", "/allow /name x /allow.end /name bob", "Sales Team*:c bob:31 "},
        {"allow-update", "/allow /name x /colour red /allow.end", "Sales Team*:c bob:31 "},
        {"allow-update2", "/f 11111", "Sales Team*:c bob:31 "},
        {"allow-update2", "/a carol /f 11111 /a bob /f 001010 /a dora /f 1", "carol*:3d bob:11 "},
        {"allow-add", "/name bob /online true", "carol*:3d bob:8 "},
        {"allow-add", "/online true", "carol*:3d bob:8 "},
        {"allow-update", "", ""},
    };
    for (const auto& each : lists) {
        EXPECT_EQ(anna.ask(each.message, grants(each.list)), "ok");
        std::string stored;
        for (const allow_record& grant : rig.user("anna").record().allows)
            stored += lib_string("%s%s:%x ", grant.name, grant.group ? "*" : "", grant.rights);
        EXPECT_EQ(stored, each.then) << each.list;
    }
}

TEST(client_contacts, the_directory_gets_each_grant_in_the_order_of_the_protocol) {
    client_rig rig;
    rig.add_account("anna", "10");
    pbx_client_app anna(rig, "anna");
    event_recorder<> directory;
    directory.partner =
        modman::find_interface<ldapapi>("PBX0-DIR")->create_conn({.user = &directory});
    directory.send(ldap_event_bind{.dn = "cn=PBX0"});
    const char* lists[][2] = {
        {"allow-update", "/allow /name sales /grp true /presence true /note true /dialog true "
                         "/ids true /allow.end"},
        {"allow-update2", "/a sales /f 101111"},
    };
    for (const auto& [message, list] : lists) {
        EXPECT_EQ(anna.ask(message, grants(list)), "ok");
        directory.send(ldap_event_search{.base = ldap_dn_of("anna"), .filter = "(cn=*)"});
        const ldap_entry& entry = directory.last<ldap_event_search_result>().entries.at(0);
        EXPECT_EQ(entry.values("pbx").at(1),
                  R"(<allow grp="true" name="sales" _online="true" act="true" note="true" )"
                  R"(otf="true" ids="true"/>)");
    }
}

TEST(client_contacts, all_effective_grants_are_shown) {
    client_rig rig("/_access-online /_access-ids");
    rig.put_user("office", "", {"<pseudo type='config'/>", "<allow name='boss' note='true'/>"});
    rig.add_account("anna", "10", "config='office'",
                    {"<grp name='sales'/>", "<allow name='bob' dialog='true' _online='true'/>"});
    pbx_client_app anna(rig, "anna");
    std::ignore = anna.updates();
    play(anna, {{"allow-request",
                 {},
                 "<allow-result>"
                 "<allow grp='true' name='sales' online='true' ids='true' disabled='true'"
                 " implicit='true'/>"
                 "<allow name='boss' online='true' note='true' disabled='true'/>"
                 "<allow name='bob' dialog='true'/></allow-result>"}});
}

TEST(client_contacts, contacts_of_a_deselected_profile_are_removed_in_order) {
    client_rig rig;
    rig.add_account("anna", "10", "",
                    {"<profile id='1' name='a'><c id='3' num='1' ext='tel'/>"
                     "<c id='1' num='2' ext='tel'/><c id='2' num='3' ext='tel'/></profile>",
                     "<profile id='2' name='b'/>"});
    pbx_client_app anna(rig, "anna");
    std::ignore = anna.updates();
    play(anna, {{"profile-select",
                 {{"id", "2"}},
                 "<remove-contact id='3'/><remove-contact id='1'/><remove-contact id='2'/>"
                 "<update-profiles><profile id='1' name='a'/>"
                 "<profile id='2' name='b' active='true'/></update-profiles>"}});
}

TEST(client_contacts, a_user_keeps_their_presence_under_a_new_name) {
    client_rig rig;
    rig.add_account("anna", "10");
    rig.add_account("bob", "20");
    pbx_client_app anna(rig, "anna"), bob(rig, "bob");
    anna.ask("contact-add", contact("", "", "", "20", ""));
    std::ignore = bob.updates();
    rig.put_entry("anna", {{"h323", "annette"}});
    EXPECT_EQ(bob.updates(), "<update-unallowed active='true'>"
                             "<unallowed display='anna' name='annette'/></update-unallowed>");
    std::ignore = anna.updates();
    play(anna, {{"presence-update",
                 {{"activity", "lunch"}, {"note", ""}},
                 "<update-presence activity='lunch' display-activity='lunch'/>"}});
}

TEST(client_contacts, a_note_from_the_client_replaces_that_of_a_chat_program) {
    client_rig rig;
    rig.add_account("anna", "10", "", {"<presence c='im:' n='old'/>"});
    pbx_client_app anna(rig, "anna");
    anna.ask("presence-update", {{"activity", "busy"}, {"note", "dentist"}});
    EXPECT_TRUE(anna.updates().ends_with(" display-activity='busy' display-note='dentist'/>"));
}

TEST(client_contacts, the_client_is_notified_when_the_lists_are_full) {
    client_rig rig("", "/disable-presence");
    std::string profile = "<profile id='1' name='.'><c id='1' num='10'/>";
    for (int id = 2; id <= 1000; ++id)
        profile += lib_string("<c id='%u' num='1' ext='tel'/>", id);
    rig.add_account("anna", "10", "", {profile + "</profile>"});
    pbx_client_app anna(rig, "anna");
    const std::string all = anna.updates();
    EXPECT_HAS(all, "<add-contact id='1000' type='tel' number='1'/>"
                    "<maximum-contact reached='true'/><update-devices>");
    EXPECT_LACKS(all, "presence");
    play(anna, {{"contact-remove", {{"id", "7"}}, "<remove-contact id='7'/><maximum-contact/>"}});
}
