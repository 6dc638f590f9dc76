#include "common/protocol/ldap/ldap_filter.h"
#include "test/unit/no_script.h"
#include "test/unit/rig/ldap_rig.h"

namespace tarv_os {

TEST(ldap_filters, select_entries) {
    const ldap_entry entry{"",
                           {{"cn", "Änne (*) Berg"}, {"usn", "10"}, {"rep", "a"}, {"rep", "b"}}};
    std::string deep = "(rep=a)";
    for (int i = 1; i < ldap_filter::max_depth; ++i)
        deep = "(&" + deep + ")";
    const std::pair<std::string, const char*> cases[] = {
        {"(CN=" + ldap_filter_escape("äNNE (*) berg") + ")", "match"},
        {"(cn=" + ldap_filter_escape("Änne*") + ")", "no match"},
        {"(cn=" + ldap_filter_escape_keep_wildcards("änne (*") + ")", "match"},
        {"(cn=*nn*\\2a*g)", "match"},
        {"(cn=*berg*erg)", "no match"},
        {"(cn=**)", "match"},
        {"(dn=*)", "no match"},
        {"(objectClass=*)", "match"},
        {"(rep=b)", "match"},
        {"(usn>=9)", "match"},
        {"(usn<=9)", "no match"},
        {"(&(rep=a)(|(rep=c)(!(dn=*))))", "match"},
        {"(&(rep=a)(rep=c))", "no match"},
        {deep, "match"},
        {"(&" + deep + ")", "broken"},
        {"", "broken"},
        {"cn=*", "broken"},
        {"(cn=*", "broken"},
        {"(cn=*))", "broken"},
        {"(=a)", "broken"},
        {"(cn=\\2)", "broken"},
        {"(cn=a(b)", "broken"},
        {"(usn>=1*)", "broken"},
        {"(!(cn=a)(cn=b))", "broken"},
    };
    for (const auto& [source, expected] : cases) {
        const auto filter = ldap_filter::parse(source);
        EXPECT_STREQ(!filter                  ? "broken"
                     : filter->matches(entry) ? "match"
                                              : "no match",
                     expected)
            << source;
    }
}

class ldap_directory : public testing::Test {
protected:
    no_script script;
    started_directory directory{"LDAPDIR0"};
    directory_user pbx{directory, "PBX0"};

    uint32_t modify(const char* dn, ldap_mods mods) {
        return pbx.request<ldap_event_modify_result>(ldap_event_modify{dn, std::move(mods)}).result;
    }
};

TEST_F(ldap_directory, contexts_are_separate_and_instances_share_them) {
    started_directory second("LDAPREP0");
    directory_user same(second, "PBX0"), other(directory, "PBX1"), guest(directory);
    pbx.put("Anna");
    other.put("Ben");
    EXPECT_EQ(same.names(), "Anna");
    EXPECT_EQ(guest.bind("ldap-guest", "secret"), 49u);
    EXPECT_EQ(guest.names(), "");
    EXPECT_EQ(guest.put("Eve"), 49u);

    pbx.tell(ldap_event_ctl{ldap_event_ctl::delete_context, "PBX1"});
    EXPECT_EQ(other.names() + "/" + pbx.names(), "/Anna");
    EXPECT_EQ(pbx.request<ldap_event_disconnected>(ldap_event_unbind{}).reason, 0u);
}

TEST_F(ldap_directory, names_of_entries) {
    ASSERT_EQ(pbx.put("A \"B\", \\C"), 0u);
    pbx.put("PBX1");
    const std::pair<const char*, uint32_t> cases[] = {
        {R"(cn="A \"B\", \\C")", 0},
        {R"(CN=A \22B\"\, \\C, cn="PBX0")", 0},
        {R"(cn="a \"B\", \\C")", 32},
        {"cn=PBX1,cn=PBX2", 34},
        {R"(cn="PBX1)", 34},
        {R"(cn="PBX1"x)", 34},
        {"cn=PBX1\\", 34},
        {"cn=", 34},
        {"", 34},
    };
    for (const auto& [dn, result] : cases)
        EXPECT_EQ(modify(dn, {}), result) << dn;
}

TEST_F(ldap_directory, a_write_is_applied_completely_or_not_at_all) {
    using enum ldap_mod_op;
    const ldap_event_add anna{"cn=Anna", {{add, "pbx", "1"}, {add, "pbx", "2"}, {add, "dn", "A"}}};
    EXPECT_EQ(pbx.request<ldap_event_add_result>(anna).result, 0u);
    EXPECT_EQ(pbx.request<ldap_event_add_result>(anna).result, 68u);
    EXPECT_EQ(modify("cn=Anna", {{remove, "pbx", "1"}, {add, "pbx", "3"}}), 0u);
    EXPECT_EQ(modify("cn=Anna", {{remove, "pbx", "2"}, {remove, "pbx", "1"}}), 16u);
    EXPECT_EQ(modify("cn=Anna", {{add, "pbx", "4"}, {add, "pbx", "3"}}), 20u);
    EXPECT_EQ(pbx.put("Anna", {{"dn", ""}, {"e164", "10"}, {"usn", "99"}}), 0u);

    const std::string guid(pbx.entry("Anna").value("guid"));
    EXPECT_EQ(guid.size(), 16u);
    const std::vector<ldap_attribute> expected{{"cn", "Anna"}, {"guid", guid}, {"usn", "3"},
                                               {"pbx", "2"},   {"pbx", "3"},   {"e164", "10"}};
    EXPECT_EQ(pbx.entry("Anna").attributes, expected);
    EXPECT_EQ(pbx.remove("Anna"), 0u);
    EXPECT_EQ(pbx.remove("Anna"), 32u);
}

TEST_F(ldap_directory, notifications_follow_an_entry_through_renaming_until_deletion) {
    directory_user watcher(directory, "PBX0");
    pbx.put("Ben");
    pbx.put("Anna", {{"e164", "10"}});
    const std::string guid(pbx.entry("Anna").value("guid"));
    watcher.tell(ldap_event_search::notification(77));

    EXPECT_EQ(pbx.put("Ben", {{"guid", guid}}), 68u);
    EXPECT_TRUE(watcher.heard.empty());
    EXPECT_EQ(pbx.put("Anne", {{"guid", guid}}), 0u);
    EXPECT_EQ(pbx.names(), "Anne,Ben");
    const auto renamed = watcher.next<ldap_event_search_result>();
    EXPECT_EQ(renamed.context, 77u);
    EXPECT_EQ(renamed.entries, std::vector{pbx.entry("Anne")});
    EXPECT_EQ(pbx.entry("Anne").value("e164"), "10");

    pbx.remove("Anne");
    const ldap_entry gone{"cn=\"Anne\"", {{"guid", guid}, {"usn", "4"}, {"isDeleted", "true"}}};
    EXPECT_EQ(watcher.next<ldap_event_search_result>().entries, std::vector{gone});
    EXPECT_TRUE(watcher.heard.empty());
}

TEST_F(ldap_directory, searches) {
    for (const char* cn : {"cleo", "Ben", "ben", "Anna"})
        pbx.put(cn, {{"e164", std::to_string(cn[1] % 7)}});
    EXPECT_EQ(pbx.names("(&(cn=BEN))"), "Ben,ben");
    EXPECT_EQ(pbx.search({.filter = "(cn=*"}).result, 80u);
    EXPECT_EQ(pbx.search({.base = "cn=Dora", .filter = "(cn=*)"}).result, 32u);

    const auto limited =
        pbx.search({.base = "cn=PBX0", .filter = "(cn=*)", .attributes = {"CN"}, .size_limit = 2});
    EXPECT_EQ(limited.result, 4u);
    EXPECT_EQ(limited.entries, (std::vector<ldap_entry>{{"cn=\"Anna\"", {{"cn", "Anna"}}},
                                                        {"cn=\"Ben\"", {{"cn", "Ben"}}}}));
    EXPECT_EQ(pbx.search({.filter = "(cn=*)", .size_limit = 4}).result, 0u);
}

TEST_F(ldap_directory, a_change_between_two_pages_hides_no_other_entry) {
    const std::pair<const char*, const char*> cases[] = {
        {"cn", "a,b,c,d|e,f,g,h|i,j,k|"},
        {"usn", "k,j,i,h|g,f,e,d|c,b,a,j|"},
        {"dn", "a,b,c,d|e,f,g,h|i,j,k|"},
    };
    for (const auto& [attribute, expected] : cases) {
        for (char name = 'k'; name >= 'a'; --name)
            pbx.put({name}, {{"dn", {name}}});
        std::string pages, cookie;
        do {
            const auto page =
                pbx.search({.filter = "(cn=*)", .paged = {{4, cookie}}, .sort = {{attribute}}});
            if (pages.empty()) {
                pbx.remove(std::string(page.entries.at(3).value("cn")));
                pbx.put(std::string(page.entries[1].value("cn")));
            }
            pages += pbx.names_in(page) + "|";
            cookie = page.paged.value().cookie;
        } while (!cookie.empty());
        EXPECT_EQ(pages, expected) << attribute;
    }
}

TEST_F(ldap_directory, a_search_for_people_finds_visible_ones_with_complete_numbers) {
    const ldap_attribute node{"pbx", "<pseudo type=\"loc\"/>"}, hidden{"hide", "true"};
    pbx.put("North", {{"h323", "north"}, {"e164", "7"}, {"node", "root"}, node, hidden});
    pbx.put("Lab", {{"h323", "lab"}, {"e164", "3"}, {"node", "north"}, node, hidden});
    pbx.put("Anna", {{"e164", "20"}, {"node", "lab"}});
    pbx.put("Ben", {{"e164", "21"}, {"node", "root"}});
    pbx.put("_ADMIN_");
    const auto found = pbx.search({.filter = "(cn=**)", .flags = 3});
    ASSERT_EQ(pbx.names_in(found), "Anna,Ben");
    EXPECT_EQ(found.entries[0].value("otherTelephoneNumber"), "7320");
    EXPECT_EQ(found.entries[1].value("otherTelephoneNumber"), "21");
}

} // namespace tarv_os
