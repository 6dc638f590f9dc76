#include "common/dect/master/peers/mirror_decision.h"
#include "common/dect/users/credentials.h"
#include "common/dect/users/dectusers.h"
#include "test/unit/dect/master/peer_messages.h"
#include "test/unit/rig/played_directory.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(mirror_decision, leaves_one_active) {
    using enum mirror_state;
    using step = mirror_step;
    static constexpr struct {
        mirror_side own, other;
        mirror_step decided;
    } rows[] = {
        {{active, 2000, "1"}, {active, 1000, "2"}, step::none},
        {{active, 1000, "2"}, {active, 2000, "1"}, step::deactivate},
        {{active, 1000, "2"}, {active, 1000, "1"}, step::none},
        {{active, 1000, "1"}, {active, 1000, "2"}, step::deactivate},
        {{active, 1000, "1"}, {inactive, 2000, "2"}, step::try_to_activate},
        {{inactive, 0, "2"}, {active, 1000, "1"}, step::deactivate},
        {{inactive, 1000, "1"}, {inactive, 0, "2"}, step::try_to_activate},
        {{inactive, 0, "2"}, {inactive, 1000, "1"}, step::deactivate},
        {{inactive, 1000, "1"}, {inactive, 2000, "2"}, step::try_to_activate},
        {{inactive, 2000, "2"}, {inactive, 1000, "1"}, step::deactivate},
        {{inactive, 0, "2"}, {inactive, 0, "1"}, step::try_to_activate},
        {{inactive, 0, "1"}, {inactive, 0, "2"}, step::none},
        {{inactive, 1000, "1"}, {inactive, 1000, "1"}, step::none},
    };
    for (const auto& row : rows)
        EXPECT_EQ(decide(row.own, row.other), row.decided) << "row " << &row - rows;
}

namespace {

constexpr ip_addr other_mirror = ip_addr::v4(192, 0, 2, 9);

// The directory service of this device. It copies the other mirror's directory, and offers its own.
struct directory_holder {
    std::unique_ptr<played_directory> copies = played_directory::start("COPIES");
};

struct mirror_rig : directory_holder, dect_master_rig {
    mirror_rig()
        : dect_master_rig("/mode MIRROR /pri-ip 192.0.2.9", stacks::played,
                          "0 TEST IP4 AIRSYNC COPIES COPIES") {}

    fake_signaling& client() { return radios().signaling_of("DECTMASTER-MIRROR-CLIENT"); }
    void send(event e) {
        client().send_bound(std::move(e));
        serial_queue_run();
    }
    void connect() { send(ras_event_registration_up{.addr = other_mirror}); }
    void send_lines(std::string_view lines) {
        while (!lines.empty())
            send(ras_event_tarvelonics_data{.data = packet(str::take_line(lines))});
    }
    // Registers the other mirror at this one.
    dect_test_radio add_peer(const char* name = "box-2") {
        return register_at("DECT+", std::string("MASTER-MIRROR:") + name,
                           {.addr = other_mirror, .port = 1719, .authenticated = 1});
    }
    std::string messages_to(const dect_test_radio& peer) {
        std::string lines;
        for (event& e : radios().signaling_of("DECTMASTER-MIRROR-SERVER").events)
            if (auto* data = e.as<ras_event_tarvelonics_data>();
                data && data->data && data->reference == peer.reference)
                lines += std::exchange(data->data, {}).str() + '\n';
        return lines;
    }
    void copied() {
        copies->connection.send_bound(
            ldap_event_replication_update{ldap_replicator_state::completed});
        serial_queue_run();
    }
    bool acts() { return add_radio("r-1").reason != 51; }
    void set_password(const char* password) {
        dynamic_cast<dectusers&>(users()).context().secrets.set_password(password);
        run_for(1);
    }
};

} // namespace

TEST(dectmaster_mirror, is_active_after_manual_activation) {
    mirror_rig rig;
    EXPECT_FALSE(rig.acts());
    rig.send(ras_event_registration_down{.reason = 1});
    EXPECT_FALSE(rig.acts()) << "it has no handsets";

    rig.vars.create_text("MASTER", "MIRROR-ACTIVE", -1, "1000");
    rig.send(ras_event_registration_down{.reason = 1});
    EXPECT_EQ(rig.alarms(), "!30206 DECT\n");
    EXPECT_TRUE(rig.acts());

    // Both mirrors are active, but the other one was activated later, so this one gives way.
    rig.connect();
    rig.send_lines(
        "<master-mirror cmd=\"info\" state=\"active\" active-ts=\"2000\" serial-no=\"1\"/>");
    EXPECT_EQ(rig.alarms(), "!30207 DECT\n");
    EXPECT_FALSE(rig.acts());
    EXPECT_EQ(rig.vars.value("MASTER", "MIRROR-ACTIVE"), "(none)");
}

TEST(dectmaster_mirror, the_other_mirror_takes_over_all_handsets_and_radios) {
    std::string messages;
    {
        mirror_rig rig;
        add_anonymous(rig, 25);
        rig.vars.create_text("MASTER", "MIRROR-ACTIVE", -1, "1000");
        rig.send(ras_event_registration_down{.reason = 1});
        rig.add_radio("r-1");
        const dect_test_radio peer = rig.add_peer();
        run_for(100);
        messages = rig.messages_to(peer);
        EXPECT_EQ(summary(messages),
                  "start active; add 10; add 10; add 5; init r-1=; init; complete; ");
        EXPECT_EQ(rig.add_peer().reason, 40);
        EXPECT_EQ(rig.add_peer("hall-2").reason, 40);
    }
    mirror_rig rig;
    kernel::set_date(3000);
    add_anonymous(rig, 1, 3); // a handset left from an old copy
    rig.connect();
    EXPECT_EQ(rig.copies->connection.last<ldap_event_replicator_config>().server, "192.0.2.9:636");
    rig.send_lines(messages);
    EXPECT_EQ(rig.vars.value("MASTER", "MIRROR-SYNC"), "(none)") << "the directory is missing";
    rig.copied();
    EXPECT_EQ(rig.vars.value("MASTER", "MIRROR-SYNC"), "");
    EXPECT_FALSE(rig.acts());

    rig.send(ras_event_registration_down{.reason = 2}); // the other mirror may only be restarting
    run_for(2999);
    EXPECT_FALSE(rig.acts());
    run_for(1);
    EXPECT_TRUE(rig.acts());
    EXPECT_EQ(rig.vars.value("MASTER", "MIRROR-SYNC"), "(none)");
    EXPECT_EQ(rig.vars.value("MASTER", "MIRROR-ACTIVE"), "3000");
    // An active mirror keeps its own handsets, whatever the other one sends.
    rig.send_lines(
        write_dect_message(users_message(users_handsets{.command = users_command::del_all_anon}))
            .str());
    EXPECT_EQ(count_anonymous(rig), 25u);
}

// If the directory kept the old password, the other mirror couldn't copy it after a restart.
TEST(dectmaster_mirror, its_directory_uses_the_new_password) {
    mirror_rig rig;
    rig.set_password("first");
    rig.connect();
    event_recorder<ldap_conn>& copy = rig.copies->connection;
    EXPECT_EQ(copy.last<ldap_event_replicator_config>().password, "first");
    rig.set_password("second");
    copy.last<ldap_event_replicator_close>();
    copy.send_bound(ldap_event_replicator_close{});
    serial_queue_run();
    EXPECT_EQ(copy.last<ldap_event_replicator_config>().password, "second");

    rig.vars.create_text("MASTER", "MIRROR-ACTIVE", -1, "1000");
    rig.send(ras_event_registration_down{.reason = 1});
    EXPECT_EQ(rig.copies->last<ldap_event_server_map_dn>().password, "second");
    rig.set_password("third");
    EXPECT_EQ(rig.copies->last<ldap_event_server_map_dn>().password, "third");
}

TEST(dectmaster_mirror, admits_only_other_mirrors) {
    mirror_rig rig;
    EXPECT_EQ(rig.register_at("DECT+", "MASTER-MIRROR:box-2", {.addr = other_mirror}).reason, 33);
    EXPECT_EQ(rig.register_at("DECT+", "master-mirror:box-2", {.authenticated = 1}).reason, 33);
    EXPECT_EQ(rig.register_at("DECT+", "RADIO:box-2", {.authenticated = 1}).reason, 33);
    EXPECT_NE(rig.add_peer().reference, 0u);
}

} // namespace tarv_os
