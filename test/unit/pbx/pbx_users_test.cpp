// PBX users as stored in the directory, and the numbers that reach them.
#include "common/pbx/admin/object_change.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/pbx_bool.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_object.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_profiles.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/rig/pbx_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// root: 0 trunk, 012 fax, 20 anna, 7 north (9 leads back)
// north: 20 nina, 205 nora, 3 lab (no way back)     lab: 20 leo     the local location: 40 lisa
struct numbering_rig : pbx_rig {
    explicit numbering_rig(const std::string& options = {}) : pbx_rig(options) {
        put("trunk", "0", "root", "<user type='gw'/>");
        put("fax", "012", "root");
        put("anna", "20", "root");
        put("north", "7", "root", "<pseudo type='loc' esc='9'/>");
        put("nina", "20", "north");
        put("nora", "205", "north");
        put("lab", "3", "north", "<pseudo type='loc'/>");
        put("leo", "20", "lab");
        put("lisa", "40", "");
        put_entry("anna", {{"email", "boss;anna@mail.example"}});
    }
    void put(const char* name, const char* number, const char* node, const char* pbx = "<user/>") {
        put_entry(name, {{"h323", name}, {"e164", number}, {"node", node}, {"pbx", pbx}});
    }
    std::string reached(const char* by, const char* dialled) {
        const sig_party target = sig_party::from_text(dialled);
        const pbx_destination found =
            pbx().numbers().find(user(by).node(), target.number, target.name);
        if (!found)
            return found.result == pbx_destination::outcome::incomplete ? "incomplete" : "unknown";
        return found.object->cn() + (found.rest.empty() ? "" : "+" + found.rest);
    }
};

TEST(pbx_number_plan, finds_objects) {
    numbering_rig rig;
    const struct {
        const char *by, *dialled, *reached;
    } cases[] = {
        {"anna", "20", "anna"},
        {"anna", "2", "incomplete"},
        {"anna", "201", "unknown"},
        {"anna", "5", "unknown"},
        {"anna", "0", "trunk"},
        {"anna", "01", "trunk+1"},
        {"anna", "012", "fax"},
        {"anna", "0123", "trunk+123"},
        {"anna", "7", "incomplete"},
        {"anna", "720", "nina"},
        {"anna", "7320", "leo"},
        {"anna", "78", "unknown"},
        {"anna", "40", "lisa"},
        {"nina", "20", "nina"},
        {"nina", "205", "nora"},
        {"nina", "9", "incomplete"},
        {"nina", "920", "anna"},
        {"nina", "9044", "trunk+44"},
        {"nina", "044", "trunk+44"},
        {"nina", "9720", "nina"},
        {"leo", "720", "nina"},
        {"lisa", "20", "anna"},
        {"leo", "NINA", "nina"},
        {"leo", "nina@PBX.example", "nina"},
        {"leo", "boss", "anna"},
        {"leo", "anna@mail.example", "anna"},
        {"leo", "nina@other.example", "unknown"},
        {"leo", "_UNKNOWN_", "unknown"},
    };
    for (const auto& [by, dialled, reached] : cases)
        EXPECT_EQ(rig.reached(by, dialled), reached) << by << " dials " << dialled;
}

TEST(pbx_number_plan, finds_the_digits_to_dial_for_a_user) {
    numbering_rig rig;
    number_plan& numbers = rig.pbx().numbers();
    const struct {
        const char *by, *called, *digits;
    } cases[] = {{"anna", "leo", "7320"}, {"nina", "leo", "320"}, {"nina", "anna", "920"},
                 {"nina", "nora", "205"}, {"leo", "nina", "720"}, {"nina", "lisa", "40"},
                 {"lisa", "nora", "7205"}};
    for (const auto& [by, called, digits] : cases) {
        EXPECT_EQ(numbers.as_dialled(rig.user(called), rig.user(by).node()).digits(), digits);
        EXPECT_EQ(rig.reached(by, digits), called);
    }
    // Nina has dialled a number that only another PBX knows.
    const party_number elsewhere = party_number::from_text("930");
    EXPECT_EQ(numbers.redialled(elsewhere, rig.user("nina").node(), numbers.root()).digits(), "30");
    EXPECT_EQ(numbers.node_prefix(rig.user("leo").node(), "."), "7.3.");
    EXPECT_EQ(number_plan::new_e164(numbers.root(), "20"), "21");

    std::string in_order;
    for (const pbx_user* next = numbers.find_user_by_number("1", number_plan::search::this_or_next);
         next; next = numbers.find_user_by_number(numbers.from_root(*next).digits(),
                                                  number_plan::search::next))
        in_order += next->cn() + " ";
    EXPECT_EQ(in_order, "anna lisa north nina nora lab leo ");
}

// Otherwise a detour through a node would lead past number filters.
TEST(pbx_number_plan, escape_digits_are_only_for_users_of_their_node) {
    numbering_rig rig("/loc north");
    rig.put("north", "7", "root", "<pseudo type='loc' esc='0'/>");
    EXPECT_EQ(rig.reached("nina", "00123"), "trunk+123");
    EXPECT_EQ(rig.reached("anna", "00123"), "trunk+0123");
    EXPECT_EQ(rig.reached("anna", "700123"), "unknown");
    rig.delete_entry("north");
    EXPECT_EQ(rig.reached("nina", "00123"), "trunk+0123");
}

TEST(pbx_number_plan, survives_nodes_that_contain_each_other) {
    numbering_rig rig;
    rig.put("north", "7", "lab", "<pseudo type='loc' esc='3'/>");
    EXPECT_EQ(rig.reached("nina", "3720"), "nina");
    EXPECT_EQ(rig.reached("nina", "37373737373737373737373737373737"), "unknown");
    EXPECT_EQ(rig.pbx().numbers().from_root(rig.user("leo")).digits(), "20");
}

TEST(pbx_number_plan, and_filters_set_the_causes_of_calls) {
    struct night_switch final : pbx_bool_api {
        bool value() const override { return on; }
        bool_reason reason() const override { return bool_reason::manual; }
        bool on = false;
    } night;
    pbx_rig rig;
    const named_ref<pbx_bool> switched = rig.pbx().booleans().get("night");
    switched->define(&night);
    rig.put_entry(
        "_ADMIN_",
        {{"pbx", "<filter name='national'><dest e164='000' next='nok'/>"
                 "<dest e164='0' next='nok' bool='night'/><dest e164='21' next='nok'/></filter>"}});
    rig.put_user("staff", "", {"<user filter='national'/>", "<pseudo type='config'/>"});
    const pbx_phone anna = rig.add_phone("anna", "10", {"<user config='staff'/>"});
    const pbx_phone boss = rig.add_phone("boss", "21", {"<user config='staff' filter=''/>"});
    rig.add_phone("trunk", "0", {"<user type='gw'/>"});
    rig.put_user("absent", "30");

    const struct {
        const pbx_phone& by;
        const char* dialled;
        bool at_night;
        int cause; // cause of the refusal; -1: the call rings
    } cases[] = {{anna, "0301", false, -1}, {anna, "00044", false, 52}, {anna, "0301", true, 52},
                 {boss, "00044", true, -1}, {anna, "21", false, 52},    {anna, "boss", false, 52},
                 {anna, "55", false, 1},    {anna, "nobody", false, 1}, {anna, "3", false, 28},
                 {anna, "", false, 28},     {anna, "301", false, 1},    {anna, "30", false, 20}};
    for (const auto& [by, dialled, at_night, cause] : cases) {
        night.on = at_night;
        const fake_call_ptr call = by.dial(dialled);
        EXPECT_EQ(call->cause(), cause) << dialled;
        call->hang_up();
    }
}

TEST(pbx_location_type, builds_its_element_from_options) {
    const char* const options[] = {"/no-resp.h323",    "%64esk", "/esc",      "1234567890",
                                   "/incomplete.e164", "4",      "/dialtone", "/prefix-ntl",
                                   "/prefix-intl",     "00"};
    const std::string element =
        "<pseudo type=\"loc\" esc=\"123456\" dialtone=\"true\" prefix-intl=\"00\">"
        "<incomplete e164=\"4\"/><no-resp h323=\"desk\"/></pseudo>";
    text error;
    EXPECT_EQ(pbx_pseudo_handler::find("loc")->type_xml(options, error).str(), element);

    pbx_rig rig;
    rig.put_user("north", "7", {element});
    xml_io stored;
    stored.add_attrib(stored.add_tag(xml_io::none, "pseudo"), "type", "loc");
    rig.user("north").pseudo()->config_xml(stored, 0);
    EXPECT_EQ(stored.encode().str(), element);
}

struct user_news final : pbx_user_info,
                         pbx_group_connector_info,
                         pbx_user_profile_info,
                         pbx_user_config_info {
    void user_added(pbx_user* user) override { note("+" + (user ? user->cn() : "")); }
    void user_changed(pbx_user&, change) override {}
    void user_removed(pbx_user& user) override { note("-" + user.cn()); }
    void group_connector_added(pbx_connector_api&, const leg_start& start) override {
        note(start.to_endpoint ? "+called" : "+calling");
    }
    void group_connector_deleted(pbx_connector_api&) override { note("-call"); }
    void profile_added(uint16_t id) override { note(lib_string("+profile%u", id)); }
    void profile_changed(uint16_t id) override { note(lib_string("profile%u", id)); }
    void profile_removed(uint16_t id) override { note(lib_string("-profile%u", id)); }
    void contact_added(uint16_t, uint16_t id) override { note(lib_string("+contact%u", id)); }
    void contact_changed(uint16_t, uint16_t id) override { note(lib_string("contact%u", id)); }
    void contact_removed(uint16_t, uint16_t id) override { note(lib_string("-contact%u", id)); }
    void config_changed() override { note("config"); }

    void note(const std::string& what) { notes += (notes.empty() ? "" : " ") + what; }
    std::string heard() { return std::exchange(notes, {}); }
    std::string notes;
};

TEST(pbx_users, a_shared_number_or_name_belongs_to_the_first_user_until_released) {
    pbx_rig rig("/gk-domain");
    const user_table& users = rig.pbx().users();
    rig.put_entry(
        "first",
        {{"h323", "anna"}, {"e164", "10"}, {"hw-id", "desk"}, {"email", "boss@pbx.example"}});
    rig.put_entry("second",
                  {{"h323", "Anna"}, {"e164", "10"}, {"hw-id", "desk"}, {"email", "boss;own"}});
    rig.put_entry("third", {{"e164", "10"}});
    rig.put_entry("fourth", {{"e164", "10"}, {"node", "north"}});

    const user_identity& second = rig.user("second").identity();
    EXPECT_EQ(second.fault(), "duplicate h323(Anna)");
    EXPECT_FALSE(second.address().is_set());
    EXPECT_TRUE(second.devices().empty());
    EXPECT_EQ(second.emails(), std::vector<std::string>{"own"});
    EXPECT_EQ(rig.user("third").identity().fault(), "duplicate number(10)");
    EXPECT_EQ(rig.user("fourth").identity().fault(), "");

    rig.delete_entry("second"); // numbers and names of other users stay
    EXPECT_EQ(users.find_user_by_device("desk"), &rig.user("first"));
    EXPECT_EQ(rig.pbx().numbers().find_user_by_number("10"), &rig.user("first"));
    rig.put_entry("zoe", {{"h323", "ANNA"}, {"hw-id", "desk"}, {"email", "boss"}});
    user_news zoe;
    rig.user("zoe").add_config_info(zoe);
    rig.delete_entry("first");
    const pbx_user *third = &rig.user("third"), *heiress = &rig.user("zoe");
    EXPECT_EQ(rig.pbx().numbers().find_user_by_number("10"), third);
    EXPECT_EQ(third->identity().fault(), "");
    EXPECT_EQ(users.find_user_by_h323("anna"), heiress);
    EXPECT_EQ(users.find_user_by_device("desk"), heiress);
    EXPECT_EQ(users.find_user_by_email("boss"), heiress);
    EXPECT_EQ(zoe.heard(), "config");

    // Dora and the third user swap their numbers, one after the other.
    rig.put_user("dora", "20");
    rig.put_entry("third", {{"e164", "20"}});
    EXPECT_EQ(rig.pbx().numbers().find_user_by_number("10"), nullptr);
    rig.put_entry("dora", {{"e164", "10"}});
    EXPECT_EQ(rig.pbx().numbers().find_user_by_number("10"), &rig.user("dora"));
    EXPECT_EQ(rig.pbx().numbers().find_user_by_number("20"), third);
}

TEST(pbx_users, see_the_calls_of_groups_in_which_they_are_active) {
    const std::string active = "<grp name='sales' mode='active'/>", passive = "<grp name='sales'/>";
    pbx_rig rig;
    rig.put_user("anna", "10", {active});
    rig.add_phone("bob", "20", {passive});
    rig.put_user("out", "30", {"<grp name='sales' mode='active' dyn='out'/>"});
    const fake_call_ptr call = rig.add_phone("carl", "40").dial("20");

    user_news anna, bob;
    rig.user("anna").peers().add_user_info(anna);
    rig.user("anna").peers().add_group_connector_info(anna);
    rig.user("bob").peers().add_user_info(bob);
    EXPECT_EQ(anna.heard(), "+bob +anna + +called");
    EXPECT_EQ(bob.heard(), "+bob +");

    rig.put_user("carl", "40", {active});
    EXPECT_EQ(anna.heard(), "+carl +calling");
    rig.put_user("anna", "10", {passive});
    EXPECT_EQ(anna.heard(), "-bob -call -carl -call");
    EXPECT_TRUE(rig.user("carl").peers().watches(rig.user("anna")));

    rig.put_user("bob", "20", {active});
    EXPECT_EQ(bob.heard(), "+anna +carl");
    rig.delete_entry("anna");
    EXPECT_EQ(bob.heard(), "-anna");
    EXPECT_EQ(anna.heard(), "-anna");
}

TEST(pbx_users, see_the_calls_of_at_most_2048_others) {
    pbx_rig rig;
    rig.put_user("anna", "10", {"<grp name='all' mode='active'/>"});
    for (int i = 0; i <= 2048; ++i)
        rig.put_user(lib_string("user%i", i), "", {"<grp name='all'/>"});
    const group_peers& anna = rig.user("anna").peers();
    EXPECT_EQ(anna.watched().size(), 2048u);
    EXPECT_FALSE(anna.watches(rig.user("user2048")));

    // This user has left the group, so another one fits in.
    rig.put_user("user0", "", {"<grp name='all' dyn='out'/>"});
    rig.put_user("anna", "10", {"<grp name='all' mode='active'/>", "<grp name='board'/>"});
    EXPECT_EQ(anna.watched().size(), 2048u);
    EXPECT_TRUE(anna.watches(rig.user("user2048")));
}

TEST(pbx_users, follow_their_templates) {
    pbx_rig rig;
    rig.put_user("anna", "10", {"<user config='staff'/>"});
    user_news anna;
    rig.user("anna").add_config_info(anna);
    const user_settings& settings = rig.user("anna").settings();

    rig.put_user("staff", "", {"<user config='all'/>", "<pseudo type='config'/>"});
    rig.put_user("all", "", {"<user cfnr='7'/>", "<pseudo type='config'/>"});
    EXPECT_EQ(settings.cfnr, 7u);
    rig.delete_entry("staff");
    EXPECT_EQ(settings.cfnr, std::nullopt);
    EXPECT_EQ(anna.heard(), "config config config");
}

TEST(pbx_users, lose_no_overlapping_changes) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    pbx_user& user = rig.user("anna");
    user_news anna;
    user.profiles().add_info(anna);

    user_record renamed = user.record(); // a change by an administrator, which is still pending
    renamed.cn = "Anna B.";
    ldap_mods mods = renamed.write(&user.record());
    mods.push_back({ldap_mod_op::replace, "guid", {renamed.guid.begin(), renamed.guid.end()}});
    bool applied = false;
    rig.pbx().store().write({.request = ldap_event_tarv_add_replace{ldap_dn_of(renamed.cn), mods},
                             .cn = renamed.cn,
                             .user = renamed,
                             .applied = [&](bool ok) { applied = ok; }});

    const uint16_t profile = user.profiles().add_profile("work");
    user.profiles().contact_command(
        packet("<add_contact profile='1' name='bob' presence='true'/>"));
    user.profiles().add_contact(profile, {.num = "30"});
    user.profiles().contact_command(packet("<update_contact profile='1' id='2' num='31'/>"));
    user.profiles().contact_command(packet("<delete_contact profile='1' id='1'/>"));
    user.profiles().contact_command(packet("<update_profile id='1' name='office'/>"));
    user.profiles().contact_command(packet("<delete_profile id='1'"));
    EXPECT_EQ(anna.heard(), "+profile1 +contact1 +contact2 contact2 -contact1 profile1");

    serial_queue_run();
    EXPECT_TRUE(applied);
    EXPECT_EQ(anna.heard(), "");
    rig.put_entry("Anna B.", {{"dn", "read again"}});
    EXPECT_EQ(&rig.user("Anna B."), &user);
    EXPECT_EQ(user.record().profiles,
              (std::vector<profile_record>{{1, "office", {{.id = 2, .num = "31"}}}}));
    EXPECT_EQ(rig.pbx().users().find_user_by_cn("anna"), nullptr);
}

TEST(pbx_users, keep_devices_that_a_change_of_their_own_adds) {
    pbx_rig rig;
    rig.put_user("anna", "10", {"<user/>", "<device hw='desk'/>"});
    rig.user("anna").rewrite([](user_record& record) {
        record.devices.push_back({.hw = "home"});
        return true;
    });
    serial_queue_run();
    for (const char* device : {"anna", "desk", "home"})
        EXPECT_EQ(rig.pbx().users().find_user_by_device(device), &rig.user("anna")) << device;
}

// While an administrator's change is being read, Anna adds a profile, and an observer adds a
// contact to this profile.
TEST(pbx_users, keep_changes_made_while_older_ones_are_read) {
    struct observer final : pbx_user_profile_info {
        explicit observer(pbx_user& user) : user(user) {}
        void profile_added(uint16_t id) override { user.profiles().add_contact(id, {.num = "20"}); }
        pbx_user& user;
    };
    pbx_rig rig;
    rig.put_user("anna", "10");
    pbx_user& user = rig.user("anna");
    observer adds_contact(user);
    user_news anna;
    user.profiles().add_info(anna);
    user.profiles().add_info(adds_contact);

    user_record named = user.record();
    named.dn = "Anna B.";
    rig.pbx().store().write(
        {.request = ldap_event_tarv_add_replace{ldap_dn_of("anna"), named.write(&user.record())},
         .cn = "anna",
         .user = named,
         .answered = [&](uint32_t) { user.profiles().add_profile("work"); }});
    serial_queue_run();
    EXPECT_EQ(anna.heard(), "+profile1 +contact1");
    EXPECT_EQ(user.record().dn, "Anna B.");
    EXPECT_EQ(user.record().profiles,
              (std::vector<profile_record>{{1, "work", {{.id = 1, .num = "20"}}}}));
}

// The directory assigns the guid of a new user, so the record that it reports differs from the one
// that was written.
TEST(pbx_users, keep_changes_made_while_a_new_user_is_read) {
    pbx_rig rig;
    user_news anna;
    const user_record created{.cn = "anna"};
    rig.pbx().store().write(
        {.request = ldap_event_tarv_add_replace{ldap_dn_of("anna"), created.write(nullptr)},
         .cn = "anna",
         .user = created,
         .answered = [&](uint32_t) {
             rig.user("anna").profiles().add_info(anna);
             rig.user("anna").profiles().add_profile("work");
         }});
    serial_queue_run();
    EXPECT_EQ(anna.heard(), "+profile1");
}

// Another administrator still uses Anna's old name, so that change fails.
TEST(pbx_users, get_their_new_name_if_a_later_change_fails) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    pbx_admin_client other(rig);
    object_modify(rig.pbx(), nullptr, {.object = rig.user("anna").record().guid, .cn = "Anna B."});
    EXPECT_NE(other.command("<add-attrib><user cn='anna'><grp name='sales'/></user></add-attrib>"),
              "<ok/>\r\n");
    EXPECT_TRUE(rig.pbx().users().find_user_by_cn("Anna B."));
}

TEST(pbx_users, stay_deleted_despite_later_changes) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    rig.pbx().store().write({.request = ldap_event_delete{.dn = ldap_dn_of("anna")}, .cn = "anna"});
    rig.user("anna").profiles().add_profile("work");
    serial_queue_run();
    EXPECT_EQ(rig.pbx().users().find_user_by_cn("anna"), nullptr);
}

TEST(pbx_users, can_have_the_last_name_of_a_user_being_deleted) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    const guid anna = rig.user("anna").record().guid;
    user_record renamed = rig.user("anna").record();
    renamed.cn = "bob";
    const char* refused = nullptr;
    rig.pbx().store().write(
        {.request = ldap_event_tarv_add_replace{ldap_dn_of("bob"), {renamed.guid_mod()}},
         .cn = "bob",
         .user = renamed,
         .answered = [&](uint32_t) {
             refused = object_modify(rig.pbx(), nullptr, {.object = anna, .cn = "carl"});
         }});
    EXPECT_EQ(object_delete(rig.pbx(), nullptr, anna), nullptr);
    EXPECT_EQ(object_modify(rig.pbx(), nullptr, {.cn = "bob", .text = "new"}), nullptr);
    serial_queue_run();
    EXPECT_STREQ(refused, "Invalid GUID");
    EXPECT_EQ(rig.user("bob").record().text, "new");
    EXPECT_EQ(rig.pbx().users().find_user_by_cn("carl"), nullptr);
}

TEST(pbx_users, forget_locations_without_a_registration) {
    pbx_rig rig;
    rig.add_phone("north", "7", {"<pseudo type='loc'/>"});
    rig.put_entry("anna", {{"rep", "north"}, {"rep", "south"}, {"phys", "west"}});
    run_for(29999);
    rig.put_entry("anna", {{"dn", "Anna"}});
    EXPECT_EQ(rig.user("anna").record().rep.size(), 2u);
    run_for(1);
    EXPECT_EQ(rig.user("anna").record().rep, std::vector<std::string>{"north"});
    EXPECT_TRUE(rig.user("anna").record().phys.empty());
}

} // namespace
