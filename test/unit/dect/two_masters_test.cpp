// Two masters in one system: a standby for the primary, and two that mirror each other.
#include "test/unit/dect/dect_system_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

constexpr char carls_handset[] = "000010000027";

// A device at 192.0.2.3 with a master of its own. It reads the directory of the first one, as if
// that had been copied.
class second_master {
public:
    second_master(memory_network& net, const std::string& options)
        : box_(net, "SECOND", ip_addr::v4(192, 0, 2, 3)),
          module_(start_module<modular>("dectusers", "DECT2", "0 LDAPDIR0 PBX0 LOG0 0")) {
        modman::cmd_cmdline(
            lib_string("DECT2 dectmaster MASTER SECOND 1 TEST SECOND_TCP - %s", options).c_str());
        run_for(5 * ticks_per_second);
    }
    ~second_master() {
        module_.reset();
        serial_queue_run();
    }

    std::string command(const std::string& words) {
        client_.send(*module_, module_event_cmd{.data = packet("MASTER " + words)});
        serial_queue_run();
        return std::exchange(client_.answer, {});
    }

private:
    h323_box box_;
    std::unique_ptr<modular> module_;
    std::vector<std::string> stored_;
    module_command_client client_{stored_};
};

struct two_masters : dect_system {
    explicit two_masters(const std::string& mode_of_second, const std::string& mode = "")
        : dect_system(mode), second(net, mode_of_second + " /pri-ip 192.0.2.1 /pari-active "
                                                          "/gk 192.0.2.10 /gk-id pbx.example") {
        put_handset("carl", "30", carls_handset);
        run_for(5 * ticks_per_second);
    }

    // Bob calls Carl, who answers; false when the handset doesn't ring.
    bool carl_can_be_called() {
        app_call& phone = bob.dial({.cdpn = party_number::from_text("30"),
                                    .sending_complete = true,
                                    .media = app_media(channels_command::proposal, 6000)});
        run_for(100);
        const fake_call_ptr handset = hall.ringing(carls_handset);
        if (handset) {
            handset->alert();
            run_for(50);
            handset->answer();
            run_for(50);
            EXPECT_TRUE(str::contains(phone.heard(), "SIG_CONN"));
            handset->hang_up();
            run_for(100);
        }
        phone.heard_to_the_end();
        phone.close();
        return handset != nullptr;
    }

    // Nothing reaches the first master, and nothing comes from it.
    void cut_off_first() {
        net.fate = [gone = box().addr](const memory_datagram& d) {
            return d.from.addr == gone || d.to.addr == gone ? datagram_fate::lost
                                                            : datagram_fate::arrives;
        };
    }

    second_master second;
    dect_box& hall = add_radio(1, "/master 192.0.2.1 /alt-master 192.0.2.3 /no-tls");
    h323_line& bob = add_phone("bob", "20");
};

} // namespace

TEST(two_masters, a_standby_takes_over_until_the_primary_returns) {
    for (const bool restarts : {true, false}) {
        SCOPED_TRACE(restarts);
        two_masters rig("/mode STANDBY");
        rig.hall.subscribe(carls_handset);
        rig.hall.locate(carls_handset);
        EXPECT_TRUE(rig.carl_can_be_called());
        const std::string before = rig.alive();
        rig.alarms();

        rig.cut_off_first();
        if (restarts)
            rig.stop();
        run_for(240 * ticks_per_second);
        EXPECT_TRUE(str::contains(rig.alarms(), "+30201 DECT2\n"));
        EXPECT_TRUE(rig.carl_can_be_called());

        rig.net.fate = {};
        if (restarts)
            rig.start(dect_system::master_options);
        run_for(240 * ticks_per_second);
        EXPECT_TRUE(str::contains(rig.alarms(), "-30201 DECT2\n"));
        EXPECT_TRUE(rig.carl_can_be_called());
        EXPECT_EQ(rig.second.command("endpoints"), "<endpoints>\r\n</endpoints>");
        EXPECT_EQ(rig.alive(), before);
    }
}

// The radio asks the inactive one first. Without an answer it would try for longer.
TEST(two_masters, a_radio_finds_the_active_one_of_two_mirrors) {
    two_masters rig("/mode MIRROR", "/mode MIRROR /pri-ip 192.0.2.3");
    kernel::set_date(3000);
    run_for(120 * ticks_per_second); // until they have found each other
    rig.second.command("form /activate-mirror");
    rig.hall.stop();
    run_for(30 * ticks_per_second);
    EXPECT_EQ(rig.alarms(), "!30206 DECT2\n");

    rig.hall.start("/master 192.0.2.1 /alt-master 192.0.2.3 /no-tls");
    run_for(31 * ticks_per_second);
    rig.hall.subscribe(carls_handset);
    rig.hall.locate(carls_handset);
    EXPECT_TRUE(rig.carl_can_be_called());
    EXPECT_EQ(rig.command("endpoints"), "<endpoints>\r\n</endpoints>");
}

} // namespace tarv_os
