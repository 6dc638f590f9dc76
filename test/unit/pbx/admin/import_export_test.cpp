#include "common/os/log_events.h"
#include "common/pbx/admin/import_export/csv.h"
#include "common/pbx/admin/object_change.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/rig/web_admin_client.h"

#include <gtest/gtest.h>

namespace tarv_os {

class object_import_export : public testing::Test, public web_admin_rig {
protected:
    void fill(int users) {
        for (int n = 0; n < users; ++n) {
            const std::string name = lib_string("user%02u", n);
            EXPECT_EQ(object_modify(pbx(), nullptr,
                                    {.cn = name,
                                     .h323 = name,
                                     .e164 = std::to_string(200 + n),
                                     .text = std::string(250, 'x') + "\xc3\xa4 ;\"<&>'",
                                     .pwd = "secret of " + name,
                                     .groups = {{{.name = "g", .active = true}}}}),
                      nullptr);
        }
        serial_queue_run();
    }
    std::string log_lines() {
        std::string lines;
        for (const event& e : log().events)
            if (const auto* line = e.as<log_event_packet>())
                lines += line->data.str() + "\n";
        log().forget();
        return lines;
    }

    web_admin_client admin{*this};
};

static std::string without_bars(std::string pieces) {
    std::erase(pieces, '|');
    return pieces;
}

TEST_F(object_import_export, an_export_comes_in_pieces_and_its_import_restores_the_same) {
    fill(25);
    put_entry("North", {{"h323", "north"}, {"e164", "7"}, {"pbx", "<pseudo type='loc' esc='9'/>"}});
    const std::string pieces = admin.exported("download");
    EXPECT_EQ(std::ranges::count(pieces, '|'), 3); // includes the '|' in the data itself
    const std::string document = without_bars(pieces);
    EXPECT_TRUE(document.starts_with("<?xml version=\"1.0\" encoding=\"utf-8\"?><info><user ") &&
                document.ends_with("</user>\r\n</info>"));
    ASSERT_GT(document.size(), 10100u);

    // Import the document in two pieces, split at different places.
    for (size_t cut = 9900; cut < 10100; cut += 5) {
        kernel.random += 1; // so that the other PBX creates a different key
        started_pbx other(lib_string("PBX%u", cut), "/mode master");
        start_web_admin(other);
        web_admin_client importing(other);
        EXPECT_EQ(importing.command("upload"), "ok\r\n");
        ASSERT_EQ(importing.upload(document, {cut}), "<info error=\"Import complete\"/>") << cut;
        EXPECT_EQ(importing.command("show"), "<show state=\"init\"/>");
        EXPECT_EQ(pbx_admin_client(other).command("<add><admin pwd='master'/></add>"), "<ok/>\r\n");
        ASSERT_TRUE(without_bars(importing.exported("download")) == document) << cut;
        EXPECT_TRUE(pbx_admin_client(other, "user07", "secret of user07").logged_in());
    }
}

TEST_F(object_import_export, an_export_from_another_pbx_replaces_users_of_the_same_name) {
    put_user("anna", "10");
    const guid before = user("anna").record().guid;
    admin.command("upload");
    admin.upload(
        "<info><user guid='00112233445566778899aabbccddeeff' cn='anna' e164='20'/></info>");
    EXPECT_EQ(user("anna").address().number.digits(), "20");
    EXPECT_EQ(user("anna").record().guid, before);
}

// The template limits its users' calls, but Anna has no limits.
TEST_F(object_import_export, a_user_without_the_limits_of_the_template_gets_none_by_an_import) {
    put_entry("basic",
              {{"pbx", "<user cfnr='9' busy-out='2'/>"}, {"pbx", "<pseudo type='config'/>"}});
    put_user("anna", "10", {"<user config='basic' cfnr='0' busy-out='65535'/>"});
    const user_record before = user("anna").record();
    const std::string document = admin.exported("download");
    delete_entry("anna");
    admin.command("upload");
    EXPECT_EQ(admin.upload(document), "<info error=\"Import complete\"/>");
    EXPECT_TRUE(user("anna").record() == before);
}

TEST_F(object_import_export, a_bad_document_reports_the_line_and_keeps_earlier_entries) {
    const std::string anna = "<?xml version=\"1.0\"?>\n<!-- <a> --><info>\n<user cn='anna'/>\n";
    static constexpr struct {
        const char *rest, *result, *log;
    } documents[] = {
        {"<user cn='bob'/></info>", "Import complete", ""},
        {"<user cn='J\xf6rg'/></info>", "Import complete", ""},
        {"<user cn='bob'><phone a='>'><![CDATA[</user>]]></phone></user></info>\n",
         "Import complete", ""},
        {"<user/></info>", "Import complete", "PBX import, line 4: cn Missing\n"},
        {"<user cn='_MOH_'/></info>", "Import complete",
         "PBX import, line 4: cn is reserved Name\n"},
        {"<user cn='eve' pwd='24-characters-are-unread'/></info>", "Import complete",
         "PBX import, line 4: Password is too long.\n"},
        {"<user cn='_ADMIN_'><access><net addr='192.0.2.0' mask='24'/></access></user></info>",
         "Import complete", "PBX import, line 4: Invalid IP Filter\n"},
        {"", "Decode error", "PBX import, line 4: Decode error\n"},
        {"<user cn='bob'", "Decode error", "PBX import, line 4: Decode error\n"},
        {"<user cn='bob'></info>", "Decode error", "PBX import, line 4: Decode error\n"},
        {"<user cn=bob/></info>", "Decode error", "PBX import, line 4: Decode error\n"},
        {"\n</info><info/>", "Decode error", "PBX import, line 5: Decode error\n"},
    };
    for (const auto& [rest, result, logged] : documents) {
        delete_entry("anna");
        log().forget();
        admin.command("upload");
        std::vector<size_t> cuts; // splits the upload at every byte
        for (size_t at = 1; at < anna.size() + strlen(rest); ++at)
            cuts.push_back(at);
        EXPECT_EQ(admin.upload(anna + rest, cuts), lib_string("<info error=\"%s\"/>", result))
            << rest;
        EXPECT_EQ(log_lines(), logged) << rest;
        EXPECT_TRUE(pbx().users().find_user_by_cn("anna")) << rest;
    }
    EXPECT_EQ(user("bob").record().phone, R"(<phone a="&gt;">&lt;/user&gt;</phone>)");
    EXPECT_TRUE(pbx().users().find_user_by_cn("J\xc3\xb6rg"));
    // The upload must be announced first.
    EXPECT_EQ(admin.upload("<info/>"), "<info error=\"Decode error\"/>");
}

TEST_F(object_import_export, the_first_owner_keeps_a_number_after_an_import_and_a_restart) {
    put_user("zoe", "10");
    put_user("carl", "20");
    put_user("dora", "30");
    admin.command("upload");
    EXPECT_EQ(admin.upload("<info><user cn='bob' h323='bob' e164='10'/>"
                           // Carl and Dora swap their numbers.
                           "<user cn='carl' h323='carl' e164='30'/>"
                           "<user cn='dora' h323='dora' e164='20'/>"
                           "<user cn='otto' h323='otto' e164='50'/>"
                           "<user cn='abe' h323='abe' e164='50'/></info>"),
              "<info error=\"Import complete\"/>");
    const auto owners = [&] {
        std::string all;
        for (const char* number : {"10", "20", "30", "50"})
            all += pbx().numbers().find_user_by_number(number)->cn() + " ";
        return all + user("bob").identity().fault();
    };
    EXPECT_EQ(owners(), "zoe dora carl otto duplicate number(10)");
    restart();
    EXPECT_EQ(owners(), "zoe dora carl otto duplicate number(10)");
}

TEST_F(object_import_export, a_number_gained_in_a_swap_is_kept_too) {
    put_user("carl", "20");
    put_user("dora", "30");
    for (const char* users : {"<user cn='carl' h323='carl' e164='30'/>"
                              "<user cn='dora' h323='dora' e164='20'/>",
                              "<user cn='abe' h323='abe' e164='30'/>"}) {
        admin.command("upload");
        EXPECT_EQ(admin.upload(lib_string("<info>%s</info>", users)),
                  "<info error=\"Import complete\"/>");
    }
    restart();
    EXPECT_EQ(pbx().numbers().find_user_by_number("30")->cn(), "carl");
}

TEST_F(object_import_export, a_device_gained_in_a_swap_is_kept_from_a_user_of_that_name) {
    const auto import = [&](const char* users) {
        admin.command("upload");
        EXPECT_EQ(admin.upload(lib_string("<info>%s</info>", users)),
                  "<info error=\"Import complete\"/>");
    };
    put_user("carl", "20", {"<device hw='x1'/>"});
    put_user("dora", "30", {"<device hw='x2'/>"});
    import("<user cn='carl' h323='carl' e164='20'><device hw='x2'/></user>"
           "<user cn='dora' h323='dora' e164='30'><device hw='x1'/></user>");
    import("<user cn='abe' h323='x2'/>");
    restart();
    EXPECT_EQ(pbx().users().find_user_by_device("x2")->cn(), "carl");
}

// Ben uses the phone "anna". Anna gets another name, which ends the conflict.
TEST_F(object_import_export, a_device_stays_with_its_user_when_another_one_gives_up_its_name) {
    put_user("ben", "20", {"<device hw='anna'/>"});
    put_user("anna", "10");
    EXPECT_EQ(
        object_modify(pbx(), nullptr, {.object = user("anna").record().guid, .h323 = "annette"}),
        nullptr);
    run_for(1);
    restart();
    EXPECT_EQ(pbx().users().find_user_by_device("anna")->cn(), "ben");
}

// ---- Tables

TEST(csv, fields_keep_their_text) {
    for (const char* text :
         {"", "a", "a;b", "\"a\"", "a\"b", "\"", ";", "\";\"", " a ", "&", "&\"a"}) {
        const std::string row = csv_field(text) + ";" + csv_field(text) + ";x";
        EXPECT_EQ(csv_fields(row), (std::vector<std::string>{text, text, "x"})) << row;
    }
    EXPECT_EQ(csv_field("a\r\nb;c"), "\"a  b;c\"");
    EXPECT_EQ(csv_fields("\"a\"b;\"c"), (std::vector<std::string>{"ab", "c"}));
    EXPECT_EQ(csv_fields(std::string(200, ';')).size(), 100u);
}

TEST_F(object_import_export, an_export_imported_again_changes_nothing) {
    fill(3);
    put_entry("basic", {{"pbx", "<user type='gw' cfnr='10' later='1'/>"},
                        {"pbx", R"(<pseudo type="config"/>)"}});
    put_entry("&cn", {{"h323", "&pwd=x"}}); // these values look like column names, but aren't
    put_entry("north",
              {{"h323", "north"}, {"e164", "7"}, {"pbx", R"(<pseudo type="loc" esc="9"/>)"}});
    put_entry("\"a;b\" \xc3\xa4", {{"h323", "a;b"},
                                   {"e164", "20"},
                                   {"node", "north"},
                                   {"loc", "north"},
                                   {"rep", "north"},
                                   {"dn", "a\n\t b"},
                                   {"hw-id", "h1"},
                                   {"phys", "south"},
                                   {"pbx", "<user config='basic'/>"},
                                   {"pbx", "<phone><a b=\"&lt;\"/></phone>"}});
    const auto records = [&] {
        std::vector<user_record> all;
        for (const pbx_user& each : pbx().users().all())
            all.push_back(each.record());
        return all;
    };
    const std::vector<user_record> before = records();
    const std::string table = without_bars(admin.exported("download /format csv"));
    EXPECT_EQ(table, "\xef\xbb\xbf\"\"\"a;b\"\" \xc3\xa4\";\"a;b\";20;basic;north;north;;\r\n"
                     "\"&\"cn;\"&\"pwd=x;;;;;;\r\n"
                     "basic;;;;;;config;\r\n"
                     "north;north;7;;;;loc;\r\n"
                     "user00;user00;200;;;;;\r\n"
                     "user01;user01;201;;;;;\r\n"
                     "user02;user02;202;;;;;\r\n");
    for (size_t cut = 1; cut < table.size(); ++cut) {
        admin.command("upload /format csv");
        ASSERT_EQ(admin.upload(table, {cut}), "<info error=\"Import complete\"/>");
    }
    EXPECT_TRUE(records() == before);
    const std::string document = without_bars(admin.exported("download"));
    admin.command("upload");
    EXPECT_EQ(admin.upload(document), "<info error=\"Import complete\"/>");
    EXPECT_TRUE(records() == before);
    EXPECT_EQ(log_lines(), "");
}

TEST_F(object_import_export, a_table_moves_all_its_users_to_the_node_and_pbx_in_its_first_row) {
    put_user("anna", "10");
    admin.command("upload /format csv");
    EXPECT_EQ(admin.upload("&cn;&node=north;&pbx=south\nanna\nben"),
              "<info error=\"Import complete\"/>");
    for (const char* name : {"anna", "ben"})
        EXPECT_EQ(user(name).record().node + " " + user(name).record().loc, "north south") << name;
}

TEST_F(object_import_export, special_characters_survive_export_and_import) {
    const std::string hostile = "a\"'<&>)(cn=*;\\ b";
    std::string row;
    for (int column = 0; column < 12; ++column)
        row += csv_field(column == 2 ? "5" : hostile) + ";";
    admin.command("upload /format csv");
    EXPECT_EQ(admin.upload("\xef\xbb\xbf" + row), "<info error=\"Import complete\"/>");
    const user_record& record = user(hostile).record();
    EXPECT_EQ(pbx().secrets().decipher(*record.password), hostile);
    for (const std::string& text :
         {record.h323, record.config, record.node, record.loc, record.pseudo_type(),
          record.groups.at(0).name, record.devices.at(0).hw, record.devices.at(0).text})
        EXPECT_EQ(text, hostile);

    for (const char* listings : {"show /user-cn * /user-cn-config * /reg /loc /loc-tree /group",
                                 "show /search a /user /config /filter /bool", "search /cn a"})
        EXPECT_TRUE(xml_body_reader(admin.command(listings))) << listings;
    const std::string table = without_bars(admin.exported("download /format csv"));
    EXPECT_EQ(
        csv_fields(table.substr(3, table.find('\r') - 3)),
        (std::vector<std::string>{hostile, hostile, "5", hostile, hostile, hostile, hostile, ""}));
}

TEST_F(object_import_export, rows_of_a_table) {
    put_user("anna", "10", {"<user admin='full'/>"});
    const auto import = [&](web_admin_client& by, std::string_view table) {
        by.command("upload /format csv");
        return by.upload(table);
    };
    const std::string complete = "<info error=\"Import complete\"/>";
    EXPECT_EQ(import(admin, "bob;bob;20;;;;;pass word;g1;active;020000000001;Desk\n"
                            "\"&cn\";&e164;\"&node=north\";&dn;grp/&name;grp/&name;&other\n"
                            "M\xfcller;30;;M;a;b;x\r\n\r\n"
                            ";dect;gate\n"
                            "carl;carl;40;Carl;;disp;0123;77"),
              complete);
    const user_record& bob = user("bob").record();
    EXPECT_EQ(bob.node + bob.loc, "root.");
    EXPECT_EQ(pbx().secrets().decipher(*bob.password), "pass word");
    EXPECT_EQ(bob.groups, (std::vector<membership_record>{{.name = "g1", .active = true}}));
    EXPECT_EQ(bob.devices, (std::vector<device_record>{{.hw = "020000000001", .text = "Desk"}}));
    const user_record& mueller = user("M\xc3\xbcller").record();
    EXPECT_EQ(mueller.e164 + mueller.node + mueller.dn, "30northM");
    EXPECT_EQ(mueller.groups.size(), 2u);
    const user_record& carl = user("carl").record();
    EXPECT_EQ(carl.dn + carl.e164, "Carl40");
    EXPECT_EQ(carl.others,
              std::vector<std::string>{R"(<gw name="gate" dsp="disp" ipei="0123" ac="77"/>)"});

    EXPECT_EQ(import(admin, "J\xc3\xb6rg;;60"), complete); // UTF-8 without a byte-order mark
    EXPECT_EQ(user("J\xc3\xb6rg").record().e164, "60");

    // Asterisks mean that the password stays unchanged.
    EXPECT_EQ(import(admin, "bob;;;;;;;********"), complete);
    EXPECT_EQ(pbx().secrets().decipher(*user("bob").record().password), "pass word");

    log().forget();
    EXPECT_EQ(import(admin, "bob;;;;;;;" + std::string(24, 'x')), complete);
    EXPECT_EQ(log_lines(), "PBX import, line 1: Password is too long.\n");
    EXPECT_EQ(pbx().secrets().decipher(*user("bob").record().password), "pass word");

    EXPECT_EQ(import(admin, std::string(10000, 'a')), "<info error=\"Decode error\"/>");
    EXPECT_EQ(import(admin, std::string(9999, 'a')), complete);
    for (const char* other : {"PK\x03\x04 a workbook", "&cn,&e164\r\nzoe,70", "\"&cn\",\"&e164\""})
        EXPECT_EQ(import(admin, other), "<info error=\"Decode error\"/>") << other;

    // An import changes only what the importing administrator, Ben, may change.
    put_user("ben", "",
             {"<user admin='all-objects' admin-node='north' pwd='" +
              hex_of_bytes(*pbx().secrets().encipher("secret")) + "'/>"});
    web_admin_client ben(*this, "ben", "secret");
    log().forget();
    EXPECT_EQ(import(ben, "anna;;;;;;;mine\ndora;dora;50"), complete);
    EXPECT_EQ(log_lines(), "PBX import, line 1: Unsufficient rights\n");
    EXPECT_FALSE(user("anna").record().password);
    EXPECT_EQ(user("dora").record().node, "north");
    ben.command("upload"); // only full administrators may import XML
    EXPECT_EQ(ben.upload("<info/>"), "<info error=\"Insufficient Rights\"/>");
}

} // namespace tarv_os
