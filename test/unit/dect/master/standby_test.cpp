#include "test/unit/dect/master/peer_messages.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

constexpr ip_addr standby_address = ip_addr::v4(192, 0, 2, 30);

dect_test_radio add_standby(dect_master_rig& rig, const std::string& name) {
    return rig.register_at("DECT", "MASTER-STANDBY:" + name,
                           {.addr = standby_address, .port = 1718, .authenticated = 1});
}

// A standby master. The test plays the primary master.
struct standby_rig : dect_master_rig {
    standby_rig() : dect_master_rig("/mode STANDBY /pri-ip 192.0.2.1") {}

    fake_signaling& primary() { return radios().signaling_of("DECTMASTER-STANDBY"); }
    void send(event e) {
        primary().send_bound(std::move(e));
        serial_queue_run();
    }
    void send(dect_message message) {
        send(ras_event_tarvelonics_data{.data = write_dect_message(std::move(message))});
    }
    void list(const char* name, const char* id) { send(standby_radio{.name = name, .value = id}); }
    std::string stored_radios() {
        std::string all;
        for (auto at = vars.read_next_left("DECT/RADIOS", nullptr);
             at && at->name.view().starts_with("DECT/RADIOS/");
             at = vars.read_next_left(at->name.c_str(), nullptr))
            all += lib_string("%s=%s ", at->name.view().substr(12), at->str());
        return all;
    }
};

} // namespace

TEST(standby_masters, a_standby_gets_the_radios_and_the_anonymous_handsets) {
    dect_master_rig rig;
    rig.add_radio("b-2");
    rig.add_radio("a-1", ":9").leave(); // the radio a-1 leaves and comes back
    rig.add_radio("a-1");
    add_anonymous(rig, 25);
    const dect_test_radio standby = add_standby(rig, "box-1");
    EXPECT_EQ(summary(standby.received()), "init a-1=; init b-2=; init; ");
    EXPECT_EQ(rig.vars.value("MASTER", "STANDBY"), "192.0.2.30");
    run_for(4);
    EXPECT_EQ(standby.received(), "");
    for (const char* batch : {"clear 0; add 10; ", "add 10; ", "add 5; ", ""}) {
        run_for(batch[0] == 'c' ? 1 : 5);
        EXPECT_EQ(summary(standby.received()), batch);
    }
    EXPECT_TRUE(mem_client_count_is("dectmaster_standby_info_timer", 0));

    rig.add_radio("c-3");
    EXPECT_EQ(summary(standby.received()), "update c-3=; ");
    EXPECT_EQ(add_standby(rig, "box-1").reason, 40);
    standby.leave();
    EXPECT_NE(add_standby(rig, "box-1").reference, 0u);
}

// The standby reads at most 2047 bytes of a message, so long keys need more messages.
TEST(standby_masters, handsets_with_long_keys_are_transferred_too) {
    dect_master_rig rig;
    add_anonymous(rig, 25, 32);
    const dect_test_radio standby = add_standby(rig, "box-1");
    run_for(100);
    size_t arrived = 0;
    const std::string messages = standby.received();
    for (std::string_view rest = messages; !rest.empty();) {
        const std::string_view line = str::take_line(rest);
        EXPECT_LE(line.size(), max_dect_message);
        for (size_t at = 0; (at = line.find("<ep ", at)) != line.npos; ++at)
            ++arrived;
    }
    EXPECT_EQ(arrived, 25u);
}

TEST(standby_link, takes_over_when_the_primary_is_lost_and_steps_back) {
    static constexpr std::pair<uint16_t, bool> losses[] = {
        {1, true}, {2, false}, {3, false}, {288, true}, {296, false}};
    for (const auto& [reason, takes_over] : losses) {
        standby_rig rig;
        rig.send(ras_event_registration_up{});
        EXPECT_EQ(rig.add_radio("a-1").reason, 36);
        rig.send(ras_event_registration_down{.reason = reason});
        EXPECT_EQ(rig.alarms(), takes_over ? "+30201 DECT\n" : "") << reason;
        EXPECT_EQ(rig.add_radio("a-1").reference != 0, takes_over) << reason;
        rig.send(ras_event_registration_up{});
        EXPECT_EQ(rig.alarms(), takes_over ? "-30201 DECT\n" : "") << reason;
        EXPECT_EQ(rig.add_radio("b-2").reason, 36);
    }
}

TEST(standby_link, ends_the_alarm_of_its_emergency_number_when_it_steps_back) {
    standby_rig rig;
    rig.update("/mode STANDBY /pri-ip 192.0.2.1 /em-reg-name help");
    rig.send(ras_event_registration_down{.reason = 1});
    rig.pbx().signalings.front()->send_bound(ras_event_registration_down{.reason = 1});
    serial_queue_run();
    EXPECT_EQ(rig.alarms(), "+30201 DECT\n+30203 DECT\n");
    rig.send(ras_event_registration_up{});
    EXPECT_EQ(rig.alarms(), "-30201 DECT\n-30203 DECT\n");
}

TEST(standby_link, keeps_a_copy_of_the_primarys_radios) {
    standby_rig rig;
    for (const char* name : {"a-1", "b-2", "d-4"})
        rig.list(name, "7,x");
    rig.send(standby_radio{});
    EXPECT_EQ(rig.stored_radios(), "a-1=7, b-2=7, d-4=7, ");

    rig.list("b-2", "8");
    rig.list("c-3", "9"); // the connection is lost, and the primary sends its list again
    rig.list("b-2", "8");
    rig.send(standby_radio{});
    EXPECT_EQ(rig.stored_radios(), "b-2=8, ");

    rig.send(standby_radio{.command = standby_command::update, .name = "e-5", .value = "5"});
    rig.send(standby_radio{.command = standby_command::remove, .name = "b-2", .value = "8"});
    EXPECT_EQ(rig.stored_radios(), "e-5=5, ");

    // Radios count as missing only after they have had time to register.
    rig.send(ras_event_registration_down{.reason = 1});
    std::ignore = rig.alarms();
    run_for(15000);
    EXPECT_EQ(rig.alarms(), "+30204 DECT: e-5\n");
}

// The subscription and the key may arrive within one second.
TEST(standby_link, receives_the_subscription_and_then_the_cipher_key_of_a_handset) {
    standby_rig rig;
    const auto bytes = [](const char* text) { return octets(byte_view(std::string_view(text))); };
    const std::string ipei = "000010000011";
    const auto send = [&](octets subscription, octets key) {
        rig.send(users_message(users_handsets{.command = users_command::add_anon,
                                              .handsets = {{.ipei = ipei,
                                                            .subscription = subscription,
                                                            .cipher_key = key,
                                                            .anonymous = true,
                                                            .time_stamp = 3000}}}));
        const dectendpoint* handset = rig.users().handsets().find(ipei);
        return handset->subscription == subscription && handset->cipher_key == key;
    };
    EXPECT_TRUE(send({}, {}));
    EXPECT_TRUE(send(bytes("subs"), {}));
    EXPECT_TRUE(send(bytes("subs"), bytes("key")));
    EXPECT_FALSE(send(bytes("subs"), {})) << "an older copy";
    EXPECT_FALSE(send(bytes("other"), {}));
}

TEST(standby_link, takes_over_with_all_handsets) {
    std::string messages;
    {
        dect_master_rig rig;
        add_anonymous(rig, 25);
        const dect_test_radio standby = add_standby(rig, "box-1");
        run_for(100);
        messages = standby.received();
    }
    standby_rig rig;
    add_anonymous(rig, 1, 3);
    for (std::string_view rest = messages; !rest.empty();)
        rig.send(ras_event_tarvelonics_data{.data = packet(str::take_line(rest))});
    EXPECT_EQ(count_anonymous(rig), 25u);

    rig.update("/mode ACTIVE"); // the former standby is the active master now
    rig.send(users_message(users_handsets{.command = users_command::del_all_anon}));
    EXPECT_EQ(count_anonymous(rig), 25u);
}

} // namespace tarv_os
