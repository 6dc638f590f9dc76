#include "common/dect/master/handsets/dectmaster_ep.h"
#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static constexpr char pbx_signaling[] = "MASTER_EP-SIG";
static constexpr char annas_handset[] = "000010000011";

static std::string aliases(const fake_signaling& sig) {
    std::string all;
    for (const alias_entry& each : alias_list_entries(sig.config.alias))
        all += each.type == alias_type::h323 ? str::ucs2_to_utf8(each.name()) : each.value;
    return all;
}

TEST(handset_registration, each_handset_registers_at_the_pbx) {
    dect_master_rig rig("/mode ACTIVE /gk 192.0.2.10 /alt-gk 192.0.2.11 /gk-id PBX /reg-ttl 60");
    rig.add_handset("anna", "10", annas_handset);
    fake_signaling& sig = rig.pbx().signaling_of(pbx_signaling);
    EXPECT_EQ(aliases(sig), "anna");
    EXPECT_EQ(sig.config.addr, ip_addr::v4(192, 0, 2, 10));
    EXPECT_EQ(sig.config.alt_gk, ip_addr::v4(192, 0, 2, 11));
    EXPECT_EQ(sig.config.gk_id, "PBX");
    EXPECT_EQ(sig.config.options, 0x13 | 0x400000ull << 32);
    EXPECT_EQ(sig.received(), "RAS_STOP RAS_START");
    dectmaster_ep& endpoint = *rig.master().find_ep_by_number("10");
    EXPECT_FALSE(endpoint.is_registered());

    const ip_addr at = ip_addr::v4(192, 0, 2, 10);
    sig.send_bound(ras_event_registration_up{.addr = at});
    serial_queue_run();
    EXPECT_TRUE(endpoint.is_registered());
    EXPECT_EQ(endpoint.registered_at(), at);
    fake_call_ptr dummy = sig.take_call();
    ASSERT_TRUE(dummy);
    EXPECT_FALSE(dummy->setup().cdpn);
    dummy->hang_up();
    EXPECT_TRUE(dummy->closed());
    EXPECT_TRUE(mem_client_count_is("dectmaster_gk_dummy_call", 0));

    rig.users().handsets().delete_handset(annas_handset);
    serial_queue_run();
    EXPECT_EQ(rig.pbx().count(pbx_signaling), 0u);
    EXPECT_TRUE(mem_client_count_is("dectmaster_ep", 0));
}

TEST(handset_registration, uses_the_password_of_the_user_or_of_the_system) {
    dect_master_rig rig;
    const std::array<char, 16> of_system{"master"};
    rig.vars.create("PBX0", "PWD", -1, {of_system.data(), of_system.size()});
    const auto give_anna = [&](const char* password) {
        rig.put_entry("anna", {{"h323", "anna"},
                               {"e164", "10"},
                               {"password", password},
                               {"pbx", "<gw name='DECT' ipei='000010000011' subs='0102'/>"}});
    };
    give_anna("one");
    fake_signaling& sig = rig.pbx().signaling_of(pbx_signaling);
    EXPECT_EQ(byte_view(sig.config.key).characters(), "one");
    const auto key = [&] {
        return std::string(byte_view(sig.last<ras_event_update_key>().key.view()).characters());
    };
    give_anna("two");
    EXPECT_EQ(key(), "two");
    rig.update("/mode ACTIVE /reg-system-password");
    EXPECT_EQ(key(), "master");
    rig.update("/mode ACTIVE");
    EXPECT_EQ(key(), "two");
}

TEST(handset_registration, works_over_real_stacks) {
    for (const char* protocol : {"H323", "SIP"}) {
        const ip_addr at = ip_addr::v4(192, 0, 2, 9);
        dect_master_rig rig(
            lib_string("/mode ACTIVE /gk 192.0.2.9 /gk-id pbx.example /prot %s", protocol),
            dect_master_rig::stacks::sip);
        h323_device box(rig.net, "PBX", at);
        const auto sip = start_module<module_entity>("sip", "PBX_SIP", "0 PBX_TCP");
        voip_provider& stack = str::view(protocol) == "SIP" ? provider_in(*sip) : box.provider();
        app_line line(stack,
                      {.voip_type = voip_type::registrar, .options = voip_option::send_facilities});
        line.listen();
        h323_registrar registrar(stack, "pbx.example");
        registrar.line = &line;

        rig.add_handset("anna", "10", annas_handset);
        run_for(5 * ticks_per_second);
        const dectmaster_ep* endpoint = rig.master().find_ep_by_number("10");
        EXPECT_TRUE(endpoint->is_registered()) << protocol;
        EXPECT_EQ(endpoint->registered_at(), at) << protocol;
        rig.users().handsets().delete_handset(annas_handset);
        run_for(5 * ticks_per_second);
        registrar.last<ras_event_unregistration>();
        EXPECT_TRUE(mem_client_count_is("dectmaster_ep", 0)) << protocol;

        // Ben's handset is still registered when the master ends.
        rig.add_handset("ben", "11", annas_handset);
        run_for(5 * ticks_per_second);
        EXPECT_TRUE(rig.master().find_ep_by_number("11")->is_registered()) << protocol;
        line.close();
    }
    EXPECT_EQ(h323_rig::alive(), "");
}

} // namespace tarv_os
