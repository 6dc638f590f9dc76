// Start, command lines and stop of a PBX module, alone and together with other PBXs.
#include "common/os/log_events.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/settings/dyn_instances.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/user_table.h"
#include "common/protocol/kerberos/kerberos_event.h"
#include "common/voip/fty_event.h"
#include "common/voip/port_identification.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/pbx_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

bool reconfigure(started_pbx& running, const std::string& options) {
    return running.pbx().module().update(
        packet(running.pbx().instances().dyn_start_format("PBX0") + options));
}

std::string form_of(started_pbx& running) {
    const char* const words[] = {"xml-info"};
    return running.pbx().admin_cmd(running.log(), words, admin_level::view).str();
}

TEST(pbx_module, takes_its_role_from_the_command_line) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "(none)"},
        {"/start", "<info state=\"Master\" pbx=\".\" node=\"\"/>"},
        {"/start /standby 192.0.2.1 /loc a\"b",
         "<info state=\"Standby\" pbx=\"a&quot;b\" node=\"\"/>"},
        {"/start /standby 192.0.2.1 /slave 192.0.2.2",
         "<info state=\"Slave\" pbx=\".\" node=\"\"/>"},
        {"/mode stdby-slv", "<info state=\"Standby-Slave\" pbx=\".\" node=\"\"/>"}};
    for (const auto& [options, info] : cases) {
        pbx_surroundings world;
        started_pbx running("PBX0", options);
        EXPECT_EQ(world.vars.value("PBX0", "INFO"), info);
        EXPECT_EQ(running.pbx().is_started(), *options != 0);
    }
}

TEST(pbx_module, accepts_only_changes_that_need_no_restart) {
    const std::string same = "/mode master /gk-id pbx.example ";
    pbx_rig rig;
    const pbx_settings& settings = rig.pbx().settings();
    EXPECT_TRUE(reconfigure(
        rig,
        same + "/cfnr 2000 /tones 10 /_access-online /_access-note /_access-dialog /pickup 1"));
    EXPECT_EQ(settings.cfnr, 100000u);
    EXPECT_EQ(settings.default_rights, 8u);
    EXPECT_EQ(byte_view(settings.tone_command(pbx_tone::busy)).characters(),
              "\3TONE?tone=busy&tones=4");

    for (const char* change :
         {"/loc north", "/slave 192.0.2.2", "/static-user-db", "/gk-id other", "/mode slave"}) {
        EXPECT_FALSE(reconfigure(rig, same + change)) << change;
        EXPECT_EQ(settings.cfnr, 100000u);
    }
    EXPECT_HAS(form_of(rig), " reset=\"true\"");
    EXPECT_TRUE(reconfigure(rig, same));
    EXPECT_TRUE(reconfigure(rig, same));
    serial_queue_run();
    EXPECT_EQ(rig.log().received(), "LOG_ALARM LOG_ALARM_CLEAR");
}

TEST(pbx_module, shows_its_errors_but_no_password_in_its_form) {
    pbx_surroundings world;
    started_pbx running("PBX0", "/start /gk-id a@b /appshare-pwd secret");
    EXPECT_EQ(running.pbx().settings().system_name, "PBX0");
    EXPECT_EQ(world.vars.value("PBX0", appshare_password_variable), "secret");
    const std::string form = form_of(running);
    EXPECT_TRUE(form.starts_with("<info admin=\"view\" ")) << form;
    EXPECT_HAS(form, "error=\"&apos;@&apos; not allowed in System Name\"");
    EXPECT_TRUE(str::contains(form, "appshare-pwd=\"********\"") && !str::contains(form, "secret"));
}

TEST(pbx_module, stops_and_starts_again) {
    pbx_rig rig("/trace");
    rig.add_phone("bob", "20");
    const fake_call_ptr call = rig.add_phone("anna", "10").dial("20");

    EXPECT_TRUE(reconfigure(rig, "/gk-id pbx.example"));
    EXPECT_TRUE(reconfigure(rig, "/mode master")); // the PBX is still stopping
    serial_queue_run();
    EXPECT_EQ(rig.pbx().settings().mode, pbx_mode::off);
    EXPECT_HAS(rig.kernel.debug, "PBX Stopped");
    EXPECT_TRUE(call->closed());
    EXPECT_EQ(rig.pbx().users().count() + rig.pbx().legs().count() + rig.stack().signalings.size(),
              0u);
    EXPECT_EQ(rig.vars.value("PBX0", "INFO"), "(none)");

    EXPECT_TRUE(reconfigure(rig, "/mode master /loc north"));
    serial_queue_run();
    const pbx_phone bob = rig.register_phone("bob");
    rig.register_phone("anna").dial("20");
    EXPECT_TRUE(bob.call());
}

TEST(pbx_module, gives_kerberos_its_key_and_the_addresses_to_copy_from) {
    pbx_surroundings world;
    event_recorder<> kerberos;
    started_pbx slave("PBX0", "/mode slave /slave 192.0.2.1 /alt-slave 192.0.2.2 /rep-slave on "
                              "/rep-slave-tls");
    slave.pbx().links().kerberos = &kerberos;
    slave.pbx().secrets().create("shared");
    serial_queue_run();
    EXPECT_EQ(kerberos.received(), "KRB_LDAP_UPDATE_KEY KRB_LDAP_UPDATE_REPLICATOR");
    const auto& copied = kerberos.last<kerberos_event_ldap_update_replicator>();
    EXPECT_EQ(lib_string("%a %a", copied.first, copied.second), "192.0.2.1 192.0.2.2");
    EXPECT_TRUE(copied.tls && copied.on);

    EXPECT_TRUE(reconfigure(slave, ""));
    serial_queue_run();
    EXPECT_EQ(kerberos.received(), "KRB_DEREGISTER_REALM");
}

TEST(pbx_module, starts_further_instances_with_its_own_settings) {
    pbx_rig rig;
    const char* const sub_object[] = {"pbx_admin", "ADMIN", "/trace"};
    dyn_instances& instances = rig.pbx().instances();
    instances.cmd(sub_object);
    EXPECT_EQ(instances.dyn_extra_cmds("PBX0-1"),
              std::vector<std::string>{"cmd PBX0-1 pbx_admin ADMIN"});

    modman::start_cmdline((instances.dyn_start_format("PBX0-1").substr(6) + "/start").c_str());
    const std::unique_ptr<modular> instance(dynamic_cast<modular*>(modman::find("PBX0-1")));
    serial_queue_run();
    EXPECT_TRUE(modular_to_api(instance.get())->settings().is_dyn_instance);
    EXPECT_FALSE(rig.pbx().settings().is_dyn_instance);
    EXPECT_NE(rig.vars.value("PBX0-1", "STATE"), "(none)");
    EXPECT_EQ(rig.vars.value("LOGIN", "PBX0-1"), "(none)");
    EXPECT_EQ(rig.vars.value("LOGIN", "PBX0"),
              "<login mod=\"PBX0\"><if if=\"ADMIN\" file=\"pbx_config.xml%3fxsl=admin.xsl\" "
              "text=\"PBX Administration\"/></login>");
}

TEST(pbx_module, lets_users_log_in_by_name) {
    pbx_rig rig;
    rig.pbx().secrets().create("pbx-secret");
    const std::string password = hex_of_bytes(*rig.pbx().secrets().encipher("secret"));
    rig.put_entry("Anna",
                  {{"h323", "anna"}, {"pbx", "<user admin='full' pwd='" + password + "'/>"}});
    rig.put_user("bob", "20", {"<user admin='all-objects' pwd='" + password + "'/>"});

    const modular_account anna = rig.pbx().module().lookup("anna", true, 0);
    EXPECT_TRUE(anna.name == "Anna" && anna.password == "secret" && anna.admin);
    EXPECT_FALSE(rig.pbx().module().lookup("bob", true, 0).admin);
    EXPECT_FALSE(rig.pbx().module().lookup("_MOH_", true, 0).name);
}

TEST(pbx_peers, a_slave_registers_its_location_at_its_master) {
    pbx_surroundings world;
    world.vars.create("PBX1", "AUTH", -1, std::string_view("secret"));
    started_pbx master("PBX0", "/start");
    started_pbx slave("PBX1",
                      "/start /slave 192.0.2.1 /loc north /gk-id north.example /slave-gk-id PBX0");
    fake_signaling& upstream = *slave.stack().signalings.at(1);
    EXPECT_EQ(upstream.config.gk_id, "PBX0");
    EXPECT_EQ(byte_view(upstream.config.key).characters(), "secret");
    const octets document = upstream.last<ras_event_start>().data;
    EXPECT_EQ(byte_view(document).characters(), "<slave module=\"PBX1\" gk-id=\"north.example\"/>");

    master.put_user("north", "7", {"<pseudo type='loc'/>"});
    const context_t reference =
        master.stack().admit(alias_list_take_h323(upstream.config.alias),
                             {.addr = ip_addr::v4(192, 0, 2, 2), .parameter = document});
    const pbx_address found = master.pbx().peers().location_address("north");
    EXPECT_EQ(lib_string("%a:%u,%u %s", found.addr, found.http_port, found.https_port, found.path),
              "192.0.2.2:80,443 PBX1");
    EXPECT_EQ(master.pbx().users().find_domain("north.example"), &master.user("north"));
    master.add_phone("anna", "10").dial(pbx_phone::setup_to("nina@north.example"));
    const fake_call_ptr abroad = master.phones().take_call(reference);
    EXPECT_EQ(lib_string("%n", abroad->setup().cdpn) + abroad->setup().dest_email.utf8(),
              "nina@north.example");
    master.stack().unregister(reference);
    EXPECT_EQ(master.pbx().users().find_domain("north.example"), nullptr);

    std::ignore = upstream.received();
    for (const char* typed : {"new%20secret", "********"}) { // the stars keep the password
        const char* const form[] = {"form", "/slave-pwd", typed};
        slave.pbx().admin_cmd(slave.log(), form, admin_level::none);
        serial_queue_run();
    }
    EXPECT_EQ(upstream.received(), "RAS_UPDATE_KEY");
    EXPECT_EQ(byte_view(upstream.last<ras_event_update_key>().key.view()).characters(),
              "new secret");

    upstream.send_bound(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 1)});
    serial_queue_run();
    EXPECT_EQ(world.vars.value("PBX1", "INFO"),
              "<info state=\"Slave\" pbx=\"north\" node=\"\" reg=\"192.0.2.1\"/>");
    EXPECT_TRUE(reconfigure(slave, ""));
    serial_queue_run();
    EXPECT_TRUE(slave.stack().signalings.empty());
}

// Otherwise its master can't call it.
TEST(pbx_peers, a_slave_behind_a_nat_opens_a_connection) {
    pbx_surroundings world;
    started_pbx slave("PBX0", "/mode slave /slave 192.0.2.1 /loc north");
    fake_signaling& to_master = *slave.stack().signalings.at(1);
    to_master.come_up({.addr = ip_addr::v4(192, 0, 2, 1)});
    EXPECT_FALSE(to_master.take_call());
    to_master.come_up({.addr = ip_addr::v4(192, 0, 2, 1), .keep_connection = true});
    const fake_call_ptr opened = to_master.take_call();
    ASSERT_TRUE(opened);
    EXPECT_TRUE(is_port_identification(opened->setup()));
    opened->hang_up();
    EXPECT_TRUE(opened->closed());
}

TEST(pbx_peers, a_standby_serves_only_while_the_active_pbx_is_down) {
    pbx_surroundings world;
    started_pbx standby("PBX0", "/mode stdby-slv /slave 192.0.2.1 /standby 192.0.2.2 /loc north");
    fake_signaling &to_master = *standby.stack().signalings.at(1),
                   &to_active = *standby.stack().signalings.at(2);
    EXPECT_EQ(alias_list_take_h323(to_active.config.alias), "north_standby");
    EXPECT_EQ(to_master.received(), "RAS_STOP");

    to_active.send_bound(ras_event_registration_down{});
    EXPECT_TRUE(standby.add_phone("anna", "10").reference);
    EXPECT_EQ(to_master.received(), "RAS_START");
    to_master.send_bound(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 1)});
    serial_queue_run();
    const fake_call_ptr lamp_at_master = to_master.offer(
        {.cdpn = party_number::from_text("10"),
         .sending_complete = true,
         .facilities = event_to_packet(event_list(fty_event_dialog_info_subscribe{}))});
    ASSERT_TRUE(lamp_at_master);
    EXPECT_FALSE(lamp_at_master->is_over());

    std::ignore = standby.stack().gatekeeper.received();
    to_active.send_bound(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 2)});
    serial_queue_run();
    EXPECT_TRUE(lamp_at_master->is_over()) << "the active PBX now has Anna's calls";
    EXPECT_EQ(to_master.received(), "RAS_STOP");
    EXPECT_EQ(standby.stack().gatekeeper.received(), "RAS_REGISTRATION_VERIFY");
    EXPECT_FALSE(standby.register_phone("anna").reference);
    EXPECT_EQ(standby.stack().gatekeeper.last<ras_event_registration_reject>().addr,
              ip_addr::v4(192, 0, 2, 2));
}

} // namespace
