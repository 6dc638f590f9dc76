#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(master_update, reports_when_a_line_needs_a_restart) {
    static constexpr struct {
        const char *first, *second;
        bool applied;
    } rows[] = {
        {"/mode ACTIVE", "/mode ACTIVE", true},
        {"/mode ACTIVE", "/mode ACTIVE /users-per-sec 900 /id 7 /em-reg-name help", true},
        // /pri-ip has no effect in this mode.
        {"/mode ACTIVE", "/mode ACTIVE /pri-ip 192.0.2.9", true},
        {"/mode ACTIVE", "/mode DEPLOY", false},
        {"/mode ACTIVE", "/mode ACTIVE /gk 192.0.2.9", false},
        {"/mode ACTIVE", "/mode ACTIVE /pari-active", false},
        {"/mode ACTIVE", "/mode ACTIVE /reg-system-password", true},
        {"/mode ACTIVE", "/mode ACTIVE /nopwd", true},
        {"/mode ACTIVE /nopwd", "/mode ACTIVE", false},
        {"/mode ACTIVE /pari-active", "/mode ACTIVE /pari-active", true},
        {"/mode ACTIVE /pari-active", "/mode ACTIVE", false},
        {"/mode DEPLOY", "/mode DEPLOY", true}, // the mode DEPLOY always enables PARI
    };
    for (const auto& [first, second, applied] : rows) {
        dect_master_rig rig(first);
        EXPECT_EQ(rig.update(second), applied) << first << ", " << second;
    }
}

// /nopwd and /verify-pbx-conn apply only to radios that register later.
TEST(master_update, registered_radios_stay_when_admission_becomes_stricter) {
    dect_master_rig rig("/mode ACTIVE /nopwd");
    event_recorder<>& radios = rig.radios().gatekeeper_of(rig.users().system_name());
    std::ignore = radios.received();
    rig.update("/mode ACTIVE /verify-pbx-conn");
    EXPECT_EQ(radios.received(), "");
}

TEST(master_update, radios_get_their_settings_for_each_changed_group) {
    dect_master_rig rig("/mode ACTIVE");
    const dect_test_radio radio = rig.add_radio("ZB11-01");
    std::ignore = radio.received();
    rig.update("/mode ACTIVE /id 7 /region-code 05 /record http://192.0.2.9/");
    const std::string settings = "<master cmd=\"info\" id=\"7\" region-code=\"05\" "
                                 "dev-mm-support=\"0\" record=\"http://192.0.2.9/\"/>\n";
    EXPECT_EQ(radio.received(), settings + settings + settings);
}

TEST(master_update, a_master_that_becomes_a_mirror_serves_until_the_restart) {
    dect_master_rig rig("/mode ACTIVE");
    EXPECT_FALSE(rig.update("/mode MIRROR"));
    EXPECT_NE(rig.add_radio("ZB11-01").reference, 0u);
}

TEST(master_update, reports_the_role_of_the_device_to_the_database) {
    static constexpr struct {
        const char* line;
        bool master, standby, deployment, pari;
    } rows[] = {{"/mode OFF", false, false, false, false},
                {"/mode ACTIVE", true, false, false, false},
                {"/mode ACTIVE /pari-active", true, false, false, true},
                {"/mode STANDBY", false, true, false, false},
                {"/mode DEPLOY", true, false, true, true},
                {"/mode MIRROR", true, false, false, false}};
    for (const auto& row : rows) {
        dect_master_rig rig(row.line);
        const dect_roles& roles = rig.users().roles();
        EXPECT_EQ(roles.master, row.master) << row.line;
        EXPECT_EQ(roles.standby, row.standby) << row.line;
        EXPECT_EQ(roles.deployment, row.deployment) << row.line;
        EXPECT_EQ(roles.pari_active, row.pari) << row.line;
        run_for(100);
        EXPECT_TRUE(rig.users().loaded()) << row.line;
    }
}

namespace {

struct recorded_state final : master_state_monitor {
    std::string notifications;

    void configuration_changed(changes what) override {
        notifications += lib_string("changed%s%s%s ", what.id ? " id" : "",
                                    what.protocol ? " prot" : "", what.pbx ? " pbx" : "");
    }
    void state_changed(const master_state& state) override {
        notifications += lib_string("state %i%s %a ", static_cast<int>(state.plays),
                                    state.taken_over ? " taken" : "", state.other);
    }
    void pbx_type_changed(pbx_type type) override {
        notifications += lib_string("type %i ", static_cast<int>(type));
    }
};

} // namespace

TEST(master_update, monitors_get_the_state_immediately_and_later_changes) {
    dect_master_rig rig("/mode STANDBY /pri-ip 192.0.2.9");
    recorded_state radio;
    rig.master().add_state_monitor(radio);
    EXPECT_EQ(std::exchange(radio.notifications, {}), "state 2 192.0.2.9 ");
    rig.update("/mode STANDBY /pri-ip 192.0.2.9 /id 5");
    EXPECT_EQ(std::exchange(radio.notifications, {}), "changed id ");
    rig.update("/mode STANDBY /pri-ip 192.0.2.9 /id 5 /pbx WEX");
    EXPECT_EQ(std::exchange(radio.notifications, {}), "changed pbx type 1 ");
    rig.update("/mode STANDBY /pri-ip 192.0.2.9 /id 5 /pbx WEX");
    EXPECT_EQ(radio.notifications, "");
}

} // namespace tarv_os
