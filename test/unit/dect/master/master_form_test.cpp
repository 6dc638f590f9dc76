#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static std::string trunks_on(const std::string& page) {
    std::string all;
    for (size_t at = 0; (at = page.find("<trunk ", at)) != page.npos; ++at)
        all += page.substr(at, page.find('>', at) - at + 1) + "\n";
    return all;
}

TEST(master_form, rows_of_trunks_are_stored_and_come_back) {
    const std::string mode = "/mode ACTIVE /prot PLENVAR";
    dect_master_rig rig(mode);
    rig.command("form /mode ACTIVE /prot PLENVAR /trunks "
                "/trunk.desc main,%0aline /trunk.ip 192.0.2.31 /trunk.primary "
                "/trunk.password a%20b /trunk.end "
                "/trunk.ip 192.0.2.32 /trunk.primary /trunk.password c /trunk.end "
                "/trunk.ip 192.0.2.33 /trunk.local-port 1720 /trunk.end");
    ASSERT_EQ(rig.stored.size(), 4u);
    const std::string& added = rig.stored[1];
    const size_t start = added.find("/trunks ");
    ASSERT_NE(start, added.npos);
    const std::string value = added.substr(start, added.find(' ', start + 8) - start);
    EXPECT_EQ(value, "/trunks 192.0.2.31,0,0,1,main%2C%0Aline,2:192.0.2.32,0,0,1,,4:"
                     "192.0.2.33,1720,0,0,");
    EXPECT_EQ(rig.vars.value("MASTER", "TRUNK-PWD", 2).c_str(), std::string("a b"));

    rig.update(mode + " " + value);
    EXPECT_EQ(trunks_on(rig.command("xml-info")),
              "<trunk number=\"2\" primary=\"true\" desc=\"main,&#xA;line\" ip=\"192.0.2.31\" "
              "local-port=\"0\" gk-port=\"0\" state=\"Active\" password=\"********\"/>\n"
              "<trunk number=\"4\" primary=\"true\" desc=\"\" ip=\"192.0.2.32\" "
              "local-port=\"0\" gk-port=\"0\" state=\"Active\" password=\"********\"/>\n"
              "<trunk number=\"6\" desc=\"\" ip=\"192.0.2.33\" local-port=\"1720\" gk-port=\"0\" "
              "state=\"Standby\"/>\n");

    rig.stored.clear();
    rig.command("form /trunk.ip 192.0.2.31 /trunk.number 2 /trunk.password ******** /trunk.end "
                "/trunk.number 4 /trunk.end");
    EXPECT_HAS(rig.stored[1], " /trunks 192.0.2.31,0,0,0,,2");
    EXPECT_EQ(rig.vars.value("MASTER", "TRUNK-PWD", 2).c_str(), std::string("a b"));
    EXPECT_EQ(rig.vars.value("MASTER", "TRUNK-PWD", 4), "(none)");
    rig.stored.clear();
    rig.command("form /trunk.number 2 /trunk.end");
    EXPECT_HAS(rig.stored[0], " /trunks ");
}

TEST(master_form, read_only_administrators_change_nothing) {
    // The primary trunk doesn't answer, so the redundant trunk is in use.
    dect_master_rig rig("/mode ACTIVE /prot PLENVAR /pbx WEX /status-inq-enabled "
                        "/trunks 192.0.2.31,0,0,1:192.0.2.32");
    run_for(14 * ticks_per_second);
    for (const auto& each : rig.pbx().signalings)
        each->send_bound(sig_event_status{});
    const auto may_switch = [&] {
        return str::contains(rig.command("xml-info"), "switch-pri=\"true\"");
    };
    EXPECT_TRUE(may_switch());
    rig.command("form /switch-pri /userlevel 4");
    EXPECT_TRUE(may_switch());
    rig.command("form /mode OFF /userlevel 4");
    EXPECT_TRUE(rig.stored.empty());
    rig.command("form /switch-pri");
    EXPECT_FALSE(may_switch());
    EXPECT_TRUE(rig.stored.empty());
}

TEST(kerberos_join, passwords_are_masked_and_kept) {
    dect_master_rig rig;
    rig.register_at("RADIOS-UNINIT", "RADIO:ZB11-09");
    const std::string options = " /realm PBX.EXAMPLE /user anna%20b /force /server1-realm R "
                                "/server1-address 192.0.2.4 /server1-port 88 /save OK";
    rig.command("xml-radios /add ZB11-09 /password s%26t" + options);
    const std::string form =
        rig.radios().gatekeeper_of("RADIOS-UNINIT").last<ras_event_tarvelonics_data>().data.str();
    EXPECT_HAS(form, "password=&quot;s&amp;amp;t&quot;");
    EXPECT_HAS(rig.command("show_add_popup /radio_add ZB11-09"),
               "<join realm=\"PBX.EXAMPLE\" user=\"anna b\" password=\"********\" force=\"true\">"
               "<server realm=\"R\" address=\"192.0.2.4\" port=\"88\"/><server/></join>");
}

} // namespace tarv_os
