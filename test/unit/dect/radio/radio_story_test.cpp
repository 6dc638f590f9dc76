// A radio and its master in two devices, with real H.323 between them. The test plays the PBX and
// the handset.
#include "common/dect/users/dectusers.h"
#include "test/unit/rig/dect/dect_radio_rig.h"
#include "test/unit/rig/dect/fake_forwarder.h"
#include "test/unit/rig/media_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static const std::string annas_ipei = "000010000011";

// The devices of the master and of the PBX.
struct real_dect_system : dect_master_rig {
    real_dect_system()
        : dect_master_rig("/mode ACTIVE /pari-active /gk 192.0.2.10 /gk-id PBX", stacks::h323,
                          "1 TEST IP4 AIRSYNC") {
        dynamic_cast<dectusers&>(users()).context().secrets.set_password("system secret");
        vars.create_text("LDAPREP0", "STATUS", -1, "Disabled");
        run_for(1);
    }
    h323_device pbx_box{net, "PBX", ip_addr::v4(192, 0, 2, 10)};
    h323_registrar& pbx = pbx_box.add_gatekeeper("PBX");
};

// A device with a radio, in the same network as the master.
struct real_dect_radio {
    real_dect_radio(dect_master_rig& rig, const std::string& options)
        : media(rig.net, "R1_IP", ip_addr::v4(192, 0, 2, 20)),
          box(rig.net, "R1", ip_addr::v4(192, 0, 2, 20)),
          air(start_module<fake_signaling>("test_fake_signaling", "AIR")),
          commands(command_service::start("CMD0")) {
        air->coders = {coder::g729a, coder::g711a};
        start(options);
    }
    ~real_dect_radio() { end(); }

    void start(const std::string& options) {
        module = start_module<modular>("dectusers", "RADIO1", "0 - PBX0 LOG0 0");
        modman::cmd_cmdline("RADIO1 dectlocalusers USERS");
        modman::cmd_cmdline(
            ("RADIO1 dectradio RADIO R1 1 AIR DISPLAY USERS CMD0 8 4 " + options).c_str());
        users = dynamic_cast<dectlocalusers*>(module->find_entity("USERS"));
        run_for(500);
    }
    void end() {
        module.reset();
        serial_queue_run();
    }
    void send(event e) const {
        air->send_bound(std::move(e));
        run_for(50);
    }

    fake_forwarder forwarder;
    media_device media;
    h323_device box;
    std::unique_ptr<fake_signaling> air;
    std::unique_ptr<command_service> commands;
    std::unique_ptr<modular> module;
    dectlocalusers* users = nullptr;
};

TEST(dect_radio_story, a_handset_of_the_directory_calls_and_is_called) {
    real_dect_system rig;
    rig.add_handset("anna", "10", annas_ipei);
    real_dect_radio radio(rig, "/master 192.0.2.1 /no-tls");
    radio.send(sig_event_dect_req{.ipei = annas_ipei});
    dectlocalendpoint* const anna = radio.users->find_handset(annas_ipei);
    ASSERT_TRUE(anna);

    // Anna switches the handset on.
    radio.send(sig_event_dect_location_update{.ref = anna->reference, .language = 255});
    EXPECT_EQ(radio.air->last<sig_event_dect_location_update_ack>().status, 0u);
    radio.send(sig_event_dect_location_complete{.ref = anna->reference, .language = 255});
    ASSERT_TRUE(rig.pbx.last_reference);
    // Refuses the call that only identifies the master to the PBX.
    rig.pbx.line->listener.send(sig_event_accept{});

    app_call& caller = rig.pbx.line->dial({.cgpn = party_number::from_text("20"),
                                           .cdpn = party_number::from_text("10"),
                                           .sending_complete = true,
                                           .reference = rig.pbx.last_reference,
                                           .media = app_media(channels_command::proposal, 5000)});
    run_for(50);
    const fake_call_ptr ringing = radio.air->take_call(anna->reference);
    ASSERT_TRUE(ringing);
    ringing->alert();
    run_for(50);
    ringing->send(sig_event_conn{});
    run_for(50);
    EXPECT_EQ(caller.received(), "SIG_CALL_PROC SIG_ALERT SIG_FACILITY SIG_CONN");
    EXPECT_EQ(ringing->received(), "SIG_SETUP SIG_CONN_ACK");
    ringing->hang_up();
    run_for(50);
    EXPECT_EQ(caller.received_until_release(), "SIG_REL");
    caller.close();

    const fake_call_ptr dialling = radio.air->offer({.cdpn = party_number::from_text("20"),
                                                     .sending_complete = true,
                                                     .reference = anna->reference,
                                                     .media = {.channel = any_channel}});
    ASSERT_TRUE(dialling);
    run_for(50);
    EXPECT_EQ(rig.pbx.line->offer().cdpn.digits(), "20");
    app_call& called = rig.pbx.line->accept();
    called.send(sig_event_conn{.media = app_media(channels_command::select, 6000)});
    run_for(50);
    EXPECT_EQ(dialling->received(), "SIG_CONN");
    called.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
    called.received_until_release();
    called.close();
    run_for(200);
    EXPECT_TRUE(dialling->is_over());
    for (const char* kind : {"dectradio_call", "dectradio_dectcall", "dectradio_mastercall",
                             "dectmaster_call", "dectmaster_radio_call"})
        EXPECT_TRUE(mem_client_count_is(kind, 0)) << kind;
    EXPECT_TRUE(radio.forwarder.open.empty());
}

// An unknown handset subscribes, and dials the code of a user who has no handset yet.
TEST(dect_radio_story, a_new_handset_logs_in_by_keypad) {
    real_dect_system rig;
    rig.put_entry("Bob", {{"h323", "bob"}, {"e164", "21"}, {"pbx", "<gw name='DECT' ac='1234'/>"}});
    real_dect_radio radio(rig, "/master 192.0.2.1 /no-tls");

    const std::string ipei = "000010000022";
    const octets subscription("\1\2\3\4", 4);
    radio.send(sig_event_dect_subscription{.ipei = ipei, .subscription = byte_view(subscription)});
    run_for(500);
    const dectlocalendpoint* const handset = radio.users->find_handset(ipei);
    ASSERT_TRUE(handset);
    EXPECT_TRUE(handset->is_anonymous());
    radio.send(sig_event_dect_location_update{.ref = handset->reference, .language = 255});
    radio.send(sig_event_dect_location_complete{.ref = handset->reference, .language = 255});

    const fake_call_ptr login = radio.air->offer({.cdpn = party_number::from_text("*0*21*1234#"),
                                                  .sending_complete = true,
                                                  .reference = handset->reference,
                                                  .media = {.channel = any_channel}});
    ASSERT_TRUE(login);
    run_for(2000);
    EXPECT_EQ(login->received(), "SIG_SETUP_ACK SIG_DISC SIG_REL");
    EXPECT_EQ(handset->get_number(), "21");
    EXPECT_TRUE(rig.pbx.last_reference);

    radio.end();
    radio.start("/master 192.0.2.1 /no-tls");
    // The handset is still switched on.
    radio.send(sig_event_dect_req{.ipei = ipei, .ar_request = 1});
    ASSERT_TRUE(radio.users->find_handset(ipei));
    EXPECT_EQ(radio.users->find_handset(ipei)->get_number(), "21");
}

// The radio finds the masters of its network automatically, and registers at the one that knows it.
TEST(dect_radio_story, a_new_radio_is_configured_by_its_master) {
    real_dect_system rig;
    real_dect_radio radio(rig, "/no-tls");
    rig.command("xml-radios /add P-SHORT-S-SHORT /save OK /device-name Lobby");
    run_for(500);
    const std::vector<std::string>& lines = radio.commands->commands;
    ASSERT_EQ(lines.size(), 8u);
    EXPECT_EQ(lines[1], "add RADIO1 RADIO /master-name DECT /master 192.0.2.1");
    EXPECT_EQ(lines[3], "add CMD0 /name Lobby");
    EXPECT_EQ(lines[7], "reset");
    EXPECT_EQ(up_to_zero(rig.vars.value("RADIO", "MASTERPWD")), "system secret");
}

} // namespace tarv_os
