#include "common/pbx/record/object_update.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/record/record_merge.h"
#include "common/pbx/record/record_xml.h"
#include "test/unit/no_script.h"
#include "test/unit/rig/ldap_rig.h"

namespace tarv_os {

// A user with every field, and with values that the PBX doesn't know, in the format and order in
// which the PBX writes them.
static const std::vector<ldap_attribute> full_user{
    {"dn", "Anna <Berg>"},
    {"h323", "anna"},
    {"e164", "10"},
    {"hw-id", "020000000001"},
    {"email", ".;a@example.com;berg"},
    {"loc", "north"},
    {"node", "lab"},
    {"hide", "true"},
    {"pbx",
     R"(<user type="gw" filter="" cd-filter="inland" rej-ext="true" no-disc="false" )"
     R"(dnd="true" phone-config="true" phone-discard-config="true" colr="true" )"
     R"(voicemail-name="vm" voicemail-num="99" uc="u" fake="100" text="&quot;A&amp;B&quot;" )"
     R"(url="http://example.com/" cfnr="2000" busy-out="0" local="true" gi="sales" )"
     R"(pwd="000102030405060708090a0b0c0d0e0f1011121314151617" admin="cf-grp" )"
     R"(admin-node="lab" admin-pbx="north" critical="true" no-dev="true" config="a,b" )"
     R"(busy-in="3"/>)"},
    {"pbx", "<pseudo type='unheard-of'> <x/></pseudo>"},
    {"pbx", R"(<grp name="sales" mode="active" dyn="out"/>)"},
    {"pbx", R"(<cd type="cfnr" bool="night" bool-not="true"><ep e164="11" h323="ben"/>)"
            R"(<src type="dont"><ep e164="0" ext="true"/><ep ext="false"/></src></cd>)"},
    {"pbx", R"(<fork e164="0171" h323="m" mobility="mob" bool="day" bool-not="true" delay="5" )"
            R"(hw="cell" off="true" cw="true" min="1" max="9" gsm="true"/>)"},
    {"pbx", R"(<profile id="1" name="work"><c id="2" name="ben" num="11" dsp="Ben" ext="tel" )"
            R"(pr="true" di="true"/><c id="3"/></profile>)"},
    {"pbx", R"(<allow name="sales" grp="true" act="true" dialog="true" ids="true" _online="true" )"
            R"(otf="true" note="true"/>)"},
    {"pbx", R"(<allow name="ben"/>)"},
    {"pbx", "<gw name='dect' ipei='1'/>"},
    {"pbx", "no XML at all"},
    {"pbx", R"(<device hw="desk" text="Desk" admin="true" tls="true" no-mob="true" )"
            R"(no-filter="true"><reg voip="SIP0" prim="192.0.2.1" alt="192.0.2.2" mr="true" )"
            R"(coder="G711A" gk-id="carrier.example"/></device>)"},
    {"pbx", R"(<presence c="tel:" s="closed" a="lunch" n="back at two"/>)"},
    {"pbx",
     R"(<wakeup h="7" m="0" s="5" name="clock" num="88" retry="2" mult="true" bool="day"/>)"},
    {"pbx", "<phone><ldap id='1'/></phone>"},
    {"phys", "south"},
    {"rep", "north"},
    {"rep", "south"},
};

static std::vector<ldap_attribute> attributes_of(const ldap_mods& mods) {
    std::vector<ldap_attribute> attributes;
    for (const ldap_mod& mod : mods)
        attributes.push_back({mod.name, mod.value});
    return attributes;
}

TEST(user_records, pass_through_the_directory_unchanged_and_can_be_renamed_and_cleared) {
    no_script script;
    started_directory directory("LDAPDIR0");
    directory_user pbx(directory, "PBX0");
    pbx.put("Anna", full_user);
    const user_record anna = user_record::read(pbx.entry("Anna"));
    const auto written = attributes_of(anna.write(&anna));
    ASSERT_EQ(written.size(), full_user.size());
    for (size_t i = 0; i < written.size(); ++i)
        EXPECT_EQ(written[i].name + '=' + written[i].value,
                  full_user[i].name + '=' + full_user[i].value);
    EXPECT_EQ(anna.allows.at(0).rights, 0x37u);
    EXPECT_EQ(anna.allows.at(1).rights, pbx_right::online);

    const auto store = [&](const user_record& record) {
        auto attributes = attributes_of(record.write(&anna));
        attributes.push_back({"guid", {anna.guid.begin(), anna.guid.end()}});
        pbx.put(record.cn, attributes);
        EXPECT_EQ(pbx.names(), record.cn);
        return user_record::read(pbx.entry(record.cn));
    };
    user_record renamed = anna;
    renamed.cn = "Anna \"B\"";
    EXPECT_TRUE(store(renamed) == renamed);
    const user_record emptied{renamed.cn, anna.guid};
    EXPECT_TRUE(store(emptied) == emptied);
}

// An administrator saves the user while somebody else adds an e-mail address.
TEST(user_records, are_merged_with_a_change_made_at_the_same_time) {
    const user_record before, written = user_record::read({"", full_user});
    user_record now, merged = written;
    now.emails = {"own"};
    merged.emails.insert(merged.emails.begin(), "own");
    const ldap_entry stored{"", attributes_of(now.write(nullptr))};
    ldap_mods mods;
    EXPECT_EQ(merge_of(&before, written).renew(&stored, mods), ldap_result::success);
    EXPECT_TRUE(user_record::read({"", attributes_of(mods)}) == merged);
}

TEST(user_records, hold_a_thousand_contacts) {
    user_record user{.profiles = {{1, "all"}}};
    for (uint16_t id = 1; id <= 1000; ++id)
        user.profiles[0].contacts.push_back({id, "name", "1", "Name", {}, true, true});
    EXPECT_TRUE(user_record::read({"", attributes_of(user.write(nullptr))}) == user);
}

TEST(user_records, inherit_from_the_last_template_first_and_two_levels_deep) {
    const std::map<std::string, user_record> templates{
        {"a", {.settings = {.filter = "a", .cfnr = 10, .uc = "a"}}},
        {"b", {.settings = {.filter = "b", .dnd = true}, .config = "c"}},
        {"c", {.settings = {.filter = "c", .uc = "c"}, .config = "d"}},
        {"d", {.settings = {.colr = true}}}};
    const template_finder find = [&](const std::string& name) {
        return templates.contains(name) ? &templates.at(name) : nullptr;
    };
    user_record user{.settings = {.dnd = false}, .config = "a, missing,b"};
    EXPECT_TRUE((effective_settings(user, find) ==
                 user_settings{.filter = "b", .cfnr = 10, .dnd = false, .uc = "c"}));

    const pbx_object_update change{.settings = {.filter = "", .cfnr = 10, .rej_ext = false}};
    change.apply_to(user, inherited_settings(user, find));
    EXPECT_TRUE((user.settings == user_settings{.filter = "", .dnd = false}));
}

TEST(user_records, diversions_apply_to_their_callers) {
    const std::tuple<const char*, const char*, bool, bool> cases[] = {
        {"", "12", false, true},
        {"<src type='do'><ep e164='1'/></src>", "12", false, true},
        {"<src type='do'><ep e164='13'/><ep h323='BEN'/></src>", "ben", false, true},
        {"<src type='do'><ep e164='13'/><ep h323='ben'/></src>", "12", false, false},
        {"<src type='do'><ep ext='true'/></src>", "12", false, false},
        {"<src type='dont'><ep ext='true'/></src>", "12", true, false},
        {"<src type='dont'><ep e164='13'/></src>", "12", true, true},
    };
    for (const auto& [sources, caller, external, applies] : cases) {
        const stored_xml xml(lib_string("<cd type='cfu'>%s</cd>", sources));
        EXPECT_EQ(read_record<diversion_record>(xml.root())
                      .applies_to(sig_party::from_text(caller), external),
                  applies)
            << sources;
    }
}

TEST(number_filters, check_numbers) {
    const stored_xml xml(R"(<all>
        <filter name="inland">
            <dest e164="0" next="nok"/><dest e164="00" next="ok"/>
            <dest e164="9.x" next="nok"/><dest e164="91" next="ok"/>
            <dest e164="8?1" next="nok"/><dest e164="80"/>
            <dest e164="7" next="nok" bool="night"/><dest e164="6" next="nok" bool="night" bool-not="true"/>
            <dest e164="5" next="line"/><dest e164="5" next="nok"/><dest e164="5" next="ok"/>
            <dest e164="4" next="a-name-too-long-for-one"/>
        </filter>
        <filter name="line"><dest e164="1" next="ok"/><dest next="loop"/></filter>
        <filter name="loop"><dest next="line"/><dest next="undefined"/></filter>
        <filter name="nothing"><dest next=""/></filter></all>)");
    admin_record admin;
    for (const xml_body_element filter : xml.root().children())
        admin.read_child(filter);
    filter_table filters([](const std::string&) { return true; });
    filters.define(admin.filters);

    const std::tuple<const char*, const char*, bool> cases[] = {
        {"inland", "0044", true}, {"inland", "08", false},  {"inland", "0", true},
        {"inland", "91", true},   {"inland", "912", false}, {"inland", "851", false},
        {"inland", "852", true},  {"inland", "70", false},  {"inland", "60", true},
        {"inland", "51", true},   {"inland", "52", false},  {"inland", "40", false},
        {"nothing", "1", false},  {"nothing", "", true},    {"nothing", "R", false},
        {"inland", "R", true},    {"missing", "0", true},
    };
    for (const auto& [filter, number, allowed] : cases)
        EXPECT_EQ(filters.allows(filter, party_number::from_text(number)), allowed)
            << filter << ' ' << number;

    // Filters that are written and read again must stay the same.
    const std::vector<filter_record> ordered = filters.records();
    EXPECT_EQ(ordered.back().name, "undefined");
    filters.define(
        admin_record::read({"", attributes_of(admin_record{.filters = ordered}.write())}).filters);
    EXPECT_TRUE(filters.records() == ordered);

    const filter_table::filter_ref of_a_user = filters.acquire("inland");
    filters.define({});
    EXPECT_TRUE(filters.records() == std::vector{filter_record{"inland"}});
}

// A PBX that hasn't read its entry yet may create a key. All users' passwords need the old one.
TEST(admin_records, keep_the_key_that_a_writer_has_not_read) {
    const admin_record stored{.secrets = {.pwd = {{1}}, .key = {{2}}}};
    const admin_record written{.secrets = {.pwd = {{3}}, .key = {{4}}}};
    const ldap_entry now{"", attributes_of(stored.write())};
    ldap_mods mods;
    EXPECT_EQ(merge_of(admin_record(), written).renew(&now, mods), ldap_result::unavailable);
    EXPECT_EQ(merge_of(stored, written).renew(&now, mods), ldap_result::success);
}

} // namespace tarv_os
