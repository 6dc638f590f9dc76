// Administrators change users and handsets on the web pages of the DECT users, and the handsets in
// use must follow. In the other direction, the pages must show what the handsets do.
#include "test/unit/dect/dect_office.h"
#include "test/unit/rig/dect/users_admin_client.h"

namespace tarv_os {

TEST(dect_administration, an_imported_user_takes_a_new_handset) {
    constexpr char doras_handset[] = "000030000001";
    dect_office rig;
    const auto dora_is_called = [&] {
        agreeing_party& phone = rig.dial(rig.bob, "40");
        const fake_call_ptr dora = rig.kitchen.ringing(doras_handset);
        if (dora) {
            dora->alert();
            dora->answer();
            rig.wait(50);
            EXPECT_TRUE(rig.talk(*dora, phone));
            dora->hang_up();
        }
        rig.is_over(phone);
        return dora != nullptr;
    };
    const auto on_pages = [&](const std::string& file, const std::string& command) {
        users_admin_client pages(dynamic_cast<dectusers&>(rig.users()));
        if (!file.empty())
            pages.upload(2, file);
        const std::string answer = pages.command(command);
        run_for(100);
        return answer;
    };
    const auto dora = [&] {
        return rig.users().handsets().find_number(party_number::from_text("40"));
    };

    EXPECT_EQ(on_pages("Dora;dora;40;Dora D.\r\n", "do-import"),
              "<import status=\"ok\" counter=\"1\" error-counter=\"0\"/>");
    rig.kitchen.subscribe(doras_handset);
    run_for(500);
    rig.kitchen.locate(doras_handset);
    const fake_call_ptr login =
        rig.kitchen.dial(doras_handset, "*0*40*" + dora()->authentication_code + "#");
    rig.wait(500);
    EXPECT_TRUE(login->is_over());
    EXPECT_TRUE(dora_is_called());

    rig.kitchen.stop();
    rig.kitchen.start("/master 192.0.2.1");
    run_for(100);
    // Dora's handset is still switched on.
    rig.kitchen.send_from_air(sig_event_dect_req{.ipei = doras_handset});
    rig.kitchen.locate(doras_handset);
    EXPECT_TRUE(dora_is_called());

    rig.stop();
    rig.start(dect_system::master_options);
    run_for(180 * ticks_per_second); // until the radio has found the handset
    EXPECT_TRUE(dora_is_called());

    on_pages("",
             lib_string("submit-user /save Delete /cn Dora /guid %H", dora()->get_user()->guid));
    EXPECT_FALSE(dora());
    EXPECT_FALSE(dora_is_called());
}

} // namespace tarv_os
