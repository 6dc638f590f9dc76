#include "common/dect/master/context/master_role.h"

#include "common/lib/command_line.h"
#include "test/unit/no_script.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

struct optioned_master final : config_context {
    master_options options{this};
    master_role role{options};

    void configure(std::string line) { parse(lib_tokenize(line.data(), 100).words); }
    std::string form() const {
        xml_io xml;
        xml_form(xml, xml.add_tag(xml_io::none, "info"), {});
        return xml.encode().str();
    }
};

} // namespace

TEST(master_options, a_password_is_never_shown_and_its_mask_keeps_it) {
    optioned_master master;
    master.configure("/search-pwd se%20cret");
    EXPECT_STREQ(master.options.search_pwd.c_str(), "se cret");
    EXPECT_NE(master.form().find("search-pwd=\"********\""), std::string::npos);
    EXPECT_EQ(master.form().find("cret"), std::string::npos);

    static constexpr const char* rows[][2] = {{"********", " /search-pwd se+cret"},
                                              {"new", " /search-pwd new"},
                                              {"a%0ab", " /search-pwd a%0Ab"},
                                              {"", ""}};
    for (const auto& [submitted, stored] : rows) {
        config_lines lines;
        const char* field[] = {"/search-pwd", submitted};
        master.options.search_pwd.print(field, lines);
        EXPECT_EQ(lines.add, stored) << submitted;
    }
}

TEST(master_options, the_cause_of_a_rejection_is_configurable) {
    static constexpr std::pair<const char*, int> rows[] = {
        {"", 17}, {"/rejected-mode REJECTED", 21}, {"/rejected-mode NO-RESPONSE", 18}};
    optioned_master master;
    for (const auto& [line, cause] : rows) {
        master.configure(line);
        EXPECT_EQ(master.options.rejected_cause().value(), cause);
    }
}

// The state that a master reports just after its start.
TEST(master_role, follows_from_the_mode) {
    using part = master_state::part;
    const ip_addr standby = ip_addr::v4(192, 0, 2, 3), other = ip_addr::v4(192, 0, 2, 4);
    const struct {
        const char* mode;
        bool acting, keeps_endpoints;
        part plays;
        ip_addr reported;
    } rows[] = {{"OFF", false, false, part::off, {}},
                {"ACTIVE", true, true, part::master, standby},
                {"STANDBY", false, false, part::standby, other},
                {"DEPLOY", false, true, part::deployment, {}},
                {"MIRROR", false, false, part::standby, other}};
    optioned_master master;
    for (const auto& row : rows) {
        master.configure(lib_string("/pri-ip 192.0.2.4 /mode %s", row.mode));
        const master_state reported = master.role.state(standby);
        EXPECT_EQ(master.role.acting(), row.acting) << row.mode;
        EXPECT_EQ(master.role.keeps_endpoints(), row.keeps_endpoints) << row.mode;
        EXPECT_EQ(reported.plays, row.plays) << row.mode;
        EXPECT_EQ(reported.other, row.reported) << row.mode;
    }
}

} // namespace tarv_os
