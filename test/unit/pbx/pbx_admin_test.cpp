#include "common/os/log_events.h"
#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/pbx_admin_client.h"

#include <gtest/gtest.h>

namespace tarv_os {

class pbx_administration : public testing::Test, public pbx_rig {
protected:
    static constexpr char ok[] = "<ok/>\r\n";
    static std::string error(const char* title) {
        return lib_string("<error title=\"%s\"/>\r\n", title);
    }
    void set_password() { ASSERT_EQ(admin.command("<add><admin pwd='master'/></add>"), ok); }

    std::string exported() {
        packet all;
        for (const pbx_user& each : pbx().users().all())
            write_export_xml(all, each, with_secrets::yes);
        return all.str();
    }
    std::string password_of(std::string_view cn) {
        const auto& stored = user(cn).record().password;
        return stored ? pbx().secrets().decipher(*stored).value_or("(garbled)") : "(none)";
    }
    // Replaces each guid by "G", and changes the quotes for use in test code.
    static std::string readable(std::string xml) {
        for (const char* attribute : {" guid=\"", " conf=\""})
            for (size_t at = 0; (at = xml.find(attribute, at)) != xml.npos; ++at)
                xml.replace(at + strlen(attribute), 32, "G");
        std::ranges::replace(xml, '"', '\'');
        return xml;
    }
    std::string shown(const std::string& listings) {
        const std::string reply = admin.command("<show>" + listings + "</show>");
        const size_t begin = reply.find('>') + 1;
        return readable(reply.substr(begin, reply.rfind("</show>\r\n") - begin));
    }

    struct requester final : object_update_pending {
        using object_update_pending::object_update_pending;
        void update_done(bool ok) override { heard += ok ? "+" : "-"; }
        std::string heard;
    };

    pbx_admin_client admin{*this};
};

// ---- Commands

TEST_F(pbx_administration, commands_change_users) {
    set_password();
    EXPECT_EQ(
        admin.command("<add><user cn='A \"B\"' guid='no' H323='anna' e164='10' pwd='s3' x='y'>"
                      "<grp name='g'/><other/></user></add>"),
        ok);
    const user_record& anna = user("A \"B\"").record();
    EXPECT_EQ(anna.h323 + anna.e164 + anna.groups.at(0).name + password_of(anna.cn), "anna10gs3");
    EXPECT_TRUE(anna.others.empty() && anna.other_attributes.empty());

    const std::string id = hex_of_bytes(anna.guid);
    admin.post("<modify><user cn='Anna' guid='" + id + "' pwd='********' dnd='true'/></modify>");
    admin.post(
        "<add-attrib><user cn='Anna' e164='9'><grp name='h'/><fork e164='1'/></user></add-attrib>");
    admin.post("<del-attrib><user cn='Anna'><fork e164='1'></fork></user></del-attrib>");
    EXPECT_EQ(admin.replies(), std::string(ok) + ok + ok);
    EXPECT_EQ(shown("<user config='true' cn='Anna'/>"),
              "<user cn='Anna' guid='G' e164='10' h323='anna' pwd='********' pwdx='" +
                  hex_of_bytes(*pbx().secrets().encipher("s3")) +
                  "' dnd='true'><device hw='anna'/><grp name='h'/></user>\r\n");

    EXPECT_EQ(admin.command("<del><user cn='Anna'/></del>"), ok);
    EXPECT_EQ(shown("<user/>"), "");

    admin.command("<add><user cn='J\xf6rg'/></add>"); // in Latin-1
    EXPECT_TRUE(pbx().users().find_user_by_cn("J\xc3\xb6rg"));
    admin.command("<add><user cn='Lu&#11;cy'/></add>");
    EXPECT_HAS(shown("<user/>"), "cn='Lucy'");
}

TEST_F(pbx_administration, a_phone_with_a_garbled_product_name_does_not_break_the_lists) {
    put_user("anna", "10");
    stack().admit("anna", {.product = octets("Ph\1one\xfc", 7)});
    EXPECT_HAS(shown("<reg/>"), "<product text='Phone\xc3\xbc'/>");
}

TEST_F(pbx_administration, a_user_sent_back_as_shown_keeps_all_settings) {
    put_user("anna", "10",
             {"<user admin='all-objects' admin-node='north' admin-pbx='hq' voicemail-name='box' "
              "voicemail-num='7'/>",
              "<wakeup h='7'/>", "<presence c='tel:' a='lunch'/>"});
    const user_record before = user("anna").record();
    std::string element = shown("<user cn='anna' config='true'/>");
    element.erase(element.find(" guid="), strlen(" guid='G'"));
    EXPECT_EQ(admin.command("<modify>" + element + "</modify>"), ok);
    EXPECT_TRUE(user("anna").record() == before);
}

TEST_F(pbx_administration, a_bad_command_gets_its_error_and_changes_nothing) {
    put_user("anna", "10");
    put_user("ben", "11");
    const std::string moh = hex_of_bytes(user("_MOH_").record().guid);
    const std::string ben = hex_of_bytes(user("ben").record().guid);
    const auto check = [&](std::initializer_list<std::pair<std::string, std::string>> cases) {
        const std::string before = exported();
        for (const auto& [command, reply] : cases) {
            EXPECT_EQ(admin.command(command), reply) << command;
            EXPECT_EQ(exported(), before) << command;
        }
    };
    check({
        {"<erase><user cn='anna'/></erase>", error("unknown command")},
        {"<add/>", error("missing tag")},
        {"<add><group/></add>", error("unknown tag")},
        {"<add><user e164='1'/></add>", error("invalid name")},
        {"<modify><user cn='_CONF_'/></modify>", error("invalid name")},
        {"<modify><user cn='eve' guid='" + moh + "'/></modify>", error("invalid name")},
        {"<modify><user cn='eve' guid='12'/></modify>", error("invalid name")},
        {"<add><user cn='eve' pwd='x'/></add>", error("unauthorized")},
        {"<add><filter name='f'/></add>", error("unauthorized")},
        {"<add><incomplete/></add>", error("unauthorized")},
        {"<add><access><net addr='192.0.2.0' mask='24'/></access></add>",
         error("Invalid IP Filter")},
        {"<add><access><net addr='192.0.2.0/24'/></access></add>", error("Invalid IP Filter")},
        {"<add><admin/></add>", error("missing password")},
        {"<add><admin pwd='********'/></add>", ok},
        {"<client cn='anna'>hello</client>", error("parameters missing")},
        {"<add><user cn='anna' e164='1'/></add>",
         "<error title=\"ldap-error(68),ENTRY_ALREADY_EXISTS\"/>"},
        {"<modify><user cn='anna' guid='" + ben + "'/></modify>",
         "<error title=\"ldap-error(68),ENTRY_ALREADY_EXISTS\"/>"},
        {"<del><user cn='eve'/></del>", "<error title=\"ldap-error(32),?\"/>"},
        {"<del-attrib><user cn='anna'><grp name='g'/></user></del-attrib>",
         "<error title=\"ldap-error(16),?\"/>"},
    });
    set_password();
    check({
        {"<add><filter name='fifteen-letters'/></add>", error("wrong name")},
        {"<del><filter name='f'/></del>", error("wrong name")},
        {"<modify><filter name='f'/></modify>", error("wrong name")},
        {"<modify><user cn='anna' pwd='24-characters-are-unread'/></modify>",
         error("Password is too long.")},
    });
}

TEST_F(pbx_administration, a_plain_user_changes_nothing_and_sees_no_secret) {
    set_password();
    admin.command("<add><user cn='Anna' h323='anna' pwd='s3'/></add>");
    admin.command("<add><!-- Anna's <user pwd='s3'/> -->"
                  "<user cn='Boss' h323='boss' pwd=\"s4\" admin='full'/></add>");
    EXPECT_EQ(log().last<log_event_packet>().data.str(),
              "PBX 192.0.2.7 <add><!-- Anna's <user pwd='********'/> -->"
              "<user cn='Boss' h323='boss' pwd=\"********\" admin='full'/></add>");
    EXPECT_FALSE(pbx_admin_client(*this, "anna", "s4").logged_in());

    pbx_admin_client anna(*this, "anna", "s3"), boss(*this, "boss", "s4");
    pbx_admin_client viewer(*this, nullptr, nullptr, 1);
    EXPECT_EQ(viewer.command("<del><user cn='Anna'/></del>"), error("unauthorized"));
    for (const char* object : {"<user cn='Anna' admin='full'/>", "<admin pwd='x'/>", "<access/>",
                               "<filter name='f'/>", "<incomplete/>"})
        EXPECT_EQ(anna.command(lib_string("<modify>%s</modify>", object)), error("unauthorized"));
    anna.command("<client>\r\nPBX 192.0.2.8 <del/></client>");
    EXPECT_EQ(log().last<log_event_packet>().data.str(),
              "PBX 192.0.2.7 <client>  PBX 192.0.2.8 <del/></client>");

    log().forget();
    const char* everything = "<show><user config='true'/><user cn='Boss'/><user loc='.'/></show>";
    for (const char* secret : {"pwdx=", " key="}) {
        EXPECT_LACKS(anna.command(everything), secret);
        EXPECT_LACKS(viewer.command(everything), secret);
        EXPECT_HAS(boss.command(everything), secret);
    }
    EXPECT_EQ(log().received(), "");
}

TEST_F(pbx_administration, rights_that_are_taken_away_end_at_once) {
    set_password();
    admin.command("<add><user cn='Boss' h323='boss' pwd='s4' admin='full'/></add>");
    pbx_admin_client boss(*this, "boss", "s4");
    EXPECT_EQ(boss.command("<add><user cn='Anna'/></add>"), ok);
    admin.command("<modify><user cn='Boss' admin='view'/></modify>");
    EXPECT_EQ(boss.command("<modify><user cn='Boss' admin='full'/></modify>"),
              error("unauthorized"));
}

TEST_F(pbx_administration, changes_of_filters_and_networks_keep_each_other) {
    set_password();
    access_lists lists{
        .with_password = {{{ip_addr::v4(192, 0, 2, 0), ip_addr::v4(255, 255, 255, 0)}}}};
    EXPECT_EQ(set_passwords(pbx(), nullptr, {.kerberos_password = "k", .access = lists}), nullptr);
    admin.post("<add><filter name='normal'><dest e164='0' next='nok'/></filter></add>");
    admin.post("<add><filter name='normal'><dest e164='00' next='abroad'/></filter></add>");
    admin.post("<add><filter name='gone'/></add>");
    admin.post("<add><access><net addr='198.51.100.0' mask='255.255.255.0'/></access></add>");
    std::ignore = admin.replies();
    admin.post("<del><filter name='gone'/></del>");
    admin.command("<add><admin pwd='another'/></add>");

    EXPECT_EQ(shown("<filter/><access/><access-pwd/><admin/>"),
              "<filter name='normal'><dest e164='00' next='abroad'/><dest e164='0' next='nok'/>"
              "</filter>\r\n<filter name='abroad'/>\r\n<filter name='unknown'/>\r\n"
              "<access max='32'><net addr='198.51.100.0' mask='255.255.255.0'/></access>"
              "<access-pwd max='32'><net addr='192.0.2.0' mask='255.255.255.0'/></access-pwd>"
              "<admin pwd='ok' kadmin.pwd='ok'/>");
    EXPECT_FALSE(pbx().filters().allows("normal", party_number::from_text("01")));
    EXPECT_EQ(pbx().secrets().password(), "another");
    EXPECT_TRUE(vars.value("PBX0", "PWD").starts_with("master"));
}

TEST_F(pbx_administration, writes_the_rules_of_a_filter_in_the_order_in_which_they_apply) {
    put_entry("_ADMIN_", {{"pbx", "<filter name='f'><dest e164='0' next='nok'/>"
                                  "<dest e164='00' next='ok'/></filter>"}});
    const admin_record next = next_admin_record(pbx());
    EXPECT_EQ(next.filters.front().destinations.front().pattern, "00");
    EXPECT_EQ(next.filters, pbx().filters().records());
}

TEST_F(pbx_administration, stores_a_rule_twice_if_a_program_adds_it_twice) {
    set_password();
    for (int i = 0; i < 2; ++i)
        admin.command("<add><filter name='g'><dest e164='0' next='nok'/></filter></add>");
    EXPECT_EQ(shown("<filter name='g'/>"), "<filter name='g'><dest e164='0' next='nok'/>"
                                           "<dest e164='0' next='nok'/></filter>\r\n");
}

TEST_F(pbx_administration, writes_a_filter_with_the_new_ones_to_which_it_leads) {
    set_password();
    admin.command("<add><filter name='f'><dest e164='0' next='g'/></filter></add>");
    EXPECT_EQ(pbx().store().admin().filters.size(), 3u); // also "unknown"
    EXPECT_EQ(pbx().store().admin().filters, pbx().filters().records());
}

TEST_F(pbx_administration, conditions_of_a_filter_keep_its_order_and_all_rules) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"<dest e164='0' next='ok' bool='office'/><dest e164='00' next='nok'/>", "0049711",
         "barred barred "},
        {"<dest e164='0..' next='ok' bool='office'/><dest e164='0' next='nok'/>", "0711123",
         "allowed barred "},
    };
    set_password();
    const auto set_office = [&](bool on) {
        put_user("office", "7", {lib_string("<pseudo type='bool' bool-man='%u'/>", on ? 1 : 2)});
        run_for(1);
    };
    for (const auto& [rules, number, with_office_on_and_off] : cases)
        for (const bool on_when_saved : {false, true}) {
            set_office(on_when_saved);
            admin.command(lib_string("<add><filter name='f'>%s</filter></add>", rules));
            std::string judged;
            for (const bool on : {true, false}) {
                set_office(on);
                judged += pbx().filters().allows("f", party_number::from_text(number)) ? "allowed "
                                                                                       : "barred ";
            }
            EXPECT_EQ(judged, with_office_on_and_off) << rules << on_when_saved;
            admin.command("<del><filter name='f'/></del>");
        }
}

TEST_F(pbx_administration, lists_booleans_that_no_object_defines) {
    put_entry("_ADMIN_", {{"pbx", "<filter name='f'><dest e164='0' next='nok' bool='night'/>"
                                  "</filter>"}});
    put_user("anna", "10", {"<fork e164='1' bool='away'/>"});
    packet listed;
    xml_bools(listed, pbx());
    EXPECT_EQ(readable(listed.str()), "<bool name='away' value='false' reason='undefined'/>"
                                      "<bool name='night' value='false' reason='undefined'/>");
}

TEST_F(pbx_administration, lists_filters_that_only_users_refer_to) {
    put_user("anna", "10", {"<user filter='f' cd-filter='g'/>"});
    EXPECT_EQ(shown("<filter/>"),
              "<filter name='f'/>\r\n<filter name='g'/>\r\n<filter name='unknown'/>\r\n");
}

TEST_F(pbx_administration, a_message_to_an_endpoint_is_answered_by_it) {
    const pbx_phone phone = add_phone("anna", "10");
    EXPECT_EQ(admin.command("<client cn='anna' addr='192.0.2.1'>x</client>"),
              error("parameters missing"));
    EXPECT_EQ(admin.command("<client cn='anna' addr='192.0.2.9'>a &amp; b</client>"), "");
    const auto& sent = stack().gatekeeper.last<ras_event_non_standard_info>();
    EXPECT_EQ(byte_view(sent.data).characters(), "a & b");
    stack().gatekeeper.send_bound(ras_event_non_standard_info{phone.reference, octets("<done/>")});
    EXPECT_EQ(admin.replies(), "<done/>");

    // If the phone can't answer the command, the PBX does.
    pbx_admin_client other(*this);
    EXPECT_EQ(admin.command("<client cn='anna'>x</client>"), "");
    EXPECT_EQ(admin.command("<client cn='anna'>x</client>"), ""); // one answer for both
    EXPECT_EQ(other.command("<client cn='anna'>y</client>"), "");
    EXPECT_EQ(admin.replies(), error("parameters missing"));
    // A SIP phone gives an empty answer.
    stack().gatekeeper.send_bound(ras_event_non_standard_info{phone.reference});
    EXPECT_EQ(other.replies(), error("parameters missing"));
    EXPECT_EQ(other.command("<client cn='anna'>z</client>"), "");
    stack().unregister(phone.reference);
    EXPECT_EQ(other.replies(), error("parameters missing"));

    set_password();
    admin.command("<add><user cn='Ben' h323='ben' pwd='s4'/></add>");
    pbx_admin_client ben(*this, "ben", "s4");
    EXPECT_EQ(ben.command("<client cn='anna'>x</client>"), error("unauthorized"));
    EXPECT_EQ(ben.command("<client cn='Ben'>x</client>"), error("parameters missing"));
}

// ---- Internal changes

TEST_F(pbx_administration, a_bad_change_gets_its_reason_and_changes_nothing) {
    using enum admin_level;
    put_entry("Anna",
              {{"h323", "anna"}, {"e164", "10"}, {"email", "a@example.com"}, {"hw-id", "desk"}});
    put_entry("Boss", {{"node", "lab"}, {"pbx", "<user admin='all-objects' critical='true'/>"}});
    put_entry("Chief", {{"pbx", "<user admin='full'/>"}});
    put_entry("Deputy", {{"pbx", "<user admin='all-objects'/>"}});
    EXPECT_STREQ(object_modify(pbx(), nullptr, {.cn = "Eve", .pwd = "x"}), "PBX password not set");
    set_password();

    const guid anna = user("Anna").record().guid, boss = user("Boss").record().guid;
    const char* rights = "Unsufficient rights";
    const std::tuple<admin_rights, pbx_object_update, const char*> cases[] = {
        {{}, {.guid = "*", .cn = "Eve"}, "Invalid CN"},
        {{}, {.guid = std::string(32, 'f')}, "Invalid GUID"},
        {{}, {.guid = "?"}, "cn Missing"},
        {{}, {.cn = "Anna"}, "cn already exists"},
        {{}, {.object = boss, .cn = "Anna"}, "cn already exists"},
        {{}, {.cn = "_EXTERN_"}, "cn is reserved Name"},
        {{}, {.object = user("_ADMIN_").record().guid, .cn = "Eve"}, "cn is reserved Name"},
        {{}, {.cn = " Eve"}, "Invalid cn"},
        {{full, "lab"}, {.object = anna}, rights},
        {{full, "", "south"}, {.object = anna}, rights},
        {{all_objects}, {.object = anna, .admin_node = ""}, rights},
        {{all_objects}, {.guid = "*", .cn = "Chief", .pwd = "mine"}, rights},
        {{non_critical}, {.guid = "*", .cn = "Deputy", .pwd = "mine"}, rights},
        {{non_critical}, {.object = anna, .critical = true}, rights},
        {{non_critical}, {.object = boss}, rights},
        {{cf_grp}, {.object = anna, .settings = {.filter = ""}}, rights},
        {{}, {.cn = "Eve", .e164 = "10"}, "Duplicate Number"},
        {{}, {.cn = "Eve", .h323 = "ANNA"}, "Duplicate Name"},
        {{}, {.cn = "Eve", .h323 = "desk"}, "Conflict with Device Name"},
        {{}, {.cn = "Eve", .devices = {{{.hw = "anna"}}}}, "Device conflicts with Name"},
        {{}, {.cn = "Eve", .hw_id = "desk"}, "Duplicate Device"},
        {{}, {.cn = "Eve", .email = "e@example.com;A@example.com"}, "Duplicate email"},

        {{non_critical},
         {.object = anna, .h323 = "anna", .e164 = "10", .critical = false},
         nullptr},
        {{all_objects, "lab"}, {.object = boss, .e164 = "10", .critical = true}, nullptr},
        {{all_objects, "lab"}, {.guid = "?", .cn = "Eve", .pwd = "x"}, nullptr},
    };
    const std::string before = exported();
    for (const auto& [who, update, reason] : cases) {
        requester asking(who);
        EXPECT_STREQ(object_modify(pbx(), &asking, update), reason);
        EXPECT_EQ(asking.is_pending(), !reason);
        serial_queue_run();
        EXPECT_EQ(asking.heard, reason ? "" : "+");
        EXPECT_TRUE(!reason || exported() == before) << reason;
    }

    requester limited({non_critical}), smuggler({view});
    object_modify(pbx(), &smuggler, {.object = anna, .phone = "<user admin='full'/>"});
    serial_queue_run();
    EXPECT_EQ(user("Anna").record().admin, none);

    EXPECT_STREQ(object_delete(pbx(), &limited, boss), rights);
    EXPECT_STREQ(object_delete(pbx(), nullptr, user("_ADMIN_").record().guid),
                 "cn is reserved Name");
    EXPECT_EQ(object_delete(pbx(), &limited, anna), nullptr);
    EXPECT_STREQ(object_modify(pbx(), nullptr, {.object = anna, .text = "back"}), "Invalid GUID");
    serial_queue_run();
    EXPECT_EQ(limited.heard, "+");
    EXPECT_STREQ(object_delete(pbx(), &limited, anna), "Invalid GUID");
}

// The directory has marked the object as one without devices.
TEST_F(pbx_administration, the_first_name_of_an_object_is_its_device) {
    put_entry("Night", {{"e164", "77"}});
    const guid night = user("Night").record().guid;
    for (const pbx_object_update& change : {pbx_object_update{.object = night, .text = "closed"},
                                            {.object = night, .h323 = "night"}}) {
        object_modify(pbx(), nullptr, change);
        serial_queue_run();
    }
    EXPECT_EQ(user("Night").record().all_devices().size(), 1u);
}

TEST_F(pbx_administration, changes_made_before_the_directory_answers_are_all_kept) {
    put_user("anna", "10", {"<user text='old'/>", "<gw name='dect'/>"});
    const guid anna = user("anna").record().guid;
    requester staying;
    admin.post("<add-attrib><user cn='anna'><grp name='g'/></user></add-attrib>");
    {
        requester leaving;
        object_modify(pbx(), &leaving, {.object = anna, .e164 = ""});
    }
    object_modify(pbx(), &staying, {.guid = "*", .cn = "anna", .dn = "Anna B."});
    object_modify(pbx(), &staying, {.guid = "?", .cn = "new", .e164 = "11"});
    object_modify(pbx(), &staying, {.guid = "?", .cn = "new", .text = "second"});
    EXPECT_STREQ(object_modify(pbx(), &staying, {.cn = "new"}), "cn already exists");
    EXPECT_EQ(admin.replies(), ok);
    object_modify(pbx(), &staying, {.object = anna, .cn = "Anna"});
    object_modify(pbx(), &staying, {.object = anna, .text = ""});
    serial_queue_run();

    EXPECT_EQ(staying.heard, "+++++");
    EXPECT_EQ(readable(exported()),
              "<user cn='Anna' guid='G' dn='Anna B.' h323='anna'><device hw='anna'/><grp name='g'/>"
              "<gw name='dect'/></user>\r\n<user cn='new' guid='G' e164='11' text='second'/>\r\n");
}

TEST_F(pbx_administration, an_export_is_restored_completely_in_another_pbx) {
    set_password();
    admin.command("<add><filter name='f'><dest e164='0' next='nok'/></filter></add>");
    put_entry("North",
              {{"h323", "north"}, {"e164", "7"}, {"pbx", R"(<pseudo type="loc" esc="9"/>)"}});
    put_entry("Trunk", {{"h323", "trunk"}, {"pbx", "<user type='gw' no-dev='true'/>"}});
    put_entry("Anna", {{"h323", "anna"},
                       {"email", ".;a@example.com"},
                       {"node", "north"},
                       {"hide", "true"},
                       {"pbx", "<user admin='view' admin-node='north' voicemail-num='9'/>"},
                       {"pbx", "<presence c='tel:' a='lunch'/>"},
                       {"pbx", "<wakeup h='7'/>"},
                       {"pbx", "<allow name='ben' _online='true'/>"},
                       {"pbx", "<phone><a>1 &lt; 2</a></phone>"}});
    object_modify(pbx(), nullptr, {.guid = "*", .cn = "Anna", .pwd = "s3"});
    serial_queue_run();

    kernel.random += 1; // the other PBX then creates a different key
    started_pbx other("PBX1", "/mode master");
    pbx_admin_client others_admin(other);
    others_admin.command("<add><admin pwd='its own'/></add>");
    const stored_xml document("<info>" + exported() + "</info>");
    for (const xml_body_element object : document.root().children())
        EXPECT_EQ(import_object(other.pbx(), object), nullptr);
    serial_queue_run();
    for (const char* cn : {"Anna", "North", "Trunk"})
        EXPECT_TRUE(other.user(cn).record() == user(cn).record()) << cn;
    EXPECT_TRUE(other.pbx().store().admin() == pbx().store().admin());

    // The imported key is locked until its password is entered.
    EXPECT_HAS(others_admin.command("<show><admin/></show>"), "pwd=\"nok\"");
    EXPECT_FALSE(pbx_admin_client(other, "anna", "s3").logged_in());
    EXPECT_EQ(others_admin.command("<add><admin pwd='its own'/></add>"), error("wrong password"));
    requester asking;
    EXPECT_STREQ(set_passwords(other.pbx(), &asking, {"its own"}), "wrong password");
    EXPECT_EQ(set_passwords(other.pbx(), &asking, {"master"}), nullptr);
    EXPECT_EQ(asking.heard + vars.value("PBX1", "SYNC"), "+ok");
    EXPECT_TRUE(pbx_admin_client(other, "anna", "s3").logged_in());
}

// ---- Listings

class pbx_listings : public pbx_administration {
protected:
    pbx_listings() {
        const ldap_attribute node{"pbx", "<pseudo type='loc'/>"}, hidden{"hide", "true"};
        put_entry("North", {{"h323", "north"}, {"e164", "7"}, {"node", "root"}, node, hidden});
        put_entry("Lab", {{"h323", "lab"}, {"e164", "3"}, {"node", "north"}, node, hidden});
        put_entry("Basic", {{"pbx", "<user cfnr='10' dnd='true' colr='true'/>"},
                            {"pbx", "<pseudo type='config'/>"},
                            {"pbx", "<allow name='ben' ids='true'/>"},
                            hidden});
        put_entry("Anna", {{"h323", "anna"},
                           {"e164", "20"},
                           {"node", "lab"},
                           {"email", "a@example.com"},
                           {"pbx", "<user config='Basic' colr='false' busy-out='0'/>"},
                           {"pbx", "<presence c='tel:' n='in'/>"},
                           {"pbx", "<profile id='1' name='p'><c id='1' num='5'/></profile>"},
                           {"pbx", "<phone><a/></phone>"},
                           {"pbx", "<grp name='g'/>"}});
        put_entry("anton & co", {{"e164", "7*"}, {"node", "root"}});
    }

    std::string found(const user_search& search) {
        packet users("<all>");
        xml_search(users, pbx(), search, with_secrets::no);
        const stored_xml all(users.str() + "</all>");
        std::string names;
        for (const xml_body_element each : all.root().children())
            names += each.text_attribute("cn") + "=" + each.text_attribute("sort") + ";";
        return names;
    }
};

TEST_F(pbx_listings, show_a_user_in_each_view) {
    register_phone("anna");
    const std::string phone = shown("<reg/>");
    const size_t texts = phone.find("<ep ");
    const std::string endpoint = phone.substr(texts, phone.find("</reg>") - texts);
    EXPECT_EQ(phone,
              "<reg cn='Anna' guid='G' e164='7.3.20' h323='anna' prot='PBX0-VOIP' dev='anna'>" +
                  endpoint + "</reg>\r\n");
    EXPECT_EQ(shown("<user cn='Anna'/>"),
              "<user cn='Anna' guid='G' e164='20' h323='anna' email='a@example.com' node='lab' "
              "config='Basic' cfnr='10' busy-out='0' dnd='true' type='ep'>"
              "<presence c='tel:' s='open' n='in'/><device hw='anna'/><phone><a/></phone>"
              "<profile id='1' name='p'><c id='1' num='5'/></profile>"
              "<allows template='Basic'><allow name='ben' ids='true' online='true'/></allows>"
              "<grp name='g'/>" +
                  endpoint + "</user>\r\n");
    EXPECT_TRUE(
        shown("<user cn='A' config='true'/>")
            .starts_with("<user cn='Anna' guid='G' e164='7.3.20' h323='anna' node='lab' "
                         "config='Basic' busy-out='0' colr='false'>"
                         "<presence c='tel:' s='open' n='in'/><device hw='anna'/><phone/>"
                         "<profile id='1' name='p'/><grp name='g'/></user>\r\n<user cn='anton"));
    EXPECT_EQ(shown("<loc name='lab'/><loc local='true'/>"),
              "<loc name='lab' PBX='true' pbx='.' node='north' num='3' cn='Lab' guid='G'/>"
              "<loc name='.' local='true'><grp name='g'/></loc>");

    put_entry("Rooms", {{"pbx", "<pseudo type='conference'><mcu-device hw='mcu'/></pseudo>"}});
    EXPECT_HAS(shown("<user config='true'/>"), "<pseudo type='conference'/>");
}

TEST_F(pbx_listings, search_by_name_and_through_nodes_by_number) {
    EXPECT_EQ(found({.text = "AN", .sort = "e164"}), "Anna=7.3.20;anton & co=7*;");
    EXPECT_EQ(found({.text = "732", .sort = "pseudo/type"}), "North=loc;Lab=loc;Anna=;");
    EXPECT_EQ(found({.text = "7"}), "North=;Lab=;Anna=;anton & co=;");
    EXPECT_EQ(found({.text = "74"}), "North=;");
    put_entry("Zoe", {{"e164", "75"}}); // without a node
    EXPECT_EQ(found({.text = "75"}), "North=;Zoe=;");
    EXPECT_EQ(found({.location = ".", .group = "g", .sort = "hw-id"}), "Anna=anna;");
    EXPECT_EQ(found({.location = "south"}), "");
}

TEST_F(pbx_listings, the_phone_book) {
    const auto book = [&](const char* options) {
        admin.send(module_event_cmd{packet(lib_string("! xml-phonebook %s", options))});
        const std::string document = readable(admin.replies());
        EXPECT_TRUE(
            document.starts_with("<?xml version='1.0' encoding='utf-8' standalone='yes'?><"));
        return document.substr(55);
    };
    EXPECT_EQ(book("/node none"), "<phonebook><user cn='Anna' num='7320'/>"
                                  "<user cn='anton &amp; co' num='7*'/></phonebook>");
    EXPECT_TRUE(book("/node lab").starts_with("<phonebook node='lab'><user cn='Anna' num='20'/>"));
    EXPECT_EQ(book("/node l%61b"), book("/node lab"));
    EXPECT_TRUE(
        book("/type gsm")
            .ends_with(
                "<Settings><Pbx_000000><Ext_007320><FirstName/><LastName>Anna</LastName>"
                "<ShortName>anna</ShortName></Ext_007320></Pbx_000000></Settings></Document>"));
}

TEST_F(pbx_administration, a_call_is_listed_and_cleared) {
    const pbx_phone anna = add_phone("anna", "10"), ben = add_phone("ben", "11");
    const fake_call_ptr out = anna.dial("11"), in = ben.call();
    in->answer();
    out->send(sig_event_media_info{.recv = {.coder = coder::g711a}, .protocol = "SIP"});
    out->send(sig_event_media_info{.recv = {.coder = coder::g711a,
                                            .srtp = true,
                                            .round_trip = 65536,
                                            .jitter = 80,
                                            .packet_loss = 2}});
    const std::string media =
        "<media coder='G711A' flags='x' prot='SIP'><rtp rt='1000' jitter='10' loss='2'/></media>";
    const std::string no_media = "<media coder='-' flags=''/>";
    EXPECT_EQ(shown("<call/>"),
              "<call state='Connected' ch='true' conf='G' dir='&gt;&gt;'>"
              "<a-leg state='Connected' id='1' e164='10' h323='anna' dir='In' time='1'>" +
                  media + "</a-leg><b-leg e164='11' h323='ben'>" + no_media +
                  "</b-leg></call>"
                  "<call state='Connected' ch='true' conf='G' dir='&lt;&lt;'>"
                  "<a-leg state='Connected' id='2' e164='11' h323='ben' dir='Out' time='1'>" +
                  no_media + "</a-leg><b-leg e164='10' h323='anna'>" + media + "</b-leg></call>");

    packet listed;
    const guid wrong{0xff};
    EXPECT_FALSE(xml_call(listed, pbx(), 1, &wrong));
    const auto conference = guid_of_hex(stored_xml(listed.str()).root().attribute("conf"));
    EXPECT_TRUE(xml_call(listed, pbx(), 1, &conference.value()));
    serial_queue_run();
    EXPECT_TRUE(out->is_over() && in->is_over());
    EXPECT_EQ(shown("<call/>"), "");
}

} // namespace tarv_os
