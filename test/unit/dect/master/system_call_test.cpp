#include "test/unit/dect/master/dect_call_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// A master with a subscribed handset that has no user.
struct system_call_rig : dect_call_rig {
    static constexpr char unknown_handset[] = "000020000021";

    explicit system_call_rig(const std::string& options) : dect_call_rig(options) {
        users().subscriptions().update_subscription(
            {.ipei = unknown_handset, .subscription = octets("\1\2", 2)}, kitchen.reference);
        serial_queue_run();
    }
    fake_call_ptr call(const std::string& dialled) const {
        return radio_side().offer({.cgpn = party_number(party_number::unknown, unknown_handset),
                                   .cdpn = party_number::from_text(dialled).if_digits(),
                                   .reference = kitchen.reference,
                                   .media = app_media(channels_command::proposal)});
    }
};

// Returns the tones sent to the handset since the last call. "d" precedes the tone that ends the
// call.
static std::string tones(fake_call& handset) {
    std::string all;
    for (const event& e : handset.events) {
        if (const auto* info = e.as<sig_event_info>())
            all += lib_string("%x ", info->signal.octets[0]);
        else if (const auto* disc = e.as<sig_event_disc>())
            all += lib_string("d%x ", disc->signal.octets[0]);
    }
    handset.forget();
    return all;
}

static constexpr char with_emergency_number[] = "/em-reg-name help /em-reg-number 112";

static fake_signaling& register_emergency_number(const system_call_rig& rig) {
    fake_signaling& emergency = *rig.pbx().signalings.front();
    emergency.send_bound(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 10)});
    serial_queue_run();
    while (const fake_call_ptr dummy = emergency.take_call())
        dummy->hang_up();
    return emergency;
}

TEST(system_call, serves_a_handset_that_has_no_user) {
    system_call_rig rig(with_emergency_number);
    EXPECT_EQ(tones(*rig.call("7")), "dc ") << "the emergency number isn't registered";

    fake_signaling& emergency = register_emergency_number(rig);
    const fake_call_ptr handset = rig.call("");
    EXPECT_EQ(handset->received(), "SIG_SETUP_ACK SIG_INFO");
    EXPECT_EQ(tones(*handset), "d ");
    handset->send(sig_event_info{.cdpn = party_number::from_text("1")});
    EXPECT_EQ(tones(*handset), "3f ");
    const fake_call_ptr help = emergency.take_call();
    ASSERT_TRUE(help);
    EXPECT_EQ(help->setup().cdpn.digits(), "1");
    handset->send(sig_event_info{.cdpn = party_number::from_text("12")});
    EXPECT_EQ(help->last<sig_event_info>().cdpn.digits(), "12");
    help->answer();
    EXPECT_EQ(handset->received(), "SIG_CONN");
    help->hang_up();
    EXPECT_TRUE(handset->closed());
}

// A key pressed while the radio is still clearing the call must not start an emergency call.
TEST(system_call, ignores_keys_after_it_has_been_cleared) {
    system_call_rig rig(with_emergency_number);
    const fake_call_ptr refused = rig.call("");
    refused->slow = true;
    refused->send(sig_event_info{.cdpn = party_number::from_text("7")});
    ASSERT_TRUE(refused->is_over());
    fake_signaling& emergency = register_emergency_number(rig);
    refused->send(sig_event_info{.cdpn = party_number::from_text("7")});
    EXPECT_FALSE(emergency.take_call());
    refused->finish_release();

    const fake_call_ptr helped = rig.call("7");
    helped->slow = true;
    emergency.take_call()->hang_up();
    ASSERT_TRUE(helped->is_over());
    helped->send(sig_event_info{.cdpn = party_number::from_text("7")});
    EXPECT_FALSE(emergency.take_call());
    helped->finish_release();
    EXPECT_TRUE(refused->closed() && helped->closed());
}

TEST(system_call, makes_test_calls) {
    system_call_rig rig("");
    fake_signaling& tests = *dynamic_cast<fake_signaling*>(modman::find_serial("TEST"));
    const fake_call_ptr handset = rig.call("*38");
    EXPECT_FALSE(tests.take_call());
    handset->send(sig_event_info{.cdpn = party_number::from_text("52*")});
    const fake_call_ptr test = tests.take_call();
    ASSERT_TRUE(test);
    handset->hang_up();
    EXPECT_TRUE(test->closed());
}

TEST(system_call, connects_any_digit_in_a_deployment) {
    dect_master_rig rig("/mode DEPLOY");
    rig.add_handset("anna", "10", dect_call_rig::ipei);
    const dect_test_radio radio = rig.add_radio("ZB11-01", "", ip_addr::v4(127, 0, 0, 1));
    const fake_call_ptr handset = rig.radios()
                                      .signaling_of("DECTMASTER-SIG-RADIOS")
                                      .offer({.cgpn = party_number::from_text(dect_call_rig::ipei),
                                              .reference = radio.reference,
                                              .media = app_media(channels_command::proposal)});
    ASSERT_TRUE(handset);
    const fake_call_ptr test =
        dynamic_cast<fake_signaling*>(modman::find_serial("TEST"))->take_call();
    ASSERT_TRUE(test);
    test->hang_up();
    EXPECT_TRUE(handset->closed());
}

TEST(system_call, takes_the_keys_of_a_login_one_by_one) {
    system_call_rig rig("");
    rig.vars.create_text("LDAPREP0", "STATUS", -1, "Disabled"); // allows changes of the directory
    rig.put_entry("bob",
                  {{"h323", "bob"},
                   {"e164", "12"},
                   {"pbx", lib_string("<gw name='%s' ac='1234'/>", rig.users().system_name())}});
    const fake_call_ptr handset = rig.call("");
    for (const char key : std::string_view("*12*1234#"))
        handset->send(sig_event_info{.keypad = octets(&key, 1)});
    EXPECT_EQ(tones(*handset), "d d 3f d5 ");
    EXPECT_FALSE(rig.users().handsets().find(rig.unknown_handset)->is_anonymous());
}

// The recall key, a new number and a code assign the handset to a new user. The login is complete
// when the PBX has accepted the user's registration.
TEST(system_call, ends_with_a_tone_for_the_result_of_the_login) {
    static constexpr struct {
        bool hot_desk;
        const char* tones;
    } rows[] = {{true, "d5 "}, {false, "dc "}};
    for (const auto& [hot_desk, expected] : rows) {
        system_call_rig rig(with_emergency_number);
        fake_signaling& emergency = register_emergency_number(rig);
        // Allows the master to add users to the directory.
        rig.vars.create_text("LDAPREP0", "STATUS", -1, "Disabled");
        rig.kitchen.send(
            handset_location{.step = location_step::registration, .ipei = rig.unknown_handset});
        const fake_call_ptr handset = rig.call("");
        tones(*handset);
        constexpr std::string_view login = "\x15*30*1234#";
        handset->send(sig_event_info{.keypad = octets(login.data(), login.size())});
        EXPECT_EQ(tones(*handset), "b ");
        handset->send(sig_event_info{.cdpn = party_number::from_text("7")});
        EXPECT_FALSE(emergency.take_call()) << "it waits for the PBX";
        rig.pbx_side().send_bound(ras_event_registration_up{.hot_desk = hot_desk});
        serial_queue_run();
        EXPECT_EQ(tones(*handset), expected);
        handset->hang_up();
    }
}

} // namespace tarv_os
