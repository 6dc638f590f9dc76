#include "common/dect/users/user_listing.h"

#include "test/unit/kernel_answers.h"
#include "test/unit/rig/dect/dect_users_rig.h"

namespace tarv_os {

TEST(dectuser_listing, shows_a_user) {
    dect_users_rig rig;
    rig.put_user("Anna", "10",
                 {"<user admin=\"full\" critical=\"true\"/>",
                  "<gw name=\"DECT\" ipei=\"000010000001\" subs=\"01\" cki=\"0002\" ac=\"12\"/>"});
    dectuser& anna = rig.user("10");
    anna.guid = {1};
    anna.usn = 7;
    const auto xml = [&](const char* key) {
        packet shown;
        write_user_xml(rig.users().context(), anna, key, shown);
        return shown.str();
    };
    const std::string start =
        "<user cn=\"Anna\" guid=\"01000000000000000000000000000000\" usn=\"7\" "
        "e164=\"10\" h323=\"Anna\" admin=\"full\" critical=\"on\"";
    const std::string gw = "<gw ipei=\"000010000001\" dsp=\"\" ac=\"12\" subs=\"01\" "
                           "early-encryption=\"true\" cki=\"0002\"/></user>\r\n";
    EXPECT_EQ(xml(nullptr), start + ">" + gw);
    EXPECT_EQ(xml("e164"), start + " sort=\"10\">" + gw);
    EXPECT_EQ(xml("gw/ac"), start + " sort=\"12\">" + gw);
    EXPECT_EQ(xml("gw/none"), start + ">" + gw);
}

TEST(dectuser_listing, exports_the_users_that_the_reader_may_see) {
    dect_users_rig rig;
    rig.put_dect_user("anna", "10", "ipei=\"000010000001\" dsp=\"A\"");
    rig.put_user("Anton", "101", {"<user admin=\"full\"/>", "<gw name=\"DECT\"/>"});
    rig.put_dect_user("Ben", "20", "");
    rig.put_dect_user("\xc3\x96zil", "30", "");
    rig.put_entry("D;E", {{"e164", "40"}, {"dn", "a\r\nb"}, {"pbx", "<gw name=\"DECT\"/>"}});
    const struct {
        const char* search;
        dect_rights reader;
        const char* lines;
    } cases[] = {
        {"10", dect_rights::none, "anna;anna;10;;;A;000010000001;;\r\nAnton;Anton;101;;;;;;\r\n"},
        {"AN", dect_rights::full, "anna;anna;10;;;A;000010000001;;\r\n"},
        {"b", dect_rights::cf_grp, "Ben;Ben;20;;;;;;\r\n"},
        {"\xc3\xb6Z", dect_rights::none, "\xc3\x96zil;\xc3\x96zil;30;;;;;;\r\n"},
        {"40", dect_rights::none, "D E;;40;a  b;;a  b;;;\r\n"},
        {"x", dect_rights::none, ""},
    };
    for (const auto& [search, reader, lines] : cases) {
        packet exported;
        write_export(rig.users().context(), search, reader, exported);
        EXPECT_EQ(exported.str(), lines) << search;
    }
}

TEST(dectuser_listing, reads_the_lines_of_an_import) {
    using result = import_result;
    const std::string name31(31, 'n'), shown97(97, 's'), password24(24, 'p');
    const std::pair<std::string, result> cases[] = {
        {"", result::no_long_name},
        {"Anna", result::no_number},
        {"Anna;", result::no_number},
        {"Anna;anna;;", result::no_number},
        {name31, result::long_name_too_long},
        {"An,na;;1", result::long_name_illegal},
        {"Anna;" + name31, result::h323_too_long},
        {"Anna;;" + std::string(31, '1'), result::number_too_long},
        {"Anna;;x", result::no_number},
        {"Anna;;1;" + name31, result::display_name_too_long},
        {"Anna;;1;;" + name31, result::auth_too_long},
        {"Anna;;1;;;" + shown97, result::shown_too_long},
        {"Anna;;1;;;;00001000000", result::ipei_too_short},
        {"Anna;;1;;;;00001000000x", result::ipei_illegal},
        {"Anna;;1;;;;0000100000010", result::ipei_wrong_check},
        {"Anna;;1;;;;;" + password24, result::password_too_long},
        {"Anna;anna", result::ok},
        {"Anna;anna;", result::ok},
        {"Anna;;1", result::ok},
        {"J\xf6rg\tj\t+49\tJ\tauth\tidle\t000010000001\tsecret\tmore", result::ok},
    };
    dect_users_rig rig;
    kernel_answers kernel;
    kernel.random = 1234;
    kernel.step = 0;
    for (const auto& [line, expected] : cases) {
        dectuser user;
        EXPECT_EQ(read_import_line(rig.users().context(), line, user), expected) << line;
        EXPECT_EQ(!!user.handset, expected == result::ok) << line;
        if (user.auth != "auth")
            continue;
        EXPECT_EQ(user.address.cn, "Jörg");
        EXPECT_EQ(user.address.number.octet3(), party_number::international);
        EXPECT_EQ(user.password, "secret");
        EXPECT_EQ(user.handset->ipei, "000010000001");
        EXPECT_EQ(user.handset->display_name, "idle");
        EXPECT_EQ(user.handset->authentication_code, "0000"); // last digit of 1 + 2 + 3 + 4
    }
}

} // namespace tarv_os
