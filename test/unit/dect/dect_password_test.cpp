// The PBX and the DECT system share one administrator password, and both check the users'
// passwords.
#include "common/pbx/admin/pbx_secrets.h"
#include "test/unit/dect/dect_office.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/users_admin_client.h"

namespace tarv_os {

TEST(dect_password, pbx_and_dect_system_share_one_password) {
    dect_office rig;
    const auto anna_is_called = [&] {
        agreeing_party& phone = rig.dial(rig.bob, "10");
        const fake_call_ptr anna = rig.kitchen.ringing(dect_office::annas_handset);
        EXPECT_TRUE(anna);
        rig.hangs_up(phone);
    };
    auto& dect = dynamic_cast<dectusers&>(rig.users());
    session_client pbx_pages(rig.pbx().own_serial(), {.user = "device", .admin = true});
    const auto pbx_takes = [&](const std::string& change) {
        const std::string answer = pbx_pages.command("<modify>" + change + "</modify>");
        run_for(10 * ticks_per_second); // a PBX whose password has changed registers again
        return str::contains(answer, "<ok/>");
    };

    // The PBX has taken over the password that was set on the DECT system.
    EXPECT_EQ(rig.pbx().secrets().password(), dect_system::password);
    EXPECT_TRUE(pbx_takes("<user cn='anna' h323='anna' e164='10' pwd='hers' admin='full'>"
                          "<gw name='DECT' ipei='000010000011' subs='6b6579'/></user>"));
    anna_is_called();
    EXPECT_FALSE(users_admin_client(dect, "anna", "guessed").logged_in());

    EXPECT_TRUE(pbx_takes("<admin pwd='of the PBX'/>"));
    EXPECT_EQ(dect.admin_password(), "of the PBX");
    users_admin_client dect_pages(dect, "anna", "hers");
    EXPECT_TRUE(dect_pages.logged_in());
    dect_pages.command("form /pwd of+DECT /pwd2 of+DECT");
    run_for(1);
    EXPECT_EQ(rig.pbx().secrets().password(), "of DECT");
    anna_is_called();
}

// Handsets ring only if this registration for broadcast calls is up.
TEST(dect_password, a_radio_in_the_masters_device_registers_with_the_new_one) {
    dect_master_rig rig("/mode ACTIVE", dect_master_rig::stacks::h323);
    const auto air = start_module<played_air>("test_dect_air", "AIR");
    modman::cmd_cmdline("DECT dectlocalusers USERS");
    modman::cmd_cmdline("DECT dectradio RADIO MASTER_H323 0 AIR - USERS - 8 4 /master 192.0.2.1");
    for (const char* password : {"first", "second"}) {
        run_for(60 * ticks_per_second);
        dynamic_cast<dectusers&>(rig.users()).context().secrets.set_password(password);
        rig.command("unreg P-SHORT-S-SHORT");
        run_for(60 * ticks_per_second);
        EXPECT_HAS(rig.command("bc-regs"), "<reg name=\"P-SHORT-S-SHORT\"") << password;
    }
}

} // namespace tarv_os
