// The PBX and the DECT user database change the same entries of one directory at the same time.
// Each starts from the version that it has read.
#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_users_rig.h"
#include "test/unit/rig/dect/users_admin_client.h"

#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/object_change.h"
#include "common/pbx/record/record_merge.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

class shared_entries : public testing::TestWithParam<bool>, public dect_users_rig {
protected:
    // Makes a change by the PBX and one by the DECT user database before the directory has received
    // either. The test parameter selects the order.
    template <class A, class B>
    void cross(A of_pbx, B of_dect) {
        if (GetParam())
            of_pbx();
        of_dect();
        if (!GetParam())
            of_pbx();
        run_for(1);
    }
    const char* modify(const pbx_object_update& update) {
        return object_modify(pbx(), nullptr, update);
    }
    const char* save(const submitted_user& wanted, std::string_view number = {}) {
        return users().context().writer.save(wanted, number.empty() ? nullptr : &user(number),
                                             user_writer::number_check::on,
                                             [&](bool ok) { ended += ok ? "+" : "-"; });
    }
    pbx_user& at_pbx(const char* cn) { return started_pbx::user(cn); }
    using dect_users_rig::user;

    std::string ended;
};

INSTANTIATE_TEST_SUITE_P(either, shared_entries, testing::Bool(), [](const auto& order) {
    return std::string(order.param ? "pbx_first" : "dect_first");
});

} // namespace

TEST_P(shared_entries, keep_the_changes_of_both_modules) {
    put_user("Anna", "10",
             {"<user cfnr=\"20\"/>", "<grp name=\"sales\"/>", "<grp name=\"night\"/>",
              "<gw name=\"DECT\" ipei=\"000010000001\" subs=\"01\"/>"});
    const guid anna = at_pbx("Anna").record().guid;
    cross(
        [&] {
            modify({.object = anna, .text = "desk", .groups = {{{.name = "sales"}}}});
            modify({.object = anna, .h323 = "anna.smith"}); // based on the pending change
        },
        [&] {
            // This form also contains the fields that haven't changed.
            save({.dn = "Anna Smith", .h323 = "Anna", .admin = "cf-grp"}, "10");
            users().handsets().store_handset_fc("000010000001", "cw");
        });
    EXPECT_EQ(entry("Anna").value("dn"), "Anna Smith");
    EXPECT_EQ(entry("Anna").value("h323"), "anna.smith");
    std::vector<std::string> values = entry("Anna").values("pbx");
    EXPECT_HAS(values[0], "text=\"desk\"");
    EXPECT_HAS(values[0], "admin=\"cf-grp\"");
    std::ranges::sort(values);
    values.pop_back(); // <user>
    EXPECT_EQ(values, (std::vector<std::string>{
                          "<device hw=\"Anna\"/>", "<grp name=\"sales\"/>",
                          "<gw name=\"DECT\" ipei=\"000010000001\" subs=\"01\" fc=\"cw\"/>"}));
    EXPECT_EQ(at_pbx("Anna").record().dn, "Anna Smith");
    EXPECT_EQ(user("10").address.h323.utf8(), "anna.smith");
    EXPECT_EQ(ended, "+");
}

// A change based on an old record, written after another module has changed the same list and
// settings.
TEST_P(shared_entries, keep_single_settings_and_one_version_of_each_part) {
    put_user("Anna", "10", {"<user/>"});
    const user_record before = at_pbx("Anna").record();
    modify({.object = before.guid,
            .settings = {.cfnr = 20},
            .devices = {{{.hw = "desk", .text = "older"}, {.hw = "hall"}}}});
    run_for(1);
    user_record written = before;
    written.settings.dnd = true;
    written.devices = {{.hw = "desk", .text = "newer"}};
    const ldap_entry now = entry("Anna");
    ldap_mods mods;
    EXPECT_EQ(merge_of(&before, written).renew(&now, mods), ldap_result::success);
    std::string all;
    for (const ldap_mod& mod : mods)
        all += mod.value;
    for (const char* kept : {"cfnr=\"20\"", "dnd=\"true\"", "hall", "newer"})
        EXPECT_HAS(all, kept);
    EXPECT_LACKS(all, "older");
}

TEST_P(shared_entries, are_changed_even_if_renamed_at_the_same_time) {
    put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"01\"");
    put_dect_user("Ben", "20", "");
    const guid anna = at_pbx("Anna").record().guid, ben = at_pbx("Ben").record().guid;
    cross(
        [&] {
            modify({.object = anna, .cn = "Anna Smith"});
            modify({.object = ben, .text = "desk"});
        },
        [&] {
            users().handsets().store_handset_fc("000010000001", "cw");
            save({.cn = "Ben Smith", .guid = lib_string("%H", ben)});
        });
    EXPECT_TRUE(entry("Anna").attributes.empty());
    EXPECT_HAS(entry("Anna Smith").values("pbx").back(), "fc=\"cw\"");
    EXPECT_EQ(at_pbx("Anna Smith").record().guid, anna);
    EXPECT_TRUE(entry("Ben").attributes.empty());
    EXPECT_EQ(at_pbx("Ben Smith").record().text, "desk");
    EXPECT_EQ(user("20").address.cn, "Ben Smith");
}

TEST_P(shared_entries, stay_deleted) {
    put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"01\"");
    put_dect_user("Ben", "20", "");
    const guid anna = at_pbx("Anna").record().guid, ben = at_pbx("Ben").record().guid;
    cross(
        [&] {
            object_delete(pbx(), nullptr, anna);
            modify({.object = ben, .text = "desk"});
        },
        [&] {
            save({.dn = "Anna Smith"}, "10");
            users().context().writer.remove(ben, {});
        });
    EXPECT_EQ(ended, GetParam() ? "-" : "+");
    for (const char* name : {"Anna", "Ben"}) {
        EXPECT_TRUE(entry(name).attributes.empty()) << name;
        EXPECT_FALSE(pbx().users().find_user_by_cn(name)) << name;
    }
}

TEST_P(shared_entries, are_deleted_even_if_renamed_at_the_same_time) {
    put_dect_user("Anna", "10", "");
    const guid anna = at_pbx("Anna").record().guid;
    cross([&] { object_delete(pbx(), nullptr, anna); },
          [&] { save({.cn = "Anna Smith", .guid = lib_string("%H", anna)}); });
    EXPECT_TRUE(entry("Anna Smith").attributes.empty());
    EXPECT_FALSE(pbx().users().find_user_by_cn("Anna Smith"));
}

TEST_P(shared_entries, belong_to_the_module_that_creates_them_first) {
    cross([&] { modify({.cn = "Anna", .text = "of the PBX"}); },
          [&] { save({.cn = "Anna", .handsets = {{"<gw name=\"DECT\"/>"}}}); });
    EXPECT_EQ(ended, GetParam() ? "-" : "+");
    EXPECT_EQ(entry("Anna").values("pbx").size(), 1u);
}

// Neither the filters and password of the PBX nor the settings of the DECT system may get lost.
TEST_P(shared_entries, of_the_systems_are_kept_whole_too) {
    set_passwords(pbx(), nullptr, {.password = "first"});
    run_for(1);
    const guid system = at_pbx("DECT").record().guid;
    cross(
        [&] {
            set_passwords(pbx(), nullptr, {.filters = {{{.name = "local"}}}});
            modify({.object = system, .groups = {{{.name = "sales"}}}});
        },
        [&] {
            users().context().secrets.set_password("second");
            users().context().system.set_sys_id("17");
        });
    EXPECT_EQ(users().admin_password(), "second");
    EXPECT_EQ(pbx().store().admin().filters.size(), 1u);
    const std::vector<std::string> values = entry("DECT").values("pbx");
    EXPECT_TRUE(std::ranges::count(values, "<grp name=\"sales\"/>"));
    EXPECT_TRUE(std::ranges::any_of(
        values, [](const std::string& value) { return str::contains(value, "sys-id=\"17\""); }));
}

TEST(pbx_changes_under_way, keep_numbers_and_names_unique) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    rig.put_user("ben", "20");
    const guid anna = rig.user("anna").record().guid;
    const auto modify = [&](const pbx_object_update& update) {
        return object_modify(rig.pbx(), nullptr, update);
    };
    const pbx_object_update wanted{
        .object = anna, .h323 = "smith", .e164 = "30", .hw_id = "desk", .email = "a@example.com"};
    ASSERT_EQ(modify(wanted), nullptr);
    const std::pair<pbx_object_update, const char*> cases[] = {
        {{.cn = "eve", .e164 = "30"}, "Duplicate Number"},
        {{.cn = "eve", .h323 = "Smith"}, "Duplicate Name"},
        {{.cn = "eve", .h323 = "desk"}, "Conflict with Device Name"},
        {{.cn = "eve", .devices = {{{.hw = "smith"}}}}, "Device conflicts with Name"},
        {{.cn = "eve", .hw_id = "desk"}, "Duplicate Device"},
        {{.cn = "eve", .email = "A@example.com"}, "Duplicate email"},
        {{.cn = "lab", .e164 = "30", .node = "lab"}, nullptr}, // another node has its own numbers
        {wanted, nullptr},
    };
    for (const auto& [update, error] : cases)
        EXPECT_STREQ(modify(update), error);
}

TEST(dectusers_changes_under_way, keep_numbers_and_names_unique) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "");
    const auto save = [&](const submitted_user& wanted) {
        return rig.users().context().writer.save(wanted, nullptr, user_writer::number_check::on,
                                                 [](bool) {});
    };
    const submitted_user wanted{
        .cn = "Anna Smith", .guid = lib_string("%H", rig.user("10").guid), .e164 = "30"};
    ASSERT_EQ(save(wanted), nullptr);
    EXPECT_STREQ(save({.cn = "Eve", .e164 = "30"}), "Duplicate Number");
    EXPECT_STREQ(save({.cn = "anna smith"}), "Long Name already exists");
    EXPECT_EQ(save(wanted), nullptr);
    run_for(1);
    EXPECT_EQ(save({.cn = "Anna"}), nullptr);
    rig.delete_entry("Anna Smith");
    EXPECT_EQ(save({.cn = "Anna Smith", .e164 = "30"}), nullptr);
}

// A new subscription applies only after it has been read back from the directory, so changes made
// before that still contain the old subscription.
TEST(dectusers_changes_under_way, keep_each_others_part_of_a_handset) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" ac=\"12\"");
    users_admin_client client(rig.users());
    const octets key("\1", 1);
    rig.users().radio_message(
        users_subscription{.ipei = "000010000001", .login = true, .subscription = key}, 0);
    rig.users().handsets().store_handset_fc("000010000001", "cw");
    client.command("submit-user /save OK /gw.fc cw /gw.ac 34 /gw.ipei 000010000001 /gw.end /guid " +
                   lib_string("%H", rig.user("10").guid));
    run_for(1);
    const std::optional<gw_value> gw = gw_value::read(rig.entry("Anna").values("pbx").back());
    ASSERT_TRUE(gw);
    EXPECT_EQ(gw->subs, "01");
    EXPECT_EQ(gw->fc, "cw");
    EXPECT_EQ(gw->ac, "34");
    EXPECT_EQ(rig.user("10").handset->subscription, key);
}

TEST(dectusers_changes_under_way, an_old_page_keeps_the_new_subscription_of_a_handset) {
    dect_users_rig rig;
    rig.put_dect_user("Anna", "10", "ipei=\"000010000001\" subs=\"02\" ciph=\"03\" cki=\"0001\"");
    users_admin_client client(rig.users());
    client.command("submit-user /save OK /dn A /gw.ipei 000010000001 /gw.subs 01 /gw.end /guid " +
                   lib_string("%H", rig.user("10").guid));
    const dectuser& anna = rig.user("10");
    EXPECT_EQ(anna.address.dn, "A");
    EXPECT_EQ(anna.handset->subscription, octets("\2", 1));
    EXPECT_EQ(anna.handset->cki, "0001");
}

} // namespace tarv_os
