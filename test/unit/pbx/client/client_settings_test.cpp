// Diversions, mobile phones, devices and registrations, as clients see and change them.
#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/md5.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/client/client_exchange.h"

using namespace tarv_os;

namespace {

// Anna has at least one setting of each kind, and access to a reporting application.
struct client_settings : testing::Test, client_rig {
    client_settings()
        : client_rig("/reporting-type remote-ap /reporting-host reports.example"
                     " /reporting-user viewer /reporting-pwd secret") {
        put_user("night", "", {"<pseudo type='bool'/>"});
        put_user("office", "",
                 {"<pseudo type='config'/>", "<phone><loc cc='49' ac='711' ntp='0' itp='00'/>"
                                             "<ring id='1' type='0' vol='5'/>"
                                             "<div id='1' e164='99'/></phone>"});
        add_account("anna", "10", "config='office' voicemail-num='80'",
                    {"<device hw='desk' text='My desk'/>",
                     "<fork e164='0170' mobility='gsm' hw='mobile'/>",
                     "<phone><ring id='1' vol='0'/><ldap id='1' pw='key'/></phone>"});
    }
    const std::string& stored_phone() const { return user("anna").record().phone; }
};

// Returns the update that lists the active diversions and the stored targets.
std::string diversions(const std::string& active, const std::string& kept) {
    const auto list = [](const std::string& name, const std::string& targets) {
        return targets.empty() ? "<" + name + "/>" : "<" + name + ">" + targets + "</" + name + ">";
    };
    return "<update-cfx>" + list("active", active) + list("preset", kept) + "</update-cfx>";
}

pbx_client_app::argument_list target(const char* first, const char* value, const char* number,
                                     const char* name = "") {
    return {{first, value}, {"number", number}, {"name", name}};
}

} // namespace

TEST_F(client_settings, a_login_shows_them) {
    EXPECT_EQ(
        pbx_client_app(*this, "anna").updates(),
        "<update-phone><loc cc='49' ac='711' ntp='0' itp='00'/></update-phone>"
        "<update-vm number='80'/>"
        "<update-reporting"
        " url='http://reports.example/apps/tarvelonics-reporting/zelko/zelko.fcgi'"
        " secure-url='https://reports.example/apps/tarvelonics-reporting/zelko/zelko.fcgi'"
        " remote-ajax='http://reports.example/apps/tarvelonics-reporting/zelko/remote_ajax.htm'"
        " secure-remote-ajax="
        "'https://reports.example/apps/tarvelonics-reporting/zelko/remote_ajax.htm'/>"
        "<update-profiles/>"
        "<update-devices><device hw='anna' text='anna'/><device hw='desk' text='My desk'/>"
        "<device hw='mobile' text='0170' mobile='true'/></update-devices>"
        "<update-cfx><active/><preset><cfb number='99'/></preset></update-cfx>"
        "<update-mobility><mobility hw='mobile' number='0170' active='true'/></update-mobility>"
        "<add-reg addr='192.0.2.9' port='5001' hw='anna'/><update-presence/>");
}

TEST_F(client_settings, follows_a_phone_that_gets_a_new_version_and_unregisters) {
    pbx_client_app anna(*this, "anna");
    std::ignore = anna.updates();
    const context_t phone = user("anna").registrations().first()->reference();
    stack().admit("anna", {.product = octets("Phone<", 6),
                           .verify = true,
                           .authenticated = true,
                           .refreshed = phone,
                           .version = octets("2.0", 3)});
    EXPECT_EQ(anna.updates(), "<update-reg-info addr='192.0.2.9' port='5001'>"
                              "<product text='Phone&lt;' version='2.0'/></update-reg-info>");
    stack().unregister(phone);
    EXPECT_EQ(anna.updates(), "<remove-reg addr='192.0.2.9' port='5001'/><update-presence/>");
}

TEST_F(client_settings, targets_of_diversions_are_stored_with_the_user) {
    pbx_client_app anna(*this, "anna");
    std::ignore = anna.updates();
    const std::string to_30 = "<cfnr number='30'/>", office = "<cfb number='99'/>",
                      to_bob = "<cfu number='20' name='b&lt;ob'/>";
    play(
        anna,
        {
            {"cfx-activate", {{"type", "cfu"}}, ""},
            {"cfx-update", target("type", "xyz", "20"), ""},
            {"cfx-update", target("type", "cfu", "20", "b<ob"), diversions("", to_bob + office)},
            {"cfx-update-activate", target("type", "cfnr", "30"),
             diversions(to_30, to_bob + office) + diversions(to_30, to_bob + office + to_30)},
            {"cfx-activate",
             {{"type", "cfu"}},
             diversions(to_bob + to_30, to_bob + office + to_30)},
            {"cfx-deactivate", {{"type", "cfu"}}, diversions(to_30, to_bob + office + to_30)},
            {"cfx-update-activate", target("type", "cfnr", ""), diversions(to_30, to_bob + office)},
        });
    EXPECT_EQ(stored_phone(), "<phone><ring id='1' vol='0'/><div id='0' e164='20' h323='b&lt;ob'/>"
                              "<ldap id='1' pw='key'/></phone>");
    EXPECT_HAS(pbx_client_app(*this, "anna").updates(), diversions(to_30, to_bob + office));

    play(anna, {{"cfx-update", target("type", "cfu", ""), diversions(to_30, office)}});
    EXPECT_EQ(stored_phone(), "<phone><ring id='1' vol='0'/><ldap id='1' pw='key'/></phone>");
    play(anna, {{"cfx-update-activate", // this number can't be called
                 target("type", "cfb", "x"), diversions(to_30, "<cfb number='x'/>")}});
}

TEST_F(client_settings, mobiles_are_switched_and_get_a_new_number) {
    pbx_client_app anna(*this, "anna");
    std::ignore = anna.updates();
    const auto mobile = [](const std::string& attributes) {
        return "<update-mobility><mobility hw='mobile'" + attributes + "/></update-mobility>";
    };
    play(anna,
         {
             {"mobility-deactivate", {{"hw", "mobile"}}, mobile(" number='0170'")},
             {"mobility-update", target("hw", "mobile", "+4930123"), mobile(" number='030123'")},
             {"mobility-activate", {{"hw", "mobile"}}, mobile(" number='030123' active='true'")},
             {"mobility-update", target("hw", "mobile", ""), mobile("")},
             {"mobility-update-activate", target("hw", "mobile", "", "bob"),
              mobile(" name='bob' active='true'")},
             {"mobility-deactivate", {{"hw", "desk"}}, ""},
         });
}

// The list of devices also has the mobile, but is sent only after a login.
TEST_F(client_settings, a_new_mobile_is_reported_alone) {
    pbx_client_app anna(*this, "anna");
    std::ignore = anna.updates();
    user("anna").rewrite([](user_record& record) {
        record.forks.push_back({.target = {"0171"}, .mobility = "mob", .hw = "second"});
        return true;
    });
    EXPECT_EQ(anna.updates(),
              "<update-mobility><mobility hw='mobile' number='0170' active='true'/>"
              "<mobility hw='second' number='0171' active='true'/></update-mobility>");
}

TEST_F(client_settings, rules_of_diversion_are_accepted_whole_or_not_at_all) {
    pbx_client_app anna(*this, "anna");
    const std::string booleans = "<bool name='night' value='false' reason='automatic'/>",
                      rules = "<cd type='cfu' bool='night' bool-not='true'><ep e164='+4930'/>"
                              "<src type='dont'><ep e164='0' ext='true'/></src></cd>"
                              "<cd type='cfb'><ep h323='Bob B.'/></cd>";
    const std::pair<const char*, std::string> lists[] = {
        {"/cd /type cfu /number +4930 /bool night /bool-not true /src-type dont"
         " /src /number 0 /ext true /src.end /src /number 1 /ext maybe /src.end /cd.end"
         " /cd /type cfb /name Bob%20B. /cd.end /cd /type xyz /number 1 /cd.end",
         rules},
        {"/cd /type cfu /number 1 /cd.end /type cfu", rules},
        {"/cd /type cfu /number 1 /src /type cfu /src.end /cd.end", rules},
        {"/cd /ext true /type cfu /number 1 /cd.end", rules},
        {"", ""},
    };
    for (const auto& [list, then] : lists) {
        EXPECT_EQ(anna.ask("cd-update", {{"diversions", list}}), "ok");
        std::ignore = anna.updates();
        play(anna, {{"cd-request", {}, "<cd-result>" + booleans + then + "</cd-result>"}});
    }
}

TEST(client_reporting, is_shown_at_its_host_and_gets_the_user_name) {
    const std::string zelko = "apps/tarvelonics-reporting/zelko/zelko.fcgi";
    const std::string call_list = "local-cf";
    for (const auto& [type, page] : {std::pair{std::string("local-ap"), "192.0.2.8/" + zelko},
                                     {"remote-ap", "reports.example/" + zelko},
                                     {call_list, "reports.example/CDR0/CALL-LIST/auth.xml"}}) {
        client_rig rig(lib_string("/reporting-type %s /reporting-host reports.example"
                                  " /reporting-user viewer /reporting-pwd secret",
                                  type));
        rig.vars.create("DHCP", "LINUX/IP", -1, std::string_view("192.0.2.8"));
        rig.add_account("anna", "10");
        pbx_client_app anna(rig, "anna");
        EXPECT_HAS(
            anna.updates(),
            lib_string("<update-reporting url='http://%s' secure-url='https://%s'", page, page));

        const auto proof = digest_of<sha1>(
            type == call_list
                ? lib_string("call-list:viewer:secret:%H:42", rig.user("anna").record().guid)
                : lib_string("%H:anna:42", digest_of<md5>("viewer:reporting:secret")));
        const std::string key = anna.keys.secret(anna.keys.client_nonce, anna.poll_number());
        play(anna, {{"reporting-auth-request",
                     {{"challenge", "42"}},
                     lib_string("<reporting-auth-result challenge='42' encrypted='%H'/>",
                                rc4(proof, key))}});
    }
}
