#include "common/protocol/ldap/ldap_api.h"
#include "common/protocol/ldap/ldap_event.h"
#include "test/unit/script_run.h"

namespace tarv_os {

// Searches for an entry, and writes the result under another name.
class ldap_copier final : public tested_module {
public:
    explicit ldap_copier(arguments args)
        : tested_module(args),
          connection_(modman::find_interface<ldapapi>(args[1])->create_conn({.user = this})) {
        send(*connection_, ldap_event_search{.filter = "(cn=a)", .context = 16});
    }

private:
    void serial_event(serial*, event& e) override {
        const auto* found = e.as<ldap_event_search_result>();
        ldap_event_tarv_add_replace copy{"cn=b"};
        for (const auto& [name, value] : found->entries.at(0).attributes)
            copy.mods.push_back({ldap_mod_op::replace, name, value});
        if (found->context == 16)
            send(*connection_, std::move(copy));
    }

    ldap_conn* connection_;
};
static module_of<ldap_copier> ldap_copier_kind("ldap_copier");

TEST(ldap_double, checks_searches_and_writes) {
    const std::string started = start("test_ldaprep LDAP") + start("ldap_copier COPIER LDAP");
    const std::string connected = started + "<chk obj='LDAP'><create_conn ret='c'/></chk>";
    const auto search = [&](const std::string& attributes) {
        return connected + "<chk obj='c'><ev><ldap_search " + attributes + "/></ev></chk>";
    };
    const auto write = [&](const std::string& dn, const std::string& second,
                           const std::string& e164 = "12") {
        return search("context='$>s'") +
               "<exe obj='c'><ev><ldap_search_result context='$s'><objs><obj dn='cn=a'>"
               "<attrib name='dn'>A</attrib><attrib>lost</attrib><attrib name='e164'>" +
               e164 +
               "</attrib></obj></objs></ldap_search_result></ev></exe>"
               "<chk obj='c'><ev><ldap_tarv_add_replace " +
               dn +
               "><mods>"
               "<mod op='LDAP_MOD_REPLACE' name='dn'>A</mod>" +
               second + "</mods></ldap_tarv_add_replace></ev></chk>";
    };
    const char* failed = "event compare failed";
    const std::string long_value(1000, '1');
    expect_runs({
        {started, "chk failed", "create_conn"},
        {search("base='x' scope='2'"), "", ""},
        {search("filter='(cn=b)'"), failed, "filter missmatch"},
        {search("") + "<exe obj='c'><ev><ldap_search_result context='17'><objs><obj/></objs>"
                      "</ldap_search_result></ev></exe><chk obj='c'/>",
         "exe expected", "this answers no request"},
        {write("dn='cn=b'", "<mod op='2' name='e164' type='bin'>3132</mod>"), "", ""},
        // Other types than "bin" are ignored.
        {write("", "<mod op='2' name='e164' type='hex'>12</mod>"), "", ""},
        {write("dn='cn=c'", "<mod op='2' name='e164'>12</mod>"), failed, "dn dismatch"},
        {write("", "<mod op='2' name='e164'>13</mod>"), failed, "event 2 mods:"},
        {write("", "<mod op='2' name='e164' type='hex'>3132</mod>"), failed, "write \"bin\""},
        {write("", "<mod op='0' name='e164'>12</mod>"), failed, "mod op dismatch: 0"},
        {write("", "<mod op='2' name='h323'>12</mod>"), failed, "mod type dismatch: h323"},
        {write("", ""), failed, "mods length dismatch"},
        {write("", "<mod op='2' name='e164'>12</mod><mod op='2' name='h323'>a</mod>"), failed,
         "mods length dismatch"},
        {write("", "", "&lt;grp name='a'>"), failed, "this is no XML: <grp name='a'>"},
        {write("", "<mod op='2' name='e164'>" + long_value + "3</mod>", long_value + "2"), failed,
         "event 2 mods:"},
    });
    const script_run guid(search("context='$>s'") +
                          "<exe obj='c'><ev><ldap_search_result context='$s'><objs><obj>"
                          "<attrib name='guid' type='bin'>3c61</attrib>"
                          "</obj></objs></ldap_search_result></ev></exe>");
    EXPECT_EQ(guid.report.find("no XML"), guid.report.npos) << guid.report;
}

} // namespace tarv_os
