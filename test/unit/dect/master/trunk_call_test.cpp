#include "common/dect/master/handsets/dectmaster_ep.h"
#include "test/unit/dect/master/dect_call_rig.h"
#include "test/unit/expect_has.h"

#include <gtest/gtest.h>

namespace tarv_os {

// A master whose handsets all use two trunks to the PBX.
struct trunk_call_rig : dect_master_rig {
    explicit trunk_call_rig(const std::string& pbx, const std::string& mode = "ACTIVE")
        : dect_master_rig("/mode " + mode + " /pari-active /prot PLENVAR /pbx " + pbx +
                              " /trunks 192.0.2.31,0,0,1,a:192.0.2.32,0,0,1,b",
                          stacks::played, dect_call_rig::as_member) {
        if (mode != "ACTIVE")
            send_from_primary(ras_event_registration_down{.reason = 1});
        run_for(2 * ticks_per_second);
        add_handset("anna", "10", dect_call_rig::ipei);
        radio = add_radio("ZB11-01");
        radio.send(handset_location{
            .step = location_step::registration, .ipei = dect_call_rig::ipei, .language = 0});
        run_for(2 * ticks_per_second);
    }
    ~trunk_call_rig() { EXPECT_EQ(dect_call_rig::left(), ""); }

    fake_signaling& radio_side() const { return radios().signaling_of("DECTMASTER-SIG-RADIOS"); }
    fake_call_ptr call(const char* dialled) const {
        return radio_side().offer({.cgpn = party_number(party_number::unknown, dect_call_rig::ipei),
                                   .cdpn = party_number(party_number::unknown, dialled),
                                   .reference = radio.reference,
                                   .media = app_media(channels_command::proposal)});
    }
    // Sends an event from the primary master. This standby is active while the primary is down.
    void send_from_primary(event e) const {
        radios().signaling_of("DECTMASTER-STANDBY").send_bound(std::move(e));
        serial_queue_run();
    }
    // Returns the call at whichever trunk has it.
    fake_call_ptr at_trunk() const {
        for (const auto& trunk : pbx().signalings)
            if (const fake_call_ptr taken = trunk->take_call())
                return taken;
        return nullptr;
    }
    void free_trunks_answer() const {
        for (const auto& trunk : pbx().signalings)
            if (trunk->open_calls().empty())
                trunk->send_bound(sig_event_status{});
        serial_queue_run();
    }
    dect_test_radio radio;
};

static std::string keys_received(fake_call& trunk) {
    std::string all;
    for (const event& e : trunk.events)
        if (const auto* info = e.as<sig_event_info>())
            all += std::string(info->keypad.begin(), info->keypad.end()) + " ";
    trunk.forget();
    return all;
}

// A trunk may report that it is full in one message or in two, and even after it has answered the
// call.
TEST(trunk_call, tries_the_next_trunk_and_dials_after_the_answer) {
    enum fullness : uint8_t { released, disconnected, answered };
    for (const fullness how : {released, disconnected, answered}) {
        SCOPED_TRACE(how);
        trunk_call_rig rig("ZUK");
        const fake_call_ptr handset = rig.call("20");
        ASSERT_TRUE(handset);
        const fake_call_ptr full = rig.at_trunk();
        ASSERT_TRUE(full);
        const ip_addr first = full->setup().addr;
        if (how == answered) {
            full->answer();
            EXPECT_EQ(keys_received(*full), "2 0 ");
        }
        if (how == disconnected)
            full->send(sig_event_disc{.cause = cause_ie::of(cause_channel_unavailable)});
        else
            full->hang_up(cause_channel_unavailable);
        const fake_call_ptr free = rig.at_trunk();
        ASSERT_TRUE(free);
        EXPECT_NE(free->setup().addr, first);
        EXPECT_FALSE(free->setup().cdpn || free->setup().sending_complete);
        handset->send(sig_event_info{.cdpn = party_number::from_text("1")});
        free->answer();
        EXPECT_EQ(keys_received(*free), "2 0 1 ");
        handset->send(sig_event_info{.keypad = octets("^\x15", 2)});
        EXPECT_EQ(keys_received(*free), "\x1bH ");
        handset->hang_up();
        EXPECT_TRUE(free->closed());
    }
}

TEST(trunk_call, ends_when_all_trunks_are_full) {
    trunk_call_rig rig("ZUK /enbloc");
    const fake_call_ptr handset = rig.call("20");
    rig.time.pass(200);
    int tries = 0;
    while (const fake_call_ptr full = rig.at_trunk()) {
        EXPECT_EQ(full->setup().cdpn.digits(), "20");
        full->hang_up(cause_channel_unavailable);
        ++tries;
    }
    EXPECT_EQ(tries, 3) << "once more for each trunk that was up";
    EXPECT_EQ(handset->cause(), cause_channel_unavailable);
}

TEST(trunk_call, uses_the_causes_of_its_pbx) {
    static constexpr struct {
        const char* pbx;
        uint8_t from_pbx, reported;
    } rows[] = {
        {"ZUK", cause_user_busy, cause_call_rejected},
        {"ZUK", cause_no_user_responding, cause_normal_unspecified},
        {"ZUK", cause_temporary_failure, cause_subscriber_absent},
        {"WEX", cause_user_busy, cause_call_rejected},
        {"WEX", cause_no_user_responding, cause_subscriber_absent},
        {"WEX", cause_temporary_failure, cause_normal_unspecified},
    };
    for (const auto& [pbx, from_pbx, reported] : rows) {
        SCOPED_TRACE(lib_string("%s %u", pbx, from_pbx));
        trunk_call_rig rig(pbx);
        const fake_call_ptr handset = rig.call("20");
        const fake_call_ptr trunk = rig.at_trunk();
        ASSERT_TRUE(trunk);
        handset->hang_up(from_pbx);
        EXPECT_EQ(trunk->cause(), reported);
    }
}

TEST(trunk_call, shows_the_handset_that_all_lines_are_busy) {
    trunk_call_rig rig("ZUK");
    const fake_call_ptr handset = rig.call("20");
    rig.at_trunk()->send(
        sig_event_disc{.cause = cause_ie::of(cause_no_circuit), .in_band_info = true});
    const auto& reported = handset->last<sig_event_disc>();
    EXPECT_EQ(reported.signal, element<1>{3});
    EXPECT_EQ(byte_view(reported.display).characters(), "All lines busy");
    handset->hang_up();
}

TEST(trunk_call, shows_outside_callers_with_the_access_code) {
    trunk_call_rig rig("ZUK /prefix-ars 0");
    const fake_call_ptr trunk =
        rig.pbx().signalings[0]->offer({.cgpn = party_number::from_text("089777"),
                                        .cdpn = party_number::from_text("10"),
                                        .media = app_media(channels_command::proposal),
                                        .signal = {call_signal::ring_external}});
    EXPECT_EQ(rig.radio_side().take_call(rig.radio.reference)->setup().cgpn.digits(), "0089777");
    trunk->hang_up();
}

TEST(trunk_call, continues_when_its_handset_changes) {
    const struct {
        const char* what;
        void (*change)(trunk_call_rig&);
    } rows[] = {
        {"another name",
         [](trunk_call_rig& rig) {
             rig.put_entry("anna",
                           {{"h323", "anna-maria"},
                            {"e164", "10"},
                            {"pbx", lib_string("<gw name='%s' ipei='%s' subs='0102'/>",
                                               rig.users().system_name(), dect_call_rig::ipei)}});
         }},
        {"no user", [](trunk_call_rig& rig) { rig.delete_entry("anna"); }},
        {"the primary master returns",
         [](trunk_call_rig& rig) { rig.send_from_primary(ras_event_registration_up{}); }},
    };
    for (const auto& [what, change] : rows) {
        SCOPED_TRACE(what);
        trunk_call_rig rig("WEX", "STANDBY /pri-ip 192.0.2.1");
        const fake_call_ptr handset = rig.call("20");
        const fake_call_ptr trunk = rig.at_trunk();
        ASSERT_TRUE(trunk);
        trunk->answer();
        change(rig);
        run_for(ticks_per_second);
        EXPECT_FALSE(trunk->closed() || handset->closed());
        handset->send(sig_event_info{.keypad = octets("5", 1)});
        EXPECT_HAS(keys_received(*trunk), "5");
        handset->hang_up();
        EXPECT_TRUE(trunk->closed());
    }
}

// During a call, status inquiries are sent in that call. Their answer shows that the trunk works.
TEST(trunk_call, carries_the_status_inquiries_of_its_trunk) {
    for (const bool answers : {true, false}) {
        trunk_call_rig rig("WEX /status-inq-enabled /status-inq-period 10 /trunk-log");
        rig.free_trunks_answer();
        run_for(2 * ticks_per_second);
        const fake_call_ptr handset = rig.call("20");
        const fake_call_ptr trunk = rig.at_trunk();
        ASSERT_TRUE(trunk);
        std::ignore = rig.alarms();
        trunk->forget();
        run_for(10 * ticks_per_second);
        EXPECT_EQ(trunk->received(), "SIG_STATUS_INQ");
        if (answers)
            trunk->send(sig_event_status{});
        rig.free_trunks_answer();
        run_for(4 * ticks_per_second);
        EXPECT_EQ(str::contains(rig.alarms(), "+30205"), !answers);
        handset->hang_up();
    }
}

// A refusal by the trunk itself says nothing about the PBX behind it. If it counted as an answer, a
// failure of the PBX would go unnoticed as long as people keep dialling.
TEST(trunk_call, doesnt_count_as_an_answer_unless_it_reached_the_pbx) {
    trunk_call_rig rig("WEX /status-inq-enabled /status-inq-period 10 /trunk-log");
    rig.free_trunks_answer();
    run_for(9 * ticks_per_second);
    std::ignore = rig.alarms();
    const fake_call_ptr handset = rig.call("20");
    const fake_call_ptr trunk = rig.at_trunk();
    ASSERT_TRUE(trunk);
    trunk->hang_up(cause_channel_unavailable);
    run_for(5 * ticks_per_second);
    const std::string alarms = rig.alarms();
    EXPECT_NE(alarms.find("+30205"), alarms.rfind("+30205")) << "both trunks are silent";
}

TEST(trunk_call, finds_the_handset_by_its_number) {
    for (const char* pbx : {"ZUK", "WEX"}) {
        trunk_call_rig rig(pbx);
        fake_signaling& trunk = *rig.pbx().signalings.front();
        const call_media media = app_media(channels_command::proposal);
        EXPECT_FALSE(trunk.offer({.cdpn = party_number::from_text("11"), .media = media}));
        EXPECT_EQ(trunk.refusal.value(), cause_subscriber_absent);
        const fake_call_ptr caller =
            trunk.offer({.cdpn = party_number::from_text("10"), .media = media});
        ASSERT_TRUE(caller) << pbx;
        const fake_call_ptr handset = rig.radio_side().take_call(rig.radio.reference);
        ASSERT_TRUE(handset) << pbx;
        handset->answer();
        caller->hang_up();
        EXPECT_TRUE(handset->closed());
    }
}

// The PBX knows one location per handset. If two masters share that location, the handset is served
// by the master whose id it has.
TEST(trunk_call, leaves_a_handset_to_the_master_that_claimed_it) {
    trunk_call_rig rig("WEX");
    const dectendpoint& handset = *rig.users().handsets().find(dect_call_rig::ipei);
    EXPECT_EQ(handset.get_master_id(), "0");
    std::ignore = rig.radio.received();
    rig.users().handsets().store_handset_master_id(handset.ipei, "7");
    serial_queue_run();
    EXPECT_EQ(rig.radio.received(), "<lc ipei=\"000010000011\"/>\n");
    rig.radio.send(location_cancel_confirm{.ipei = handset.ipei});
    rig.radio.send(handset_location{.step = location_step::registration, .ipei = handset.ipei});
    EXPECT_LACKS(rig.command("endpoints"), "<loc ");
}

} // namespace tarv_os
