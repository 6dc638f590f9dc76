#include "test/unit/dect/radio/broadcast_rig.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/h323_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static size_t live(const char* memory_class) {
    return mem_init(memory_class, 0).live();
}

TEST(dect_radio_broadcast, the_first_handset_to_answer_gets_the_call) {
    // 0: the radio's own handset; 1 and 2: handsets at the radios below.
    for (const size_t winner : {0, 1, 2}) {
        SCOPED_TRACE(winner);
        radio_broadcast_rig rig;
        const context_t radios[] = {rig.add_radio("A"), rig.add_radio("B")};
        const fake_call_ptr master = rig.above().offer({.cdpn = party_number(0x80, "*"),
                                                        .addr = ip_addr::v4(192, 0, 2, 1),
                                                        .media = {.channel = any_channel}});
        ASSERT_TRUE(master);
        const fake_call_ptr copies[] = {rig.below().take_call(radios[0]),
                                        rig.below().take_call(radios[1])};
        ASSERT_TRUE(copies[0] && copies[1]);
        EXPECT_TRUE(ip_addr_is_unspecified(copies[0]->setup().addr));

        std::ignore = master->received();
        if (winner)
            copies[winner - 1]->answer();
        else
            rig.own->leg->send_to_master(sig_event_conn{});
        serial_queue_run();
        // The master receives nothing from the other handsets.
        EXPECT_EQ(master->received(), "SIG_CONN");
        for (const size_t radio : {1, 2})
            EXPECT_EQ(copies[radio - 1]->cause(), radio == winner ? -1 : 26);
        EXPECT_EQ(rig.own->to_call.received(), winner ? "SIG_SETUP SIG_REL" : "SIG_SETUP");

        master->send_facility(fty_event_hold_notify{});
        const std::string hold = "SIG_FACILITY(FTY_HOLD_NOTIFY)";
        EXPECT_EQ(winner ? copies[winner - 1]->received() : rig.own->to_call.received(),
                  (winner ? "SIG_SETUP " : "") + hold);
        master->hang_up();
        EXPECT_TRUE(master->closed());
        EXPECT_EQ(live("dectradio_mastercall") + live("dectradio_bc_reg_call"), 0u);
    }
}

// A user who rejects a call ends it for one handset, wherever it is, but not for all handsets.
TEST(dect_radio_broadcast, a_rejection_ends_only_a_call_to_a_single_handset) {
    const struct {
        const char* called;
        uint8_t own_cause;
        uint8_t radio_cause;
        int after_own; // cause sent to the master after the radio's handset refused; -1: none
        int after_both;
    } rows[] = {{"000010000011", cause_user_busy, 0, cause_user_busy, cause_user_busy},
                {"000010000011", cause_no_circuit, cause_call_rejected, -1, cause_call_rejected},
                {"000010000011", cause_no_circuit, cause_no_circuit, -1, cause_no_circuit},
                {"*", cause_user_busy, cause_no_circuit, -1, cause_no_circuit}};
    for (const auto& row : rows) {
        SCOPED_TRACE(lib_string("%s %u", row.called, row.own_cause));
        radio_broadcast_rig rig;
        rig.identity = row.called;
        const context_t radio = rig.add_radio("A");
        const fake_call_ptr master = rig.above().offer({.cdpn = party_number(0x80, row.called)});
        const fake_call_ptr copy = rig.below().take_call(radio);
        rig.own->leg->send_to_master(sig_event_rel{.cause = cause_ie::of(row.own_cause)});
        serial_queue_run();
        EXPECT_EQ(master->cause(), row.after_own);
        copy->hang_up(row.radio_cause);
        EXPECT_EQ(master->cause(), row.after_both);
        EXPECT_EQ(live("dectradio_mastercall") + live("dectradio_bc_reg_call"), 0u);
    }
}

TEST(dect_radio_broadcast, ten_radios_are_served_and_others_redirected_to_them) {
    radio_broadcast_rig rig;
    EXPECT_EQ(rig.stack.admit("RADIO:A", {.authenticated = 1}), 0u);
    EXPECT_EQ(rig.stack.admit("RADIO-BC:A:b", {}), 0u);
    context_t first = 0;
    for (uint8_t n = 0; n < 10; ++n) {
        const context_t radio =
            rig.stack.admit(lib_string("RADIO-BC:R%u:b", n),
                            {.addr = ip_addr::v4(192, 0, 2, 10 + n), .authenticated = 1});
        EXPECT_TRUE(radio);
        first = first ? first : radio;
    }
    rig.reported();
    rig.below().send_bound(
        ras_event_tarvelonics_data{.reference = first, .data = packet("<radio-bc regs=\"3\"/>")});
    serial_queue_run();
    EXPECT_EQ(rig.reported(), "<radio-bc regs=\"13\"/>");

    for (const uint8_t place : {11, 12}) { // the radio at 192.0.2.10 already serves three others
        EXPECT_FALSE(rig.add_radio("late"));
        EXPECT_EQ(rig.stack.gatekeeper.last<ras_event_registration_reject>().addr,
                  ip_addr::v4(192, 0, 2, place));
    }
    // A radio that registers again keeps its place.
    EXPECT_EQ(
        rig.stack.admit("RADIO-BC:R0:b", {.verify = true, .authenticated = 1, .refreshed = first}),
        first);
    rig.stack.unregister(first);
    EXPECT_TRUE(rig.add_radio("late"));
    EXPECT_HAS(rig.registration_for_broadcasts->xml(), "<reg name=\"late\"");

    rig.registration_for_broadcasts->registration_down();
    serial_queue_run();
    EXPECT_TRUE(rig.stack.gatekeeper.last<ras_event_registration_verify>().unregister);
    EXPECT_FALSE(rig.add_radio("early"));
}

// The master's answer belongs to a registration that has been stopped in the meantime.
TEST(dect_radio_broadcast, a_registration_that_comes_up_too_late_accepts_no_radios) {
    radio_broadcast_rig rig;
    const auto come_up = [&] {
        rig.above().send_bound(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 1)});
        serial_queue_run();
    };
    rig.registration_for_broadcasts->registration_down();
    come_up();
    EXPECT_FALSE(rig.add_radio("A"));
    rig.registration_for_broadcasts->registration_up();
    come_up();
    EXPECT_TRUE(rig.add_radio("A"));
}

// The radio in the master's own device relays no broadcast calls. Only tests have other radios
// there.
TEST(dect_radio_broadcast, a_radio_at_a_loopback_address_accepts_radios_only_in_tests) {
    const ip_addr loopback = ip_addr::v4(127, 0, 0, 1);
    EXPECT_FALSE(radio_broadcast_rig(loopback).add_radio("A"));
    EXPECT_TRUE(radio_broadcast_rig(loopback, 1).add_radio("A"));
}

// On real stacks: the master, this radio, and a radio below it whose handset answers the call.
TEST(dect_radio_broadcast, a_call_reaches_a_handset_two_radios_away) {
    h323_rig net;
    h323_device far_radio(net.net, "C", ip_addr::v4(192, 0, 2, 3));
    const octets key = net.a.provider().protect_password("secret");
    h323_registrar& master = net.a.add_gatekeeper("DECT");
    master.password = key;

    master_leg_rig radio;
    radio.context().provider = &net.b.provider();
    master_leg_rig::leg_under_test* own = nullptr;
    auto registration = std::make_unique<dectradio_master_bc_reg>(
        radio.context(), radio.registration,
        dectradio_master_bc_reg::config{
            .master = {.addr = net.a.addr, .gk_id = "DECT", .key = key},
            .radios_port = dect_port::broadcast_radios,
            .master_port = dect_port::broadcast_master,
            .on_call = [&](dectradio_reg_if& on, sig_event_setup setup) {
                own = &radio.add_leg(on, std::move(setup));
            }});
    registration->registration_up();
    run_for(500);
    EXPECT_EQ(registration->address(), net.a.addr);
    app_line& far = far_radio.add_line(
        dect_registration("", radio.self, {.addr = net.b.addr, .gk_id = "DECT", .key = key},
                          dect_alias(dect_role::broadcast, "C:b")));
    far.send(ras_event_start{});
    run_for(500);
    EXPECT_EQ(registration->children()->total(), 1u);

    app_call& call = master.line->dial({.cdpn = party_number(0x80, "*"),
                                        .reference = master.last_reference,
                                        .media = app_media(channels_command::proposal)});
    run_for(50);
    ASSERT_TRUE(own) << call.received() << net.wire();
    app_call& taken = far.accept();
    taken.send(sig_event_conn{.media = app_media(channels_command::select, 4002)});
    run_for(50);
    EXPECT_EQ(own->to_call.received(), "SIG_SETUP SIG_REL");
    EXPECT_HAS(call.received(), "SIG_CONN");
    EXPECT_EQ(first_port_of(call.last<sig_event_conn>().media), 4002);
    call.send(sig_event_rel{});
    run_for(50);
    EXPECT_HAS(taken.received_until_release(), "SIG_REL");
    taken.close();
    run_for(50);
    EXPECT_EQ(live("dectradio_mastercall") + live("dectradio_bc_reg_call"), 0u);

    registration.reset();
    run_for(50);
    far_radio.lines.clear();
}

} // namespace tarv_os
