#include "common/pbx/client/directory/pbx_client_ldap_config.h"
#include "common/pbx/phone/phone_settings.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/protocol/ldap/ldap_event.h"
#include "common/voip/fty_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/client_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

using field = directory_query::field;

TEST(pbx_client_directory, searches_for_each_word_in_the_right_attributes) {
    const phone_ldap_config plain{.attr = "cn"}, person{.obj = "person"},
        own{.obj = "(a=b)", .attr = "cn,,sn", .phone = "tel:D,:@", .mail = "m"};
    constexpr auto internal = directory_kind::internal, external = directory_kind::external;
    const struct {
        directory_kind kind;
        const phone_ldap_config& settings;
        directory_query query;
        const char* filter;
    } cases[] = {
        {internal, plain, {field::names, "w x"}, "(&(cn=w x*))"},
        {internal, person, {field::names, "w"}, "(&(objectClass=person)(cn=w*))"},
        {internal, plain, {field::any, "123"}, "(&(|(cn=123*)(h323=123)(e164=123)))"},
        {external, {}, {field::names, "w1 w2"}, "(&(sn=w1*)(givenName=w2*))"},
        {external, {}, {field::names, "a b c d"}, "(&(sn=a*)(givenName=b*)(company=c d*))"},
        {external,
         own,
         {field::any, "a 1"},
         "(&(a=b)(|(cn=a*)(sn=a*)(m=a))(|(cn=1*)(sn=1*)(m=1)(tel=1)))"},
        {external, own, {field::number, "1", {"2", "3"}}, "(&(a=b)(|(tel=2)(tel=3)(tel=1)))"},
        {internal, plain, {field::number, "1"}, "(|(e164=1))"},
        {external, {}, {field::any, "a"}, "(&(|(sn=a*)(givenName=a*)(company=a*)))"},
        {external, {}, {field::names, "  "}, ""},
        {internal, plain, {field::names, " "}, ""},
        {external, {}, {field::any, "    "}, ""},
        {external, {}, {field::any, ""}, ""},
    };
    for (const auto& [kind, settings, query, filter] : cases)
        EXPECT_EQ(pbx_client_ldap_config(kind, settings, "PBX0").filter(query), filter);
}

// The external directory is another naming context on the same device.
class pbx_client_search : public testing::Test, public client_rig {
protected:
    pbx_client_search() {
        book_.partner = pbx().links().directory->create_conn({.user = &book_});
        book_.send(ldap_event_bind{.dn = "cn=BOOK"});
        put("b", {{"sn", "bob"}, {"telephoneNumber", "+49 (30) 1/23"}, {"mobile", "0171"}});
        put("c", {{"sn", "Boc"},
                  {"givenName", "A&B"},
                  {"mail", "c@c.example"},
                  {"zip", "1<2"},
                  {"city", "X"},
                  {"street", "S 1"}});
        put_user("Bob", "20");
        put_user("north", "7", {"<pseudo type='loc' esc='0'/>"});
        put_entry("Bobby", {{"e164", "30"}, {"node", "north"}, {"pbx", "<user/>"}});
        put_entry("Bo-hidden", {{"e164", "40"}, {"hide", "true"}, {"pbx", "<user/>"}});
    }
    void put(const char* cn, const std::vector<ldap_attribute>& attributes) {
        ldap_mods mods;
        for (const auto& [name, value] : attributes)
            mods.push_back({.name = name, .value = value});
        book_.send(ldap_event_add{.dn = ldap_dn_of(cn), .mods = mods});
    }
    std::string search(pbx_client_app& client, const char* text, const char* type = "") {
        std::ignore = client.updates();
        EXPECT_EQ(client.ask("dirsearch-request", {{"filter", text}, {"type", type}}), "ok");
        return client.updates();
    }

    static constexpr char phone[] =
        "<phone><ldap id='2' dn='cn=BOOK' attr='sn,givenName' mail='mail' "
        "detail='street,zip city'/></phone>";
    event_recorder<> book_;
};

TEST_F(pbx_client_search, merges_both_directories_and_omits_hidden_users) {
    add_account("anna", "10", {}, {phone});
    pbx_client_app anna(*this, "anna");
    const std::string bob = "<dial type='int' name='Bob'/><dial type='int' number='20'/>",
                      bobby = "<result name='Bobby'><dial type='int' number='730'/></result>",
                      in_book = "<dial type='ext' description='D' number='+4930123'/>"
                                "<dial type='ext' description='M' number='0171'/>";
    EXPECT_EQ(search(anna, "bo"),
              "<dirsearch-result><result name='Bob'>" + bob + in_book + "</result>" + bobby +
                  "<result name='Boc A&amp;B'><dial type='ext' name='c@c.example'/>"
                  "<detail text='S 1'/><detail text='1&lt;2 X'/></result></dirsearch-result>");
    EXPECT_EQ(search(anna, "bo", "int"), "<dirsearch-result><result name='Bob'>" + bob +
                                             "</result>" + bobby + "</dirsearch-result>");
    EXPECT_EQ(search(anna, "*bb", "int"), "<dirsearch-result>" + bobby + "</dirsearch-result>");
    EXPECT_HAS(search(anna, "*", "int"), "<result name='Bobby'>");
    EXPECT_LACKS(search(anna, "*", "int"), "hidden");
    for (const char* text : {"nobody", "x)(cn=*", "\\", " "})
        EXPECT_EQ(search(anna, text), "<dirsearch-result/>") << text;
    EXPECT_EQ(search(anna, std::string(128, '*').c_str()), "<dirsearch-result/>");

    // Clients show numbers as their user must dial them. Carl is in another node.
    add_account("carl", "31");
    put_entry("carl", {{"node", "north"}});
    pbx_client_app carl(*this, "carl");
    EXPECT_EQ(search(carl, "bob", "int"),
              "<dirsearch-result><result name='Bob'><dial type='int' name='Bob'/>"
              "<dial type='int' number='020'/></result><result name='Bobby'>"
              "<dial type='int' number='0730'/></result></dirsearch-result>");
    put_entry("north", {{"node", "root"}}); // Bob is in no node, so not below the root
    EXPECT_HAS(search(carl, "bob", "int"), "number='20'");
}

// An administrator of this PBX writes the configuration, but others may own the other directories.
TEST_F(pbx_client_search, never_shows_the_settings_of_users_of_another_pbx) {
    put("dora", {{"pbx", "<user pwd='1'/>"}, {"e164", "40"}});
    for (const char* settings :
         {"id='1' base='BOOK' attr='cn,pbx'", "id='1' base='BOOK' obj='(pbx=*pwd=*)'",
          "id='2' dn='cn=BOOK' attr='cn' detail='pbx *'"}) {
        add_account("anna", "10", {}, {lib_string("<phone><ldap %s/></phone>", settings)});
        pbx_client_app anna(*this, "anna");
        EXPECT_LACKS(search(anna, "dora"), "pwd") << settings;
        EXPECT_EQ(str::contains(search(anna, "dora"), "dora"), !str::contains(settings, "obj"))
            << settings;
    }
}

TEST_F(pbx_client_search, runs_one_search_and_then_only_the_last_waiting_one) {
    add_account("anna", "10", {}, {phone});
    pbx_client_app anna(*this, "anna");
    std::ignore = anna.updates();
    client_signature signature = anna.keys;
    signature.client_nonce = anna.keys.server_nonce;
    uint32_t number = 42; // number of the first request after the login
    for (const char* text : {"bobb", "nobody", "boc"}) {
        const std::string words = lib_string("dirsearch-request:%s:", text);
        anna.send(anna.partner,
                  module_event_cmd{
                      .data = packet(lib_string(
                          "CLIENT pbx-client-message /message dirsearch-request /session %u /seq "
                          "%u /filter %s /digest %s",
                          signature.session, number, text,
                          lib_string("%.20H", signature.of_reply(number, words))))});
        ++number;
    }
    const std::string heard = anna.updates();
    const size_t first = heard.find("<dirsearch-result><result name='Bobby'>"),
                 second = heard.find("<dirsearch-result><result name='Boc A&amp;B'>");
    EXPECT_LT(first, second) << heard;
    EXPECT_NE(second, heard.npos) << heard;
    EXPECT_EQ(heard.find("<dirsearch-result/>"), heard.npos) << heard;
}

TEST_F(pbx_client_search, works_without_a_server_that_is_down) {
    add_account("anna", "10", {}, {"<phone><ldap id='2' addr='192.0.2.1'/></phone>"});
    pbx_client_app anna(*this, "anna");
    for (int i = 0; i < 2; ++i) { // each search tries the server again
        EXPECT_HAS(search(anna, "bo"), "<result name='Bobby'>");
        EXPECT_EQ(search(anna, "bo", "ext"), "<dirsearch-result/>");
    }
}

TEST_F(pbx_client_search, finds_the_name_of_a_caller_by_number) {
    const pbx_phone phone_of_anna = add_account("anna", "10", {}, {phone}),
                    phone_of_carl = add_phone("carl", "31");
    const pbx_phone line = add_phone("line", "0", {"<user type='gw'/>"});
    pbx_client_app anna(*this, "anna");
    std::ignore = anna.updates();
    const fake_call_ptr out = line.dial("10", "0171"), in = phone_of_anna.call();
    in->answer();
    EXPECT_HAS(anna.updates(), "number='0171' name='bob'");
    out->transfer_to("31");
    phone_of_carl.call()->answer();
    EXPECT_HAS(anna.updates(), "number='31' name='carl'");
}

// SIP providers write "+4989777", other lines 089777 or 004989777.
TEST_F(pbx_client_search, finds_the_name_of_an_outside_caller_in_each_form_of_the_number) {
    // The server finds this entry, too, because the search allows anything between Dora's digits.
    put("a", {{"sn", "cleo"}, {"telephoneNumber", "+49897747"}});
    put("d", {{"sn", "dora"}, {"telephoneNumber", "+4989777"}});
    put("e", {{"sn", "emil"}, {"telephoneNumber", "+49 (0)89 778"}});
    put("f", {{"sn", "fay"}, {"telephoneNumber", "+225 07 12345678"}}); // dialled with its 0
    const pbx_phone phone_of_anna =
        add_account("anna", "10", {},
                    {"<phone><ldap id='2' dn='cn=BOOK' attr='sn,givenName'/>"
                     "<loc cc='49' ac='30' ntp='0' itp='00' col='0'/></phone>"});
    const pbx_phone line = add_phone("line", "0", {"<pseudo type='trunk'/>"});
    pbx_client_app anna(*this, "anna");
    const std::pair<const char*, const char*> callers[] = {{"089777", "dora"},
                                                           {"004989777", "dora"},
                                                           {"+4989777", "dora"},
                                                           {"089778", "emil"},
                                                           {"+2250712345678", "fay"}};
    for (const auto& [number, name] : callers) {
        std::ignore = anna.updates();
        const fake_call_ptr out = line.dial("10", number);
        phone_of_anna.call()->answer();
        EXPECT_HAS(anna.updates(), lib_string("name='%s'", name)) << number;
        out->hang_up();
    }
}

} // namespace tarv_os
