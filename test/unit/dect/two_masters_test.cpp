// Two masters in one system: a primary and its standby, or two mirrors.
#include "test/unit/dect/dect_system_rig.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/disorder.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

constexpr char carls_handset[] = "000010000027", unassigned_handset[] = "000010000035";

// A device at 192.0.2.3 with its own master, variables and identity. It reads the directory of the
// first device, as if the directory had been copied.
class second_master final : device_switch {
public:
    static constexpr ip_addr addr = ip_addr::v4(192, 0, 2, 3);

    second_master(dect_system& first, const std::string& options)
        : first_vars_(first.vars), box_(first.net, "SECOND", addr),
          directory_(
              start_module<module_entity>("ldapdir", "SECOND_DIR", "0 SECOND_TCP SECOND_TLS")),
          options_(options) {
        // Both devices have the same administrator password.
        for (const char* secret : {"KEY", "PWD"})
            vars_.create("PBX0", secret, -1, first_vars_.read("PBX0", secret)->value,
                         vars_type::plain);
        the_devices = this;
        start();
    }
    ~second_master() {
        stop();
        the_devices = nullptr;
    }

    void start() {
        switch_here();
        box_.start();
        module_ = start_module<modular>("dectusers", "DECT2", "0 LDAPDIR0 PBX0 LOG0 1");
        modman::cmd_cmdline(
            lib_string("DECT2 dectmaster MASTER SECOND 1 TEST SECOND_TCP - SECOND_DIR SECOND_DIR "
                       "%s %s /pri-ip 192.0.2.1",
                       dect_system::master_options, options_)
                .c_str());
        leave();
        run_for(5 * ticks_per_second);
    }
    void stop() {
        switch_here();
        module_.reset();
        leave();
        serial_queue_run();
        box_.stop();
    }

    dectusers_if& users() const { return *get_interface<dectusers_if>(*module_); }
    std::string command(const std::string& words) {
        client_.send(*module_, module_event_cmd{.data = packet("MASTER " + words)});
        serial_queue_run();
        return std::exchange(client_.answer, {});
    }

private:
    void switch_here() {
        the_vars = &vars_;
        the_device.short_serial_number = "00-00-99";
    }
    void enter(const serial& runs) override {
        if (runs.owner() == module_.get())
            switch_here();
    }
    void leave() override {
        the_vars = &first_vars_;
        the_device = first_identity_;
    }

    vars_api& first_vars_;
    const device_identity first_identity_ = the_device;
    memory_vars vars_;
    h323_device box_;
    const std::unique_ptr<module_entity> directory_;
    const std::string options_;
    std::unique_ptr<modular> module_;
    std::vector<std::string> stored_;
    module_command_client client_{stored_};
};

struct two_masters : dect_system {
    explicit two_masters(const std::string& mode_of_second, const std::string& mode = "")
        : dect_system(mode), second(*this, mode_of_second) {
        put_handset("carl", "30", carls_handset);
        run_for(5 * ticks_per_second);
    }

    // Bob calls Carl, who answers. Returns null if the handset doesn't ring.
    fake_call_ptr connect_carl() {
        app_call& phone = bob.dial({.cdpn = party_number::from_text("30"),
                                    .sending_complete = true,
                                    .media = app_media(channels_command::proposal, 6000)});
        run_for(100);
        fake_call_ptr handset = hall.ringing(carls_handset);
        while (handset && handset->is_over()) // skips an old call that the test hasn't taken
            handset = hall.ringing(carls_handset);
        if (!handset)
            return handset;
        handset->alert();
        run_for(50);
        handset->answer();
        run_for(50);
        EXPECT_HAS(phone.received(), "SIG_CONN");
        return handset;
    }
    void expect_end_of_call(const fake_call& handset) {
        EXPECT_TRUE(handset.is_over());
        EXPECT_HAS(bob.calls.back().received_until_release(), "SIG_REL");
        bob.calls.back().close();
    }
    bool carl_can_be_called() {
        const fake_call_ptr handset = connect_carl();
        if (!handset)
            return false;
        handset->hang_up();
        run_for(100);
        expect_end_of_call(*handset);
        return true;
    }

    // Returns the masters that have become active or inactive, such as "+DECT -DECT2 ".
    std::string changes() {
        std::string all;
        const std::string alarm_lines = alarms();
        for (std::string_view rest = alarm_lines; !rest.empty();) {
            const std::string_view line = str::take_line(rest), who = line.substr(7);
            if (line.substr(1, 5) == "30201")
                all += lib_string("%c%s ", line[0], who);
            else if (line.starts_with("!30206 ") || line.starts_with("!30207 "))
                all += lib_string("%c%s ", line[5] == '6' ? '+' : '-', who);
        }
        return all;
    }

    second_master second;
    dect_device& hall = add_radio(1, "/master 192.0.2.1 /alt-master 192.0.2.3 ");
    app_line& bob = add_phone("bob", "20");
};

} // namespace

TEST(two_masters, a_standby_takes_over_until_the_primary_returns) {
    for (const bool restarts : {true, false}) {
        SCOPED_TRACE(restarts);
        two_masters rig("/mode STANDBY");
        rig.hall.subscribe(carls_handset);
        rig.hall.locate(carls_handset);
        rig.hall.subscribe(unassigned_handset); // this handset has no user
        EXPECT_TRUE(rig.carl_can_be_called());
        const std::string before = rig.alive();
        std::ignore = rig.alarms();

        rig.net.unplug(rig.box().addr);
        if (restarts)
            rig.stop();
        run_for(240 * ticks_per_second);
        EXPECT_EQ(rig.changes(), "+DECT2 ");
        EXPECT_TRUE(rig.carl_can_be_called());
        EXPECT_HAS(rig.second.command("endpoints"), unassigned_handset);

        rig.net.plug_in(rig.box().addr);
        if (restarts)
            rig.start(dect_system::master_options);
        run_for(240 * ticks_per_second);
        EXPECT_EQ(rig.changes(), "-DECT2 ");
        EXPECT_TRUE(rig.carl_can_be_called());
        EXPECT_HAS(rig.command("endpoints"), unassigned_handset);
        EXPECT_EQ(rig.second.command("endpoints"), "<endpoints>\r\n</endpoints>");
        EXPECT_EQ(rig.alive(), before);
    }
}

// Returns one line for each handset without a user.
static std::string anonymous_handsets(dectusers_if& users) {
    std::string all;
    for (const dectendpoint* each = users.handsets().next(""); each;
         each = users.handsets().next(each->ipei))
        if (each->is_anonymous())
            all += lib_string("%s %H %s %H\n", each->ipei, each->subscription, each->cki,
                              each->cipher_key);
    return all;
}

// The handsets' keys are so long that a message has room for only a few handsets.
TEST(two_masters, both_know_the_same_handsets_without_users) {
    for (const bool mirrors : {false, true}) {
        SCOPED_TRACE(mirrors);
        const std::string mode = mirrors ? "/mode MIRROR /pri-ip 192.0.2.3" : "";
        two_masters rig(mirrors ? "/mode MIRROR" : "/mode STANDBY", mode);
        kernel::set_date(3000);
        run_for(120 * ticks_per_second);
        if (mirrors)
            rig.command("form /activate-mirror");
        const auto expect_same = [&](size_t count) {
            run_for(120 * ticks_per_second);
            const std::string here = anonymous_handsets(rig.users());
            EXPECT_EQ(std::ranges::count(here, '\n'), count);
            EXPECT_EQ(here, anonymous_handsets(rig.second.users()));
        };
        const auto subscribe = [&](unsigned number, const char* cki) {
            rig.users().subscriptions().update_subscription(
                {.ipei = lib_string("00001000%04u", number),
                 .subscription = octets(byte_view(std::string(32, 's'))),
                 .cki = cki,
                 .cipher_key = *cki ? octets(byte_view(std::string(16, 'c'))) : octets()},
                0);
        };
        rig.second.stop();
        for (unsigned i = 1; i <= 25; ++i)
            subscribe(i, lib_string("%.4x", 100 + i).c_str());
        rig.second.start();
        expect_same(25);

        kernel::set_date(3001);
        subscribe(26, "");
        subscribe(26, "0200");
        rig.users().handsets().delete_handset("000010000007");
        expect_same(25);

        rig.net.unplug(rig.box().addr);
        rig.stop();
        run_for(240 * ticks_per_second);
        EXPECT_EQ(std::ranges::count(anonymous_handsets(rig.second.users()), '\n'), 25);
        rig.net.plug_in(rig.box().addr);
        rig.start(dect_system::master_options + mode);
        expect_same(25);
    }
}

TEST(two_masters, no_call_outlives_its_master) {
    for (const bool restarts : {true, false}) {
        SCOPED_TRACE(restarts);
        two_masters rig("/mode STANDBY");
        rig.hall.subscribe(carls_handset);
        rig.hall.locate(carls_handset);
        const std::string before = rig.alive();
        fake_call_ptr handset = rig.connect_carl();
        rig.net.unplug(rig.box().addr);
        if (restarts)
            rig.stop();
        run_for(240 * ticks_per_second);
        rig.expect_end_of_call(*handset);

        handset = rig.connect_carl();
        rig.net.plug_in(rig.box().addr);
        if (restarts)
            rig.start(dect_system::master_options);
        run_for(240 * ticks_per_second);
        rig.expect_end_of_call(*handset);
        EXPECT_TRUE(rig.carl_can_be_called());
        EXPECT_EQ(rig.alive(), before);
    }
}

// The radio tries the first master first. If that master didn't answer while inactive, the radio
// would keep trying it.
TEST(two_masters, one_mirror_is_active_and_the_other_takes_over) {
    constexpr char mode[] = "/mode MIRROR /pri-ip 192.0.2.3";
    two_masters rig("/mode MIRROR", mode);
    kernel::set_date(3000);
    run_for(120 * ticks_per_second); // until the two mirrors have found each other
    rig.second.command("form /activate-mirror");
    rig.hall.stop();
    run_for(30 * ticks_per_second);
    EXPECT_EQ(rig.changes(), "+DECT2 ");

    rig.hall.start("/master 192.0.2.1 /alt-master 192.0.2.3 ");
    run_for(31 * ticks_per_second);
    rig.hall.subscribe(carls_handset);
    rig.hall.locate(carls_handset);
    EXPECT_TRUE(rig.carl_can_be_called());
    const std::string before = rig.alive();

    kernel::set_date(4000);
    rig.net.unplug(second_master::addr);
    run_for(240 * ticks_per_second);
    EXPECT_EQ(rig.changes(), "+DECT ");
    EXPECT_TRUE(rig.carl_can_be_called());
    rig.net.plug_in(second_master::addr);
    run_for(240 * ticks_per_second);
    EXPECT_EQ(rig.changes(), "-DECT2 ") << "it was active before";
    EXPECT_TRUE(rig.carl_can_be_called());

    kernel::set_date(5000);
    rig.net.unplug(rig.box().addr);
    rig.stop();
    run_for(240 * ticks_per_second);
    EXPECT_EQ(rig.changes(), "+DECT2 ");
    EXPECT_TRUE(rig.carl_can_be_called());
    rig.net.plug_in(rig.box().addr);
    rig.start(dect_system::master_options + std::string(mode));
    run_for(240 * ticks_per_second);
    EXPECT_EQ(rig.changes(), "");
    EXPECT_TRUE(rig.carl_can_be_called());
    EXPECT_EQ(rig.command("endpoints"), "<endpoints>\r\n</endpoints>");
    EXPECT_EQ(rig.alive(), before);
}

// The other master still has the registration from before the restart, and refuses the new one for
// a while.
TEST(two_masters, a_master_that_restarts_without_signing_off_leaves_the_other_active) {
    for (const bool mirrors : {false, true}) {
        SCOPED_TRACE(mirrors);
        two_masters rig(mirrors ? "/mode MIRROR" : "/mode STANDBY",
                        mirrors ? "/mode MIRROR /pri-ip 192.0.2.3" : "");
        kernel::set_date(3000);
        run_for(120 * ticks_per_second);
        if (mirrors)
            rig.command("form /activate-mirror");
        run_for(120 * ticks_per_second);
        std::ignore = rig.alarms();
        kernel::set_date(4000);

        rig.net.unplug(second_master::addr);
        rig.second.stop();
        run_for(10 * ticks_per_second);
        rig.net.plug_in(second_master::addr);
        rig.second.start();
        run_for(240 * ticks_per_second);
        EXPECT_EQ(rig.changes(), "");

        rig.net.unplug(rig.box().addr);
        run_for(240 * ticks_per_second);
        EXPECT_EQ(rig.changes(), "+DECT2 ");
    }
}

namespace {

// Both masters lose and regain their power and their network, while Bob calls Carl.
class failing_masters : chance {
public:
    explicit failing_masters(unsigned seed)
        : chance(seed), mirrors_(one_in(2)),
          rig_(mirrors_ ? "/mode MIRROR" : "/mode STANDBY", mirrors_ ? mirror_options : "") {
        kernel::set_date(date_);
        run_for(120 * ticks_per_second);
        if (mirrors_)
            rig_.command("form /activate-mirror");
        run_for(120 * ticks_per_second);
        rig_.hall.subscribe(carls_handset);
        rig_.hall.locate(carls_handset);
        rig_.hall.subscribe(unassigned_handset);
        EXPECT_TRUE(rig_.carl_can_be_called());
        before_ = rig_.alive();
    }

    void step() {
        kernel::set_date(++date_);
        switch (below(7)) {
        case 0:
            return toggle_cable(rig_.box().addr);
        case 1:
            return toggle_cable(second_master::addr);
        case 2:
            return toggle_first();
        case 3:
            return toggle_second();
        case 4:
            return call();
        case 5:
            return hang_up();
        case 6:
            return run_for(below(100) * ticks_per_second);
        }
    }

    void wind_up() {
        hang_up();
        while (!unplugged_.empty())
            toggle_cable(unplugged_.back());
        if (!first_runs_)
            toggle_first();
        if (!second_runs_)
            toggle_second();
        run_for(600 * ticks_per_second);
        const std::string here = rig_.command("endpoints"),
                          there = rig_.second.command("endpoints");
        EXPECT_NE(str::contains(here, carls_handset), str::contains(there, carls_handset));
        EXPECT_NE(str::contains(here, unassigned_handset),
                  str::contains(there, unassigned_handset));
        EXPECT_TRUE(rig_.carl_can_be_called());
        EXPECT_EQ(rig_.alive(), before_);
    }

private:
    static constexpr char mirror_options[] = "/mode MIRROR /pri-ip 192.0.2.3";

    void toggle_cable(ip_addr of) {
        if (std::erase(unplugged_, of))
            return rig_.net.plug_in(of);
        rig_.net.unplug(of);
        unplugged_.push_back(of);
    }
    void toggle_first() {
        if (std::exchange(first_runs_, !first_runs_))
            rig_.stop();
        else
            rig_.start(dect_system::master_options + std::string(mirrors_ ? mirror_options : ""));
    }
    void toggle_second() {
        std::exchange(second_runs_, !second_runs_) ? rig_.second.stop() : rig_.second.start();
    }
    void call() {
        if (!phone_) {
            phone_ = &rig_.bob.dial({.cdpn = party_number::from_text("30"),
                                     .sending_complete = true,
                                     .media = app_media(channels_command::proposal, 6000)});
            run_for(below(100));
            handset_ = rig_.hall.ringing(carls_handset);
        } else if (handset_) {
            one_in(2) ? handset_->alert() : handset_->answer();
        }
    }
    void hang_up() {
        if (!phone_)
            return;
        if (handset_ && one_in(2))
            handset_->hang_up();
        run_for(below(100));
        phone_->send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
        phone_->received_until_release();
        run_for(100);
        phone_->close();
        phone_ = nullptr;
        handset_ = {};
    }

    const bool mirrors_;
    two_masters rig_;
    std::string before_;
    uint32_t date_ = 3000;
    std::vector<ip_addr> unplugged_;
    bool first_runs_ = true, second_runs_ = true;
    app_call* phone_ = nullptr;
    fake_call_ptr handset_;
};

} // namespace

TEST(two_masters, one_master_serves_all_handsets_after_random_failures) {
    play_at_random<failing_masters>(60, 40, {});
}

} // namespace tarv_os
