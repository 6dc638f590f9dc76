#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/trunks/trunk_configuration.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_master_rig.h"
#include "test/unit/rig/disorder.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

constexpr char one[] = "192.0.2.31", two[] = "192.0.2.32";
const std::string one_of_each = lib_string(" /trunks %s,0,0,1,main:%s,0,0,0,spare", one, two);

// A master in trunk mode, whose PBX answers status inquiries on the working trunks.
struct trunk_rig final : dect_master_rig, master_state_monitor {
    explicit trunk_rig(const std::string& options)
        : dect_master_rig("/mode ACTIVE /prot PLENVAR /trunk-log " + options) {
        master().add_state_monitor(*this);
    }
    void trunks_changed(trunk_use now) override {
        changes += now == trunk_use::primary ? "primary " : "redundant ";
    }

    fake_signaling& at(const char* addr) const {
        for (const auto& each : pbx().signalings)
            if (each->config.addr == str::to_ip(addr).address)
                return *each;
        fail("no such trunk");
    }
    // Lets time pass. All trunks except the one that is cut answer status inquiries.
    void run(unsigned seconds) {
        for (unsigned second = 0; second < seconds; ++second) {
            run_for(ticks_per_second);
            for (const auto& each : pbx().signalings)
                if (each->config.addr != cut && asked(*each))
                    each->send_bound(sig_event_status{});
        }
        serial_queue_run();
    }
    bool asked(fake_signaling& trunk) {
        size_t inquiries = std::ranges::count_if(
            trunk.events, [](const event& e) { return e.is<sig_event_status_inq>(); });
        return inquiries > std::exchange(answered[&trunk], inquiries);
    }

    bool stands_at(const char* number, const char* addr) const {
        const dectmaster_ep* endpoint = master().find_ep_by_number(number);
        return endpoint->is_registered() && endpoint->pbx().stack() == &at(addr);
    }
    // Returns the states of all trunks as on the web page, such as "Active Standby ".
    std::string states() {
        const std::string page = command("xml-info");
        std::string all;
        for (size_t at = 0; (at = page.find(" state=\"", at)) != page.npos;) {
            at += 8;
            all += page.substr(at, page.find('"', at) - at) + " ";
        }
        return all;
    }

    ip_addr cut;
    std::map<fake_signaling*, size_t> answered;
    std::string changes;
};

} // namespace

TEST(trunk_table, serves_all_handsets_over_the_trunks) {
    trunk_rig rig("/pbx WEX /id 7" + one_of_each);
    rig.run(1);
    rig.add_handset("anna", "10", "000010000011");
    rig.add_handset("ben", "11", "000010000022");
    rig.run(2);
    EXPECT_EQ(rig.pbx().signalings.size(), 2u);
    EXPECT_TRUE(mem_client_count_is("dectmaster_trunk_cfg", 2));
    EXPECT_EQ(rig.states(), "Active Standby ");
    EXPECT_TRUE(rig.stands_at("10", one));
    EXPECT_EQ(rig.users().handsets().find("000010000011")->get_master_id(), "7");

    const auto& reported = rig.at(one).last<sig_event_facility>();
    EXPECT_EQ(reported.cgpn.digits(), "11");
    EXPECT_EQ(lib_string("%H", byte_view(reported.facilities[0].str())), "91a11102013706"
                                                                         "0a2b06010401ce0f010601"
                                                                         "3000");

    rig.users().handsets().delete_handset(
        "000010000022"); // the trunk still accepts calls for other handsets
    serial_queue_run();
    rig.at(one).offer({.cdpn = party_number::from_text("10")});
    // Anna's handset is at no radio.
    EXPECT_EQ(rig.at(one).refusal.value(), cause_subscriber_absent);
}

TEST(trunk_table, notifies_handsets_of_waiting_messages) {
    struct message_lamp final : dectmaster_ep_monitor {
        int count = -1;
        void endpoint_changed(dectmaster_ep*) override {}
        void mwi_set(uint8_t messages) override { count = messages; }
    } lamp;
    trunk_rig rig("/pbx ZUK" + one_of_each);
    rig.add_handset("anna", "10", "000010000011");
    rig.run(1);
    rig.master().find_ep_by_number("10")->add(lamp);
    const auto send = [&](const char* number, std::string_view hex) {
        std::array<uint8_t, 26> bytes{};
        packet element;
        element.put_tail(bytes.data(), static_cast<int>(str::hex_to_bytes(hex, bytes)));
        rig.at(one).forget();
        rig.at(one).send_bound(
            sig_event_facility{.facilities = {{element}}, .cdpn = party_number::from_text(number)});
        serial_queue_run();
    };
    const std::string waiting = "91a117020137060604008569010330"
                                "0aa2030a0101a3030201";
    send("10", waiting); // a message without the number of waiting messages
    EXPECT_EQ(lamp.count, -1);
    send("11", waiting + "05");
    EXPECT_EQ(lamp.count, -1);
    send("10", waiting + "05");
    EXPECT_EQ(lamp.count, 5);

    send(nullptr, "9101"); // a status inquiry
    EXPECT_EQ(
        lib_string("%H", byte_view(rig.at(one).last<sig_event_facility>().facilities[0].str())),
        "910001");
}

TEST(trunk_table, fails_over_and_returns) {
    const std::string options =
        "/status-inq-enabled /status-inq-period 10 /prio-primary /supervision 60 /pbx WEX "
        "/reg-max-pending 99" +
        one_of_each;
    trunk_rig rig(options);
    rig.add_handset("anna", "10", "000010000011");
    EXPECT_EQ(rig.states(), "Down Standby ");
    rig.run(10);
    EXPECT_EQ(rig.states(), "Active Standby ");
    EXPECT_TRUE(rig.stands_at("10", one));
    rig.changes.clear();
    std::ignore = rig.alarms();

    rig.cut = str::to_ip(one).address;
    rig.run(120);
    EXPECT_EQ(rig.states(), "Down Active ");
    EXPECT_TRUE(rig.stands_at("10", two));
    EXPECT_EQ(rig.changes, "redundant redundant ");
    EXPECT_HAS(rig.alarms(), "+30205 DECT: trunk ");
    EXPECT_LACKS(rig.command("xml-info"), "switch-pri");

    rig.cut = {};
    rig.run(30);
    EXPECT_EQ(rig.states(), "Up Active ");
    EXPECT_TRUE(rig.stands_at("10", two));
    EXPECT_HAS(rig.command("xml-info"), "switch-pri=\"true\"");

    rig.cut = str::to_ip(one).address; // the primary trunk fails again before it takes over
    rig.run(60);
    EXPECT_EQ(rig.states(), "Down Active ");
    rig.cut = {};
    rig.run(30);
    // A new configuration doesn't keep the primary trunk from taking over again.
    rig.update("/mode ACTIVE /prot PLENVAR /trunk-log /log " + options);
    rig.run(60);
    EXPECT_EQ(rig.states(), "Active Standby ");
    EXPECT_TRUE(rig.stands_at("10", one));
    EXPECT_EQ(rig.changes, "redundant redundant redundant redundant redundant primary ");
}

TEST(trunk_table, without_any_trunk_no_handset_is_registered) {
    trunk_rig rig("/pbx WEX /reg-max-pending 99 /status-inq-enabled /em-reg-number 112 "
                  "/verify-pbx-conn /trunks 192.0.2.31,0,0,1");
    rig.add_handset("anna", "10", "000010000011");
    const dectmaster_ep& anna = *rig.master().find_ep_by_number("10");
    const auto check = [&](bool expected, const char* radio) {
        EXPECT_EQ(anna.is_registered(), expected);
        // Radios may register only while the emergency number is registered.
        EXPECT_EQ(rig.add_radio(radio).reason, expected ? 0 : 41);
    };
    check(false, "ZB11-01");
    rig.run(10);
    check(true, "ZB11-01");
    std::ignore = rig.alarms();
    rig.cut = str::to_ip(one).address;
    rig.run(120);
    check(false, "ZB11-02");
    EXPECT_HAS(rig.alarms(), "+30203 DECT");
    rig.cut = {};
    rig.run(10);
    check(true, "ZB11-02");
    EXPECT_HAS(rig.alarms(), "-30203 DECT");
}

TEST(trunk_table, a_handset_that_leaves_during_its_registration_is_not_announced) {
    struct leaver final : dectmaster_ep_monitor {
        dectmaster_ep* endpoint = nullptr;
        void endpoint_changed(dectmaster_ep*) override {}
        void registration_up(const ras_event_registration_up&) override { endpoint->unregister(); }
    } leaver;
    trunk_rig rig(one_of_each);
    rig.add_handset("anna", "10", "000010000011");
    rig.run(1);
    leaver.endpoint = rig.master().find_ep_by_number("10");
    leaver.endpoint->add(leaver);
    rig.at(one).forget();
    leaver.endpoint->refresh_registration({.force = true});
    serial_queue_run();
    EXPECT_FALSE(leaver.endpoint->is_registered());
    EXPECT_EQ(rig.at(one).received(), "");
}

TEST(trunk_table, each_line_has_a_trunk_of_its_own) {
    trunk_rig rig("/trunks 192.0.2.31,0,0,1:192.0.2.31:192.0.2.32,0,0,1");
    EXPECT_EQ(rig.states(), "Active Standby Active ");
    rig.add_handset("anna", "10", "000010000011");
    rig.run(2);
    // The first trunk becomes a spare, and the handset moves to another trunk.
    rig.update("/mode ACTIVE /prot PLENVAR /trunks 192.0.2.31:192.0.2.31:192.0.2.32,0,0,1");
    EXPECT_EQ(rig.states(), "Standby Standby Active ");
    rig.run(2);
    EXPECT_TRUE(rig.stands_at("10", two));
}

TEST(trunk_table, the_password_of_a_trunk_protects_the_media_of_all_handsets) {
    const std::string trunks = "/trunks 192.0.2.31,0,0,1,,2";
    trunk_rig rig(trunks);
    const auto protects = [&] { return rig.pbx().media_passwords[&rig.at(one)]; };
    EXPECT_TRUE(rig.at(one).config.options & voip_option::h235_srtp);
    EXPECT_EQ(protects(), "");
    store_trunk_password(2, "secret");
    rig.update("/mode ACTIVE /prot PLENVAR " + trunks);
    EXPECT_EQ(protects(), "secret");
    for (const char* password : {"one", "two"})
        rig.put_entry("anna", {{"e164", "10"},
                               {"password", password},
                               {"pbx", "<gw name='DECT' ipei='000010000011' subs='0102'/>"}});
    EXPECT_EQ(protects(), "secret");
}

TEST(trunk_table, a_trunk_gets_a_password_only_when_it_has_changed) {
    const std::string start = "/mode ACTIVE /prot PLENVAR /trunks 192.0.2.31,0,0,1,,2";
    const std::array<char, 16> of_system{"master"};
    trunk_rig rig("/trunks 192.0.2.31,0,0,1,,2");
    rig.vars.create("PBX0", "PWD", -1, {of_system.data(), of_system.size()});
    rig.put_entry("DECT", {{"pbx", "<dect><coder keying=\"5\"/></dect>"}}); // disables SRTP
    const auto keys = [&] {
        std::string all;
        for (const event& e : rig.at(one).events)
            if (const auto* update = e.as<ras_event_update_key>())
                all += std::string(byte_view(update->key.view()).characters()) + " ";
        rig.at(one).forget();
        return all;
    };
    rig.update(start);
    EXPECT_EQ(keys(), "");
    store_trunk_password(2, "secret");
    rig.update(start);
    EXPECT_EQ(keys(), "secret ");
    rig.update(start + " /reg-system-password");
    EXPECT_EQ(keys(), "master ");
    rig.update(start);
    EXPECT_EQ(keys(), "secret ");
}

TEST(trunk_table, tolerates_a_slow_pbx_for_the_configured_time) {
    trunk_rig rig("/status-inq-enabled /status-inq-down-delay 90 /pbx ZUK" + one_of_each);
    rig.run(10);
    rig.update("/mode ACTIVE /prot PLENVAR /status-inq-enabled /status-inq-down-delay 20 /pbx ZUK" +
               one_of_each);
    rig.cut = str::to_ip(one).address;
    rig.run(95); // one inquiry period of 90 seconds, and a few unanswered inquiries
    EXPECT_EQ(rig.states(), "Active Standby ");
    rig.run(20);
    EXPECT_EQ(rig.states(), "Down Active ");
}

TEST(trunk_table, a_trunk_that_never_answers_is_replaced_after_any_delay) {
    for (const unsigned delay : {1, 5, 20}) {
        trunk_rig rig(lib_string("/status-inq-enabled /status-inq-down-delay %u /pbx ZUK", delay) +
                      one_of_each);
        rig.cut = str::to_ip(one).address;
        rig.run(60);
        EXPECT_EQ(rig.states(), "Down Active ") << delay;
    }
}

namespace {

// Trunks fail and return, handsets come and go. Once all trunks work again, all handsets must work
// too.
class trunk_disorder : public chance {
public:
    explicit trunk_disorder(unsigned seed)
        : chance(seed),
          rig_(lib_string(
              "/status-inq-enabled /prio-primary /supervision 20 /reg-max-pending 99 "
              "/status-inq-period 10 /status-inq-down-delay %s /em-reg-number 112 /pbx %s "
              "/trunks %s,0,0,1:%s,0,0,1:%s",
              pick({"1", "5", "20"}), pick({"ZUK", "WEX"}), one, two, three)) {}

    void step() {
        const size_t handset = below(4);
        const std::string ipei = lib_string("00001000%u011", handset);
        switch (below(6)) {
        case 0:
            rig_.cut = {};
            break;
        case 1:
            rig_.cut = str::to_ip(pick({one, two, three})).address;
            break;
        case 2:
            rig_.users().handsets().delete_handset(ipei);
            break;
        case 3:
            rig_.add_handset(lib_string("user%u", handset), std::to_string(10 * (1 + below(3))),
                             ipei);
            break;
        case 4:
            rig_.command("form /switch-pri");
            break;
        default:
            rig_.run(pick({1u, 12u, 40u}));
        }
    }

    void wind_up() {
        rig_.cut = {};
        rig_.run(120);
        EXPECT_EQ(rig_.states(), "Active Active Standby ");
        for (const dectendpoint* handset = nullptr;
             (handset = rig_.users().handsets().next(handset ? handset->ipei : ""));) {
            const dectmaster_ep* endpoint = rig_.master().find_ep(*handset);
            EXPECT_TRUE(handset->is_anonymous() ||
                        (endpoint->is_registered() && endpoint->pbx().stack() != &rig_.at(three)));
        }
    }

private:
    static constexpr char three[] = "192.0.2.33";
    trunk_rig rig_;
};

} // namespace

TEST(trunk_table, serves_all_handsets_after_random_failures) {
    play_at_random<trunk_disorder>(100, 60, {"dectmaster_idle_display_pending"});
}

TEST(trunk_table, the_configuration_is_read_field_by_field) {
    memory_vars vars;
    store_trunk_password(3, "secret");
    const auto lines = read_trunk_lines("192.0.2.1,1720,1719,1,A%2cB:192.0.2.2:nonsense,1:"
                                        "[2001:db8::1],,,0,C,3:192.0.2.3,0,0,1:192.0.2.4,0,0,1,,");
    std::string read;
    for (const trunk_line& line : lines)
        read += lib_string("%a,%u,%u,%u,%s,%u,%s\n", line.addr, line.local_port, line.gk_port,
                           line.primary, line.description, line.number, line.password);
    EXPECT_EQ(read, "192.0.2.1,1720,1719,1,A,B,1,\n"
                    "192.0.2.2,0,0,0,,2,\n"
                    "2001:db8::1,0,0,0,C,3,secret\n"
                    "192.0.2.3,0,0,1,,5,\n"
                    "192.0.2.4,0,0,1,,7,\n");
}

TEST(trunk_table, adds_a_third_trunk_immediately_and_more_with_a_restart) {
    static constexpr struct {
        const char* more;
        bool applied;
    } rows[] = {{"192.0.2.31,0,0,1:192.0.2.32:192.0.2.33,0,0,1", true},
                {"192.0.2.31,1720,0,1:192.0.2.32", true},
                {"192.0.2.39,0,0,1:192.0.2.32", false},
                {"192.0.2.31,0,0,1", false}};
    for (const auto& [more, applied] : rows) {
        const std::string start = "/mode ACTIVE /prot PLENVAR /trunks ";
        dect_master_rig rig(start + "192.0.2.31,0,0,1:192.0.2.32");
        EXPECT_EQ(rig.pbx().signalings.size(), 2u);
        EXPECT_EQ(rig.update(start + more), applied) << more;
    }
}

} // namespace tarv_os
