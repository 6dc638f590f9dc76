#include "common/pbx/phone/phone_user_config.h"

#include "test/unit/kernel_answers.h"

namespace tarv_os {
namespace {

std::string as_user(const std::string& children) {
    return "<user>" + children + "</user>";
}

phone_user_config phone_with(const std::string& children) {
    phone_user_config config;
    config.load_text(as_user(children));
    return config;
}

void merge_into(phone_user_config& config, const std::string& children) {
    xml_io xml(as_user(children));
    ASSERT_TRUE(xml.decode());
    config.merge_xml(xml, 0);
}

// Every element, and every type of key with every attribute.
std::string whole_phone() {
    const std::string look = " label='L' icon='i' led='on' lamp='flicker' dly='5' ro='1'";
    const std::string party = " e164='12' h323='bob'";
    const std::string keys[] = {
        "<dial prepare='1' announce='0' dtmf='1' ctl='1'" + party + "/>",
        "<cf cfu='1'><state" + look + "><u nop='1'/><b" + party + "/><nr e164='3'/></state></cf>",
        "<lock" + look + "/>",
        "<ring-off" + look + " mode='m' type='t'/>",
        "<callwait" + look + "/>",
        "<clir" + look + "/>",
        "<headset" + look + " mode='x'/>",
        "<p" + party +
            " ex='x' ci-type='c' beep='3' hide='1' hide-rb='0' conn='1' ci='0'"
            " no-pick='1' pr='0' di='1'></p>",
        "<pickup" + look + " group='g' beep='2' hide='1'/>",
        "<unreg/>",
        "<reg" + look + " active='1'" + party +
            " gk-addr='a' gk-id='g' auth-name='n' gk-pwd='secret' coder='c' lcoder='l'"
            " prot='sips' stun='s' proxy='p'/>",
        "<switch" + party + " gk-addr='a' gk-id='g' prot='sip' disable='1'/>",
        "<hotdesk" + look + " pbx='1'/>",
        "<mwi led='off' label='M' icon='m'" + party + " dtmf='x' redir='1' ext='0' global='1'/>",
        "<transfer/>",
        "<redirect" + party + " act='1'/>",
        "<park" + party +
            " pos='2' beep='1' hide='1' trunk='0' push='1' pop='0' self='1'"
            " di='0'></park>",
        "<enable" + look + " id='0' active='1'/>",
        "<active id='2' disable='1' toggle='0'/>",
        "<group" + look + " name='n'/>",
        "<dir sel='s'/>",
        "<cond" + party + " toggle='1' di='0'><aon" + look +
            "/><moff label='o'/><mon led='blink'/></cond>",
        "<record" + look + " mode='m'" + party + "/>",
        "<presence" + look + "/>",
        "<prov dial='1' announce='0' ov='o'" + party + " c-e164='7' c-h323='carl'/>",
        "<toggle" + look + " e164-0='1' e164-1='2' pr='1'/>",
        "<message" + look + " dst='d' txt='&quot;&lt;&amp;&apos;&gt;'/>",
        "<spare/>",
    };
    std::string xml =
        "<pref callwait='once' clir='1' announce='0' rep-ann='1' rej-ann='0' intrude='1'"
        " autoconn='0' mute-ann='1' idle-ann='0'/><lang lang='eng' time='am-pm' tones='0'/>"
        "<loc cc='49' ac='711' ntp='0' itp='00' col='9' cor='8' pbx='&apos;/&gt;' len='3'/>"
        "<sig id='7' type='t' beat='1' vol='2' dur='3'/>"
        "<ring id='4' type='t' beat='1' vol='2' div='1' ext='0' e164='1' h323='a'/>"
        "<rec mode='manual' to='t' url='u' recv='1' ext='0' ac='1' fkey='0' e164='1' h323='a'/>"
        "<dnd mode='m' type='t' abs-txt='a'/><div id='2' e164='1' h323='a'/>"
        "<favs p='1' e1='2' e2='3'/>";
    int id = 0;
    for (const std::string& key : keys)
        xml += "<f id='" + std::to_string(id++) + "'" + look + ">" + key + "</f>";
    return xml + "<ldap id='3' enable='1' sort1st='0' raw='1' tls='0' page='1' scope='2' hold='3'"
                 " mode='vlv' addr='192.0.2.1' port='389' dn='d' pw='secret' base='b' obj='o'"
                 " vlv='v' sort='s' attr='a' phone='p' mail='m' detail='t'/>";
}

TEST(phone_config, all_values_survive_writing_loading_and_copying) {
    const std::string xml = as_user(whole_phone());
    phone_user_config config = phone_with(whole_phone());
    const phone_user_config copy = config;
    EXPECT_EQ(config.write_xml({.passwords = true}), xml);
    EXPECT_EQ(config.write_xml().find("secret"), std::string::npos);
    EXPECT_EQ(config.pref.callwait_code(), phone_preferences::call_waiting::once);
    EXPECT_EQ(config.lang.time_code(), phone_language::time_format::am_pm);
    EXPECT_EQ(config.rec.mode_code(), phone_recording::recording_mode::manual);
    EXPECT_EQ(config.ldap[3].mode_code(), phone_ldap_config::search_mode::vlv);
    EXPECT_EQ(config.ldap[0].mode_code(), phone_ldap_config::search_mode::basic);

    config.remove_text(xml, phone_removal::matching);
    EXPECT_EQ(config.write_xml(), "<user></user>");
    EXPECT_EQ(copy.write_xml({.passwords = true}), xml);
}

TEST(phone_config, loads_known_elements_and_ignores_others) {
    const std::pair<std::string, std::string> cases[] = {
        {"<PREF clir='true' CALLWAIT='x' foo='1' intrude=''/><foo/>", "<pref clir='1'/>"},
        {"<sig id='0x1' beat='300' vol='010'/>", "<sig id='1' beat='255' vol='8'/>"},
        {"<favs p='70000' e1='x'/>", "<favs p='65535'/>"},
        {"<sig id='8' beat='1'/><sig beat='1'/><ldap id='4' dn='d'/>", ""},
        {"<div id='0' e164='" + std::string(300, '1') + "'/>",
         "<div id='0' e164='" + std::string(253, '1') + "'/>"},
        {"<ldap id='1' port='1'/><ldap id='1' DN='d' pw='p'/>",
         "<ldap id='1' dn='d' pw='********'/>"},
        {"<f id='5'><Dial/></f><f id='2'><lock/></f>",
         "<f id='2'><lock/></f><f id='5'><dial/></f>"},
        {"<f id='3'><foo/></f><f id='4'/><f><lock/></f><f id='65536'><lock/></f>", ""},
        {"<f id='1'><cf><state label='a'/><x/><STATE><U e164='1'/></STATE><state/><state/>"
         "<state><u e164='5'/></state></cf></f>",
         "<f id='1'><cf><state><u e164='1'/></state></cf></f>"},
        {"<f id='1' led='red'><mwi/></f>", "<f id='1'><mwi/></f>"},
        {"<f id='1'><reg prot='SIPS'/></f>", "<f id='1'><reg prot='sips'/></f>"},
        {"<pref clir='1'/><pref", ""},
    };
    for (const auto& [given, written] : cases)
        EXPECT_EQ(phone_with(given).write_xml(), as_user(written)) << given;

    phone_user_config config;
    EXPECT_EQ(config.load_text(""), 0);
    EXPECT_EQ(config.load_text("<phone><pref clir='1'/></phone>"), 0);
    EXPECT_EQ(config.load_text("<Phone><pref clir='1' intrude='1'/></Phone>", "phone"), 2);
}

TEST(phone_config, writes_all_entries_or_values_on_request) {
    const phone_user_config config;
    const std::string entries = config.write_xml({.all_entries = true}, "phone");
    EXPECT_TRUE(entries.starts_with("<phone><sig id='0'/><sig id='1'/>")) << entries;
    EXPECT_TRUE(entries.ends_with("<div id='1'/><div id='2'/></phone>")) << entries;

    const std::string values = config.write_xml({.all_values = true});
    for (const char* part : {"<lang lang='' time='' tones='65535'/><sig id='0' type='' beat='0'",
                             "<favs p='0' e1='0' e2='0'/><ldap id='0' enable='0'", " pw='' "})
        EXPECT_NE(values.find(part), std::string::npos) << part;
}

TEST(phone_config, merges_and_removes) {
    const std::string lang = "<lang lang='eng' tones='3'/>", loc = "<loc cc='49' ac='711'/>",
                      divs = "<div id='0' e164='1'/><div id='1' e164='2'/>",
                      keys = "<f id='1' label='a'><lock/></f><f id='2'><spare/></f>",
                      ldap = "<ldap id='1' scope='1' pw='p'/>";
    const std::optional<phone_removal> merge, named = phone_removal::named,
                                              matching = phone_removal::matching;
    const struct {
        std::string before;
        std::optional<phone_removal> removal;
        std::string given, after;
    } cases[] = {
        {lang, merge, "<lang lang='' tones='4'/>", "<lang lang='eng' tones='4'/>"},
        {loc, merge, "<loc cc='1'/>", "<loc cc='1'/>"},
        {ldap, merge, "<ldap id='1' dn='d' pw='********'/>",
         "<ldap id='1' scope='1' dn='d' pw='p'/>"},
        {keys, merge, "<f id='1'><dir/></f>", "<f id='1'><dir/></f><f id='2'><spare/></f>"},
        {keys, merge, "<f/>", ""},
        {lang + loc + ldap, named, "<lang/><loc/><ldap id='1'/>", ""},
        {divs, named, "<div id='0'/><div id='3'/>", "<div id='1' e164='2'/>"},
        {divs + keys, named, "<div/><f id='1'/><f id='65538'/>", "<f id='2'><spare/></f>"},
        {lang, matching, "<lang lang='deu' tones='3'/>", "<lang lang='eng'/>"},
        {ldap, matching, "<ldap id='1' scope='1' pw='********'/>", "<ldap id='1' pw='p'/>"},
        {loc + keys, matching, "<loc cc='49'/><f id='1'><lock/></f><f/>", loc + keys},
    };
    for (const auto& c : cases) {
        phone_user_config config = phone_with(c.before);
        if (c.removal)
            config.remove_text(as_user(c.given), *c.removal);
        else
            merge_into(config, c.given);
        EXPECT_EQ(config.write_xml({.passwords = true}), as_user(c.after)) << c.given;
    }
}

TEST(phone_config, sets_a_value_by_its_path) {
    kernel_answers answers;
    const std::string before = "<div id='0' e164='1'/>";
    const struct {
        const char *path, *value;
        std::optional<std::string> after; // none if the change is refused
    } cases[] = {
        {"PREF.callwait", "once", "<pref callwait='once'/>" + before},
        {"loc.col", "0", "<loc col='0' cor='0'/>" + before},
        {"sig.7.vol", "3", "<sig id='7' vol='3'/>" + before},
        {"ring.2.filter", "group", "<ring id='2' div='1'/>" + before},
        {"div.0.e164", nullptr, ""},
        {"ldap.1.PORT", "70000", before + "<ldap id='1' port='4464'/>"},
        {"ldap.1.tls", nullptr, before + "<ldap id='1' tls='1'/>"},
        {"ldap.1.dn", nullptr, {}},
        {"ldap.4.dn", "d", {}},
        {"sig.vol", "3", {}},
        {"sig.1.id", "3", {}},
        {"f.1.label", "a", {}},
        {"pref", "1", {}},
        {"pref.clir", nullptr, {}},
        {"pref.foo", "1", {}},
    };
    for (const auto& c : cases) {
        phone_user_config config = phone_with(before);
        EXPECT_EQ(config.set_attribute(c.path, c.value), c.after.has_value()) << c.path;
        EXPECT_EQ(config.write_xml(), as_user(c.after.value_or(before))) << c.path;
    }
    EXPECT_TRUE(answers.debug.starts_with("load_pref_attr(foo,1) Unknown!")) << answers.debug;
}

TEST(phone_config, defaults_are_loaded_except_those_of_keys) {
    phone_user_config config = phone_with("<f id='1'><p ex='d' ci-type='x'/></f>");
    EXPECT_EQ(config.write_xml(), as_user("<f id='1'><p ex='d' ci-type='x'></p></f>"));
    config.apply_defaults(phone_second_directory::disabled, "a'b");
    EXPECT_EQ(config.write_xml({.passwords = true}),
              as_user("<pref callwait='dfl'/><lang lang='OEM_LANGUAGE' time='24h'/>"
                      "<rec mode='off' to='x'/><dnd mode='mute' type='any'/>"
                      "<f id='1'><p ci-type='x'></p></f>"
                      "<ldap id='0' enable='1'/><ldap id='1' enable='0'/>"
                      "<ldap id='2' enable='1' dn='ldap-guest' pw='a&apos;b'/>"
                      "<ldap id='3' enable='0'/>"));
}

} // namespace
} // namespace tarv_os
