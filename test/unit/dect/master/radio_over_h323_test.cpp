#include "common/dect/users/credentials.h"
#include "common/dect/users/dectusers.h"
#include "test/unit/rig/dect/dect_master_rig.h"
#include "test/unit/rig/h323_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

struct dect_network : dect_master_rig {
    explicit dect_network(const std::string& options = "/mode ACTIVE")
        : dect_master_rig(options, stacks::h323) {
        dynamic_cast<dectusers&>(users()).context().secrets.set_password("system secret");
        run_for(1);
    }

    // Registers a device at another address, and waits until the registration is complete.
    app_line& add_client(h323_device& from, const char* gatekeeper, const char* password = nullptr,
                         const char* role = dect_role::radio) {
        const dect_registration_target at{.addr = box().addr,
                                          .gk_id = gatekeeper,
                                          .key = from.provider().protect_password(password)};
        app_line& made = from.create_line(
            dect_registration("", from.provider(), at, dect_alias(role, "lobby-20")));
        made.send(ras_event_start{});
        run_for(200);
        return made;
    }
};

std::string messages_to(app_line& line) {
    std::string all;
    for (const event& e : line.events)
        if (const auto* data = e.as<ras_event_tarvelonics_data>())
            all += data->data.str() + '\n';
    return all;
}

} // namespace

TEST(radio_over_h323, only_devices_with_the_password_register_as_radios) {
    dect_network rig;
    h323_device lobby(rig.net, "LOBBY", ip_addr::v4(192, 0, 2, 20));
    app_line& client = rig.add_client(lobby, "DECT", "guessed");
    EXPECT_EQ(messages_to(client), "");
    client.close();
    app_line& radio = rig.add_client(lobby, "DECT", "system secret");
    EXPECT_EQ(messages_to(radio),
              "<master cmd=\"info\" id=\"0\" region-code=\"\" dev-mm-support=\"0\"/>\n");
    rig.command("unreg lobby-20");
    EXPECT_EQ(radio.received(), "RAS_REGISTRATION_UP RAS_TARVELONICS_DATA RAS_REGISTRATION_DOWN");
    radio.close();
}

TEST(radio_over_h323, an_unconfigured_device_gets_its_configuration_and_nothing_else) {
    dect_network rig;
    h323_device lobby(rig.net, "LOBBY", ip_addr::v4(192, 0, 2, 20));
    app_line& client = rig.add_client(lobby, "RADIOS-UNINIT");
    const auto ask = [&](dect_message message) {
        client.send(ras_event_tarvelonics_data{.data = write_dect_message(std::move(message))});
        run_for(50);
    };
    ask(users_message(users_request{.all = true, .sys_config = true}));
    ask(radio_request{.ipei = "000010000011", .ar_request = true});
    EXPECT_EQ(client.received(), "RAS_REGISTRATION_UP");

    rig.command("xml-radios /add lobby-20 /save OK /device-name Lobby");
    run_for(50);
    const std::string given = messages_to(client);
    EXPECT_EQ(given.substr(0, given.find(" device-name")),
              "<config master-ip=\"192.0.2.1\" name=\"DECT\" pwd=\"system secret\"");
    client.close();
}

// The primary master and the standby receive the new password one after the other.
TEST(radio_over_h323, a_standby_comes_back_with_the_new_password) {
    dect_network rig("/mode STANDBY /pri-ip 192.0.2.20");
    h323_device primary(rig.net, "PRIMARY", ip_addr::v4(192, 0, 2, 20));
    h323_registrar& gatekeeper = primary.add_gatekeeper("DECT");
    const auto register_anew = [&](const char* password) {
        gatekeeper.password = primary.provider().protect_password(password);
        gatekeeper.send(ras_event_registration_verify{.unregister = true});
        run_for(20000);
        return gatekeeper.last<ras_event_registration>().authenticated;
    };
    register_anew("system secret");
    EXPECT_NE(register_anew("system secret"), 0u);
    gatekeeper.forget();
    dynamic_cast<dectusers&>(rig.users()).context().secrets.set_password("another one");
    EXPECT_NE(register_anew("another one"), 0u);
}

// Three gatekeepers of the master use the system's name. A registration is offered to each in turn.
TEST(radio_over_h323, each_device_finds_the_gatekeeper_for_its_role) {
    for (const char* role :
         {dect_role::radio, dect_role::standby, dect_role::mirror, dect_role::broadcast}) {
        dect_network rig("/mode MIRROR /pri-ip 192.0.2.20");
        rig.vars.create("MASTER", "MIRROR-ACTIVE", -1, std::string_view("1000"));
        run_for(3000); // no other mirror is present, so this one stays active
        h323_device other(rig.net, "OTHER", ip_addr::v4(192, 0, 2, 20));
        app_line& made = rig.add_client(other, "DECT", "system secret", role);
        EXPECT_EQ(made.received().substr(0, 19), "RAS_REGISTRATION_UP") << role;
        made.close();
        app_line& client = rig.add_client(other, "DECT", "guessed", role);
        EXPECT_EQ(client.received().find("RAS_REGISTRATION_UP"), std::string::npos) << role;
        client.close();
    }
}

// Without the reason, radios would wait for an answer before they try the other master.
TEST(radio_over_h323, an_inactive_mirror_gives_the_reason_for_each_refusal) {
    dect_network rig("/mode MIRROR /pri-ip 192.0.2.20");
    h323_device lobby(rig.net, "LOBBY", ip_addr::v4(192, 0, 2, 30));
    const auto reason_for = [&](const char* role) {
        app_line& refused = rig.add_client(lobby, "DECT", "system secret", role);
        const auto* down =
            refused.events.empty() ? nullptr : refused.events[0].as<ras_event_registration_down>();
        const uint16_t reason = down ? down->reason & 0x3f : 0;
        refused.close();
        return reason;
    };
    EXPECT_EQ(reason_for(dect_role::radio), 51);
    EXPECT_EQ(reason_for(dect_role::standby), 51);
    h323_device other(rig.net, "OTHER", ip_addr::v4(192, 0, 2, 20));
    app_line& peer = rig.add_client(other, "DECT", "system secret", dect_role::mirror);
    EXPECT_EQ(reason_for(dect_role::mirror), 40);
    peer.close();
}

TEST(radio_over_h323, a_mirror_that_becomes_a_single_master_leaves_no_objects) {
    dect_network rig("/mode MIRROR /pri-ip 192.0.2.20");
    h323_device other(rig.net, "OTHER", ip_addr::v4(192, 0, 2, 20));
    app_line& peer = rig.add_client(other, "DECT", "system secret", dect_role::mirror);
    EXPECT_TRUE(mem_client_count_is("dectmaster_mirror_registration", 1));
    rig.update("/mode ACTIVE");
    run_for(3000);
    EXPECT_TRUE(mem_client_count_is("dectmaster_mirror", 0));
    EXPECT_TRUE(mem_client_count_is("dectmaster_mirror_registration", 0));
    peer.close();
}

} // namespace tarv_os
