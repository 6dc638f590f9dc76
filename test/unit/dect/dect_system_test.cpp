// A handset calls and is called, and moves to other radios.
#include "test/unit/dect/dect_office.h"
#include "test/unit/expect_has.h"

namespace tarv_os {

namespace {

struct conversation {
    fake_call_ptr anna;
    agreeing_party& bob;
};

struct moving_handset : dect_office {
    conversation anna_calls() {
        const fake_call_ptr anna = kitchen.dial(annas_handset, "20");
        agreeing_party& phone = answer(bob);
        EXPECT_EQ(anna->received(), "SIG_ALERT SIG_CONN");
        EXPECT_TRUE(talk(*anna, phone));
        return {anna, phone};
    }
    conversation bob_calls() {
        agreeing_party& phone = dial(bob, "10");
        const fake_call_ptr anna = rings_at(kitchen);
        anna->answer();
        wait(50);
        EXPECT_TRUE(talk(*anna, phone));
        return {anna, phone};
    }
    fake_call_ptr rings_at(const dect_device& radio) {
        const fake_call_ptr anna = radio.ringing(annas_handset);
        if (!anna)
            fail("the handset doesn't ring");
        anna->alert();
        wait(50);
        return anna;
    }
    void anna_hangs_up(const conversation& c) {
        c.anna->hang_up();
        is_over(c.bob);
    }
    void bob_hangs_up(const conversation& c) {
        hangs_up(c.bob);
        wait(1000); // the handset plays the busy tone for a while
        EXPECT_TRUE(c.anna->is_over());
    }

    // Moves the handset to another radio during a call.
    fake_call_ptr move(const fake_call_ptr& from, const dect_device& to) {
        std::ignore = from->received();
        to.send_from_air(sig_event_dect_req{.ipei = annas_handset});
        fake_call_ptr now =
            to.dial(annas_handset, "", event_list(fty_event_tarvelonics_handover{}));
        if (!now)
            fail("the radio doesn't take the handset");
        EXPECT_HAS(from->received(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER)");
        from->send_facility(fty_event_tarvelonics_handover_result{});
        wait(50);
        now->send_facility(fty_event_tarvelonics_handover_complete{});
        wait(50);
        EXPECT_EQ(from->received(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER_COMPLETE)");
        from->send(sig_event_disc{});
        from->hang_up();
        wait(50);
        return now;
    }

    // Expects that the handset's audio passes through the radio that had the call before the
    // handover.
    void talks_from_elsewhere(fake_call& anna) {
        EXPECT_EQ(voice_of(anna).to.addr, media_addr);
        EXPECT_EQ(forwarder.active(), "FWD-SLAVE-HO-IN");
    }

    dect_device& lobby = add_radio(2);
};

} // namespace

TEST(dect_system, a_handset_subscribes_calls_and_is_called) {
    moving_handset rig;
    rig.anna_hangs_up(rig.anna_calls());
    rig.bob_hangs_up(rig.anna_calls());
    rig.anna_hangs_up(rig.bob_calls());
    rig.bob_hangs_up(rig.bob_calls());
}

TEST(dect_system, a_call_moves_to_another_radio_and_back) {
    moving_handset rig;
    for (const auto end : {&moving_handset::anna_hangs_up, &moving_handset::bob_hangs_up}) {
        const conversation begun = rig.anna_calls();
        const fake_call_ptr moved = rig.move(begun.anna, rig.lobby);
        rig.talks_from_elsewhere(*moved);
        (rig.*end)({moved, begun.bob});

        const conversation again = rig.anna_calls();
        const fake_call_ptr back = rig.move(rig.move(again.anna, rig.lobby), rig.kitchen);
        rig.talks_from_elsewhere(*back);
        (rig.*end)({back, again.bob});
    }
}

TEST(dect_system, a_call_moves_while_it_rings) {
    moving_handset rig;
    for (const auto end : {&moving_handset::anna_hangs_up, &moving_handset::bob_hangs_up}) {
        agreeing_party& bob = rig.dial(rig.bob, "10");
        const fake_call_ptr anna = rig.move(rig.rings_at(rig.kitchen), rig.lobby);
        anna->send(sig_event_conn{});
        rig.wait(50);
        EXPECT_HAS(bob.call.received(), "SIG_CONN");
        rig.talks_from_elsewhere(*anna);
        (rig.*end)({anna, bob});
    }
}

TEST(dect_system, a_handset_keeps_its_other_call_after_a_handover) {
    moving_handset rig;
    const conversation begun = rig.anna_calls();
    rig.press(*begun.anna, "R30");
    agreeing_party& carl = rig.answer(rig.carl);
    const fake_call_ptr anna = rig.move(begun.anna, rig.lobby);
    rig.talks_from_elsewhere(*anna);
    std::ignore = begun.bob.call.received();
    rig.press(*anna, "R2");
    EXPECT_HAS(begun.bob.call.received(), "FTY_REMOTE_RETRIEVE");
    EXPECT_HAS(carl.call.received(), "FTY_REMOTE_HOLD");
    rig.talks_from_elsewhere(*anna);
    rig.press(*anna, "R4");
    EXPECT_TRUE(rig.talk(begun.bob, carl));
    EXPECT_TRUE(anna->is_over());
    rig.hangs_up(carl);
    rig.is_over(begun.bob);
}

TEST(dect_system, a_handset_takes_a_waiting_call_after_a_handover) {
    moving_handset rig;
    for (const bool located : {false, true}) {
        SCOPED_TRACE(located);
        const conversation begun = rig.anna_calls();
        const fake_call_ptr anna = rig.move(begun.anna, rig.lobby);
        if (located)
            rig.lobby.locate(moving_handset::annas_handset);
        agreeing_party& carl = rig.dial(rig.carl, "10");
        rig.press(*anna, "R2");
        EXPECT_HAS(begun.bob.call.received(), "FTY_REMOTE_HOLD");
        EXPECT_HAS(carl.call.received(), "SIG_CONN");
        rig.press(*anna, "R1");
        rig.is_over(carl);
        rig.anna_hangs_up({anna, begun.bob});
    }
}

// A radio without a master waits until an administrator adds it, and restarts on command.
TEST(dect_system, a_new_radio_is_added_and_serves_a_handset) {
    moving_handset rig;
    dect_device& attic = rig.add_radio(3, "");
    rig.vars.remove("RADIO", "MASTERPWD");
    EXPECT_HAS(rig.command("xml-radios"), "\"P-SHORT-00-00-03\" uninit=\"true\"");
    rig.command("xml-radios /add P-SHORT-00-00-03 /save OK /device-name Attic");
    run_for(ticks_per_second);
    std::string options;
    constexpr std::string_view added = "add RADIO3_DECT RADIO ";
    for (const std::string& line : attic.commands().commands)
        if (line.starts_with(added))
            options = line.substr(added.size());

    attic.stop();
    attic.start(options);
    run_for(3 * ticks_per_second);
    attic.send_from_air(sig_event_dect_req{.ipei = moving_handset::annas_handset});
    attic.locate(moving_handset::annas_handset);
    agreeing_party& bob = rig.dial(rig.bob, "10");
    const fake_call_ptr anna = rig.rings_at(attic);
    anna->answer();
    rig.wait(50);
    EXPECT_TRUE(rig.talk(*anna, bob));
    rig.anna_hangs_up({anna, bob});
}

// The power failure is so short that the master doesn't notice it.
TEST(dect_system, a_radio_serves_again_a_minute_after_a_power_failure) {
    moving_handset rig;
    rig.net.unplug(rig.lobby.addr());
    rig.lobby.stop();
    rig.net.plug_in(rig.lobby.addr());
    rig.lobby.start("/master 192.0.2.1");
    run_for(60 * ticks_per_second);
    rig.lobby.send_from_air(sig_event_dect_req{.ipei = moving_handset::annas_handset});
    rig.lobby.locate(moving_handset::annas_handset);
    agreeing_party& bob = rig.dial(rig.bob, "10");
    const fake_call_ptr anna = rig.rings_at(rig.lobby);
    anna->answer();
    rig.wait(50);
    EXPECT_TRUE(rig.talk(*anna, bob));
    rig.bob_hangs_up({anna, bob});
}

// The handsets of the failed radio move to another one, before or after the master notices the
// failure. When the radio comes back, it still knows them.
TEST(dect_system, a_radio_takes_no_handsets_back_after_a_network_failure) {
    constexpr uint32_t until_missed = 200 * ticks_per_second;
    for (const bool missed : {false, true}) {
        SCOPED_TRACE(missed);
        moving_handset rig;
        const auto call_anna_in_the_lobby = [&] {
            agreeing_party& bob = rig.dial(rig.bob, "10");
            const fake_call_ptr anna = rig.rings_at(rig.lobby);
            anna->answer();
            rig.wait(50);
            EXPECT_TRUE(rig.talk(*anna, bob));
            rig.anna_hangs_up({anna, bob});
        };
        rig.net.unplug(rig.kitchen.addr());
        run_for(missed ? until_missed : 0);
        rig.lobby.send_from_air(sig_event_dect_req{.ipei = moving_handset::annas_handset});
        rig.lobby.locate(moving_handset::annas_handset);
        run_for(10 * ticks_per_second);
        call_anna_in_the_lobby();
        run_for(missed ? 0 : until_missed);
        rig.net.plug_in(rig.kitchen.addr());
        run_for(until_missed);
        call_anna_in_the_lobby();
    }
}

// Radio and handset agree on a key under an index issued by the master. Another radio where the
// handset calls with that index encrypts from the start.
TEST(dect_system, a_handset_uses_its_key_at_every_radio) {
    moving_handset rig;
    rig.put_entry("DECT", {{"pbx", "<dect kp='true' oem4='2'/>"}});
    run_for(ticks_per_second);
    const context_t ref = rig.kitchen.reference(moving_handset::annas_handset);
    rig.kitchen.send_from_air(sig_event_dect_cipher_key{.ref = ref});
    const auto& reported = rig.kitchen.air().last<sig_event_dect_cipher_key_ack>();
    const std::string index(reported.cki);
    EXPECT_EQ(reported.err, 0u);
    ASSERT_EQ(index.size(), 4u);
    const byte_view key("\1\2\3\4\5\6\7\x8", 8);
    rig.kitchen.send_from_air(sig_event_dect_subscription{.ipei = moving_handset::annas_handset,
                                                          .subscription = byte_view("key", 3),
                                                          .cki = index,
                                                          .cipher_key = key});
    run_for(ticks_per_second);

    for (dect_device* radio : {&rig.lobby, &rig.kitchen}) {
        radio->air().forget();
        radio->send_from_air(sig_event_dect_req{.ipei = index, .ck_request = 1});
        const auto& known = radio->air().last<sig_event_dect_add>();
        EXPECT_EQ(known.ipei.view(), moving_handset::annas_handset);
        EXPECT_EQ(octets(known.cipher_key.view()), octets(key));
    }
}

TEST(dect_system, a_handset_rings_at_a_radio_in_the_masters_device) {
    dect_office rig("", dect_office::stacks::h323, nullptr, handset_search::everywhere);
    const auto air = start_module<played_air>("test_dect_air", "AIR");
    air->coders = {coder::g711a};
    modman::cmd_cmdline("DECT dectlocalusers USERS");
    modman::cmd_cmdline("DECT dectradio RADIO MASTER_H323 0 AIR - USERS - 8 4 /master 192.0.2.1");
    run_for(100);
    agreeing_party& bob = rig.dial(rig.bob, "10");
    const fake_call_ptr anna = air->take_call(air->last<sig_event_dect_add>().ref);
    ASSERT_TRUE(anna);
    anna->alert();
    anna->answer();
    rig.wait(50);
    EXPECT_TRUE(rig.talk(*anna, bob));
    anna->hang_up();
    rig.is_over(bob);
}

} // namespace tarv_os
