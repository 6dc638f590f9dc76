// Subscriptions and publications by peers.
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/transaction/sip_message_memory.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_registrar_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;
using namespace std::string_literals;

namespace {

struct sip_subscribe : testing::Test, sip_gateway_rig {
    void subscribe(const std::string& package, const std::string& more = {},
                   const std::string& body = {}) {
        request("SUBSCRIBE", {"Event: " + package + "\r\n" + more, body});
    }
    app_call& subscribed(const std::string& package, const std::string& more = {}) {
        subscribe(package, more);
        app_call& app = accept();
        app.send(sig_event_conn{});
        peer.join(last("200"));
        std::ignore = sent();
        std::ignore = app.received();
        return app;
    }
    void next_dialog() {
        peer = {.call_id = peer.call_id + "x"};
        std::ignore = sent();
    }
    std::string notified() { // body of the expected NOTIFY
        EXPECT_EQ(sent(), "NOTIFY");
        respond("NOTIFY", 200);
        return last("NOTIFY").body();
    }
};

// Returns the number of accepted subscriptions. The call layer doesn't answer any of them.
size_t subscribe_without_end(sip_rig& rig) {
    for (size_t granted = 0; granted <= sip_inbound_subscription::max_of_passing_peers; ++granted) {
        rig.forget();
        rig.peer.call_id = std::to_string(granted);
        rig.request("SUBSCRIBE", {"Event: message-summary\r\n"});
        rig.pass(1);
        if (rig.sent() == "503")
            return granted;
    }
    return 0;
}

} // namespace

TEST_F(sip_subscribe, the_interval_is_between_the_minimum_of_its_package_and_a_week) {
    const struct {
        const char *package, *expires, *granted;
    } cases[] = {
        {"presence", "Expires: 60\r\n", "480"},
        {"presence", "Expires: 1000000\r\n", "604800"},
        {"presence", "Expires: 99999999999\r\n", "604800"},
        {"presence", "", "3600"},
        {"dialog", "Expires: 1\r\n", "360"},
        {"dialog", "", "7200"},
        {"message-summary", "Expires: 1\r\n", "420"},
        {"message-summary", "", "3600"},
        {"reg", "Expires: 1\r\n", "300"},
        {"reg", "", "3761"},
    };
    for (const auto& c : cases) {
        next_dialog();
        subscribe(c.package, c.expires);
        if (c.package != "reg"s)
            accept().send(sig_event_conn{});
        EXPECT_EQ(last("200").header("Call-ID"), peer.call_id);
        EXPECT_EQ(last("200").header("Expires"), c.granted) << c.package << " " << c.expires;
    }
}

TEST_F(sip_subscribe, refused_subscriptions_leave_no_objects) {
    const struct {
        const char *package, *more, *answer;
    } cases[] = {
        {"presence.winfo", "", "489"},
        {"dialog;purpose=call-completion", "", "489"},
        {"", "", "489"},
        {"kpml", "", "481"},
        {"presence", "Expires: 0\r\n", "200"},
    };
    for (const auto& c : cases) {
        next_dialog();
        subscribe(c.package, c.more);
        EXPECT_EQ(sent(), c.answer) << c.package;
    }
    EXPECT_EQ(listener.received(), "");
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
    EXPECT_TRUE(mem_client_count_is("sip_client", 0));
}

TEST_F(sip_subscribe, the_cause_from_the_call_layer_answers_an_open_request) {
    const std::pair<uint8_t, const char*> cases[] = {
        {16, "200"}, {1, "404"}, {17, "486"}, {69, "489"}, {79, "489"}};
    for (const auto& [cause, answer] : cases) {
        next_dialog();
        subscribe("presence");
        listener.send(sig_event_accept{.cause = cause_ie::of(cause)});
        EXPECT_EQ(sent(), "100 "s + answer) << +cause;
    }
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
}

TEST_F(sip_subscribe, a_resource_in_another_domain_is_named_with_it) {
    subscribe("presence");
    EXPECT_EQ(listener.last<sig_event_setup>().cgpn.digits(), "100");
    EXPECT_EQ(listener.last<sig_event_setup>().cdpn.digits(), "200");
    accept().send(sig_event_conn{});
    EXPECT_EQ(last("200").header("Contact"),
              "<sip:200@10.0.0.1:5060;maddr=10.0.0.1;transport=UDP>");

    next_dialog();
    peer.target = "sip:bob@far.example:5070;transport=udp";
    subscribe("presence");
    EXPECT_EQ(listener.last<sig_event_setup>().source_email.utf8(), "100@10.0.0.9");
    EXPECT_EQ(listener.last<sig_event_setup>().dest_email.utf8(), "bob@far.example");
    accept().send(sig_event_conn{});
    EXPECT_EQ(last("200").header("Contact"),
              "<sip:bob@far.example:5070;transport=udp;maddr=10.0.0.1>");
}

TEST_F(sip_subscribe, the_members_of_a_batch_are_shown) {
    subscribe("presence", "Content-Type: application/msrtc-adrl-categorylist+xml\r\n",
              "<batchSub><action><adhocList><resource uri='sip:al@h'/></adhocList>"
              "<categoryList><category name='note'/></categoryList></action></batchSub>");
    EXPECT_HAS(kernel.debug, "DEBUG batchsub.get_adhocList_resource_uri=sip:al@h\n"
                             "DEBUG batchsub.get_categoryList_category=note\n");
}

TEST_F(sip_subscribe, a_refresh_keeps_the_interval_and_without_one_it_ends) {
    app_call& app = subscribed("presence", "Expires: 600\r\n");
    pass(500 * ticks_per_second);
    subscribe("presence", "Expires: 60\r\n");
    EXPECT_EQ(last("200").header("Expires"), "600");
    pass(602 * ticks_per_second - 1);
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 1));
    pass(1);
    app.close();
    EXPECT_EQ(app.received(), "SIG_REL");
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
    EXPECT_TRUE(mem_client_count_is("sip_client", 0));
}

TEST_F(sip_subscribe, a_list_of_presences_is_sent_when_it_is_complete) {
    app_call& app = subscribed("presence", "Supported: eventlist\r\n");
    EXPECT_TRUE(listener.last<fty_event_presence_subscribe>().eventlist);
    app.send_facility(fty_event_presence_notify{.contact = "sip:a@x", .more = true});
    EXPECT_EQ(sent(), "");
    app.send_facility(fty_event_presence_notify{.contact = "sip:b@x"});
    const std::string body = notified();
    EXPECT_TRUE(str::contains(body, "sip:a@x") && str::contains(body, "sip:b@x")) << body;
    EXPECT_HAS(body, "entity=\"sip:200@10.0.0.1\"");
    EXPECT_HAS(body, "--50UBfW7LSCVLtggUPe5z--");
    EXPECT_EQ(last("NOTIFY").header("Require"), "eventlist");
}

TEST_F(sip_subscribe, the_calls_of_a_group_are_indicated_until_the_control_call_ends) {
    peer.other = "<sip:a'b@10.0.0.1>";
    app_call& app = subscribed("dialog");
    EXPECT_HAS(last("NOTIFY").body(), "version='0' entity='sip:a&apos;b@10.0.0.1'>");
    EXPECT_EQ(last("NOTIFY").header("Subscription-State"), "active;expires=7202");
    respond("NOTIFY", 200);

    app.send_facility(fty_event_cp_group_indication_on{
        .call_id = {1}, .parked_calling = sig_party::from_text("555"), .sig_call_state = 4});
    const std::string ringing = notified();
    for (const char* part : {"version=\"1\"", ">early<", "sip:555@", "sip:200@"})
        EXPECT_HAS(ringing, part);
    app.send_facility(fty_event_cp_group_indication_off{.call_id = {1}});
    EXPECT_HAS(notified(), ">terminated<");
    EXPECT_TRUE(mem_client_count_is("sip_gpi_ctx", 0));

    for (uint8_t id = 1; id <= 12; ++id)
        app.send_facility(fty_event_cp_group_indication_on{.call_id = {id}, .sig_call_state = 5});
    EXPECT_TRUE(mem_client_count_is("sip_gpi_ctx", 10));
    forget();
    app.send(sig_event_rel{});
    std::ignore = sent();
    EXPECT_EQ(messages.size(), 10u);
    for (const sip_sent& each : messages)
        EXPECT_HAS(each.body(), ">terminated<");
}

TEST_F(sip_subscribe, a_mailbox_is_queried_immediately_and_its_messages_are_added_up) {
    subscribe("message-summary");
    EXPECT_EQ(sent(), "200");
    EXPECT_EQ(listener.last<fty_event_mwi_interrogate>().message_centre.number.digits(), "200");
    accept().send(sig_event_conn{.facilities = {{event_to_packet(fty_event_mwi_interrogate_result{
                                     .messages = {{.number = 2}, {.number = 3}}})}}});
    EXPECT_EQ(notified(), "Messages-Waiting: yes\r\nMessage-Account: <sip:100@10.0.0.9>;tag=p\r\n"
                          "Voice-Message: 5/5 (0/0)\r\nText-Message: 0/0\r\nFax-Message: 0/0\r\n");
    EXPECT_EQ(last("NOTIFY").to, peer.addr);
}

TEST_F(sip_subscribe, the_state_of_a_registration_is_notified_immediately) {
    subscribe("reg", "Expires: 300\r\n");
    EXPECT_EQ(sent(), "200 NOTIFY");
    EXPECT_EQ(last("NOTIFY").line(), "NOTIFY sip:100@10.0.0.9 SIP/2.0");
    EXPECT_EQ(last("NOTIFY").header("From"), last("200").header("To"));
    EXPECT_EQ(last("NOTIFY").header("Subscription-State"), "active;expires=302");
    EXPECT_HAS(last("NOTIFY").body(), "state=\"init\"");
}

// It may have seen higher numbers than we use now, and would refuse our notifications.
TEST_F(sip_subscribe, a_phone_must_subscribe_again_after_a_restart) {
    const uint32_t issued = sip_next_sequence();
    const std::pair<std::string, const char*> cases[] = {
        {std::to_string(issued), "200 NOTIFY"},
        {std::to_string(issued + 1000), "481"},
        {"5a", "200 NOTIFY"}, // we have never issued such tags
    };
    for (const auto& [tag, answer] : cases) {
        peer.other = "<sip:200@a>;tag=" + tag;
        subscribe("reg");
        EXPECT_EQ(sent(), answer) << tag;
        next_dialog();
    }
}

TEST_F(sip_subscribe, dialled_digits_go_to_the_subscriber_of_key_presses) {
    app_call& app = dial();
    const int sequence = std::atoi(last("INVITE").header("CSeq").c_str());
    peer.join(last("INVITE"));
    respond("INVITE", 100);
    peer.other = last("INVITE").header("From");
    peer.own = "<sip:100@10.0.0.9>";
    std::ignore = sent();
    subscribe("kpml", "Content-Type: application/kpml-request+xml\r\n",
              "<kpml-request><pattern interdigittimer='3000'><regex tag='dial'>x</regex></pattern>"
              "</kpml-request>");
    EXPECT_EQ(sent(), "200 NOTIFY");
    EXPECT_EQ(last("NOTIFY").body(), "");
    EXPECT_EQ(last("NOTIFY").header("CSeq"), lib_string("%u NOTIFY", sequence + 1));
    respond("NOTIFY", 200);

    app.send(sig_event_info{.cdpn = party_number::from_text("7")});
    const std::string report = notified();
    EXPECT_TRUE(str::contains(report, "digits=\"7\"") && str::contains(report, "tag=\"dial\""))
        << report;
    pass(3 * ticks_per_second);
    EXPECT_HAS(notified(), "code=\"423\"");

    subscribe("kpml", "Expires: 0\r\n");
    EXPECT_EQ(sent(), "200");
    EXPECT_LACKS(app.received(), "SIG_REL");
}

TEST_F(sip_subscribe, a_publication_reaches_the_call_layer_unless_it_expires_immediately) {
    const std::string document =
        "<presence xmlns='urn:ietf:params:xml:ns:pidf'><tuple><status><basic>closed</basic>"
        "</status><contact>sip:100@home</contact></tuple></presence>";
    const struct {
        const char *headers, *answer, *received;
    } cases[] = {
        {"Content-Type: text/plain\r\nExpires: 60\r\n", "488", ""},
        {"Content-Type: application/pidf+xml\r\nExpires: 0\r\n", "200", ""},
        {"Content-Type: application/pidf+xml\r\nExpires: 60\r\n", "200",
         "SIG_SETUP(FTY_PRESENCE_PUBLISH)"},
        {"Content-Type: application/pidf+xml\r\n", "200", "SIG_SETUP(FTY_PRESENCE_PUBLISH)"},
    };
    for (const auto& c : cases) {
        const std::string publication = peer.request("PUBLISH", {c.headers, document});
        for (int time = 0; time < 2; ++time) { // scripts may send the same PUBLISH twice
            receive(publication);
            EXPECT_EQ(sent(), c.answer) << c.headers;
            EXPECT_EQ(listener.received(), c.received) << c.headers;
            listener.send(sig_event_accept{});
        }
    }
    for (const char* headers : {"Expires: 0\r\n", "Expires: 3600\r\n"}) {
        request("PUBLISH", {headers});
        EXPECT_EQ(sent(), "200") << headers;
        EXPECT_EQ(listener.received(), "") << headers;
    }
    EXPECT_EQ(last("200").header("SIP-ETag"), "wy330xro");
    EXPECT_EQ(last("200").header("Expires"), "3600");
    EXPECT_EQ(listener.last<fty_event_presence_publish>().status, presence::closed);
    EXPECT_EQ(listener.last<fty_event_presence_publish>().contact, "sip:100@home");
}

TEST_F(sip_subscribe, notifies_through_the_proxies) { // RFC 3261, section 12.2.1.1
    const std::string proxy = "Record-Route: <sip:10.0.0.5;lr>\r\n";
    for (const bool at_once : {false, true}) {
        next_dialog();
        at_once ? subscribe("reg", proxy) : void(subscribed("dialog", proxy));
        EXPECT_EQ(last("NOTIFY").header("Route"), "<sip:10.0.0.5;lr>");
        EXPECT_EQ(last("NOTIFY").to.addr, ip_addr::v4(10, 0, 0, 5));
        forget();
    }
}

TEST_F(sip_subscribe, an_unsolicited_summary_switches_the_lamp) {
    const std::pair<const char*, int> cases[] = {
        // 0 switches the lamp off, and -1 leaves it unchanged.
        {"Messages-Waiting: yes\r\nVoice-Message: 2/8 (0/2)\r\n", 2},
        {"Messages-Waiting: yes", 1},
        {"Messages-Waiting: no\r\nVoice-Message: 2/8\r\n", 0},
        {"Voice-Message: (3/4) 0/0\r\n", 0},
        {"voice-message: 4/0\r\n", 4},
        {"Fax-Message: 4/0\r\n", -1}};
    for (const auto& [body, count] : cases) {
        SCOPED_TRACE(body);
        request("NOTIFY", {"Event: message-summary\r\n"
                           "Content-Type: application/simple-message-summary\r\n",
                           body});
        EXPECT_EQ(sent(), "200");
        EXPECT_EQ(listener.received(), count < 0 ? ""
                                       : count   ? "SIG_SETUP(FTY_MWI_ACTIVATE)"
                                                 : "SIG_SETUP(FTY_MWI_DEACTIVATE)");
        if (count > 0) {
            EXPECT_EQ(listener.last<fty_event_mwi_activate>().number, count);
        }
        if (count >= 0)
            listener.send(sig_event_accept{});
    }
}

TEST_F(sip_subscribe, a_notification_in_a_call_reaches_that_call) {
    const std::string fragment = "Event: refer\r\nContent-Type: message/sipfrag\r\n";
    const struct {
        std::string headers;
        const char *body, *answer, *received;
        int error = 0;
    } cases[] = {
        {"Event: keep-alive\r\n", "", "200", ""},
        {"Event: talk\r\n", "", "200", "SIG_FACILITY(FTY_TARVELONICS_REMOTE_CONTROL)"},
        {"Event: hold\r\n", "", "481", ""},
        {"Event: refer\r\n", "", "481", ""},
        {fragment, "HTTP/1.1 200 OK", "200", ""},
        {fragment, "SIP/2.0 180 Ringing", "200", ""},
        {fragment, "SIP/2.0 603 Decline", "200", "SIG_FACILITY(FTY_CT_INITIATE_RESULT)", 1},
        {fragment, "SIP/2.0 486 Busy\r\nReason: Q.850;cause=17", "200",
         "SIG_FACILITY(FTY_CT_INITIATE_RESULT)", 17},
        {fragment, "SIP/2.0 200 OK", "200", "SIG_DISC"},
    };
    app_call& app = connect_incoming();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.headers + c.body);
        request("NOTIFY", {c.headers, c.body});
        EXPECT_EQ(sent(), c.answer);
        EXPECT_EQ(app.received(), c.received);
        if (c.error) {
            EXPECT_EQ(app.last<fty_event_ct_initiate_result>().error, c.error);
        }
    }
}

TEST_F(sip_subscribe, the_end_of_an_attended_transfer_clears_both_calls) {
    for (const std::string status : {"200 OK", "486 Busy"}) {
        next_dialog();
        app_call& consultation = connect_incoming();
        consultation.send_facility(fty_event_ct_identify{});
        next_dialog();
        app_call& app = connect_incoming();
        app.send_facility(
            fty_event_ct_initiate{.id = consultation.last<fty_event_ct_identify_result>().id});
        respond("REFER", 202);
        std::ignore = consultation.received();
        request("NOTIFY",
                {"Event: refer\r\nContent-Type: message/sipfrag\r\n", "SIP/2.0 " + status});
        EXPECT_EQ(app.received() + " " + consultation.received(), "SIG_DISC SIG_DISC") << status;
    }
}

TEST(sip_unknown_subscribers, get_few_subscriptions_if_the_device_is_registered_elsewhere) {
    sip_rig rig;
    rig.add_registered({.port = 5060, .voip_type = as_reg_gateway});
    const sip_peer server = std::exchange(rig.peer, phone_of("x", ip_addr::v4(192, 0, 2, 66)));
    EXPECT_EQ(subscribe_without_end(rig), sip_inbound_subscription::max_of_passing_peers / 10);
    rig.peer = server;
    rig.request("SUBSCRIBE", {"Event: message-summary\r\n"});
    EXPECT_EQ(rig.sent(), "200");
}

TEST(sip_unknown_subscribers, that_answer_no_notification_are_removed) {
    for (const bool is_server : {false, true}) {
        sip_rig rig;
        rig.add_registered({.port = 5060, .voip_type = as_reg_gateway});
        if (!is_server)
            rig.peer = phone_of("x", ip_addr::v4(192, 0, 2, 66));
        rig.request("SUBSCRIBE", {"Event: dialog\r\n"});
        app_call& app = rig.accept();
        app.send(sig_event_conn{});
        app.send_facility(fty_event_cp_group_indication_on{.sig_call_state = 4});
        EXPECT_HAS(rig.sent(), "200 NOTIFY");
        rig.pass(5 * ticks_per_second);
        sip_message_memory::reduce_to(0);
        rig.pass(35 * ticks_per_second);
        EXPECT_TRUE(mem_client_count_is("sip_subscription", is_server)) << is_server;
    }
}

// ---- Phones registered here

struct sip_phone_subscribe : testing::Test, sip_registrar_rig {};

TEST_F(sip_phone_subscribe, no_other_sender_subscribes_or_publishes_for_a_phone) {
    admit_with_password(7);
    peer.addr.port = 5070; // differs from the registered port
    const std::pair<std::string, std::string> cases[] = {
        {"SUBSCRIBE", "Event: message-summary\r\n"},
        {"PUBLISH", "Expires: 60\r\nContent-Type: application/pidf+xml\r\n"}};
    for (const auto& [method, headers] : cases) {
        request(method, {headers});
        request(method, {headers + signature({.method = method, .password = "guess"})});
        EXPECT_EQ(sent(), "401 401") << method;
        EXPECT_EQ(listener.received(), "") << method;
        request(method, {headers + signature({.method = method})});
        EXPECT_EQ(sent(), "200") << method;
        EXPECT_TRUE(listener.received().starts_with("SIG_SETUP")) << method;
        EXPECT_EQ(listener.last<sig_event_setup>().reference, 7u);
        listener.send(sig_event_accept{});
    }
}

TEST_F(sip_phone_subscribe, its_lamp_is_served_until_its_registration_ends) {
    admit(7);
    peer.call_id = "lamp";
    request("SUBSCRIBE", {"Event: message-summary\r\n"});
    EXPECT_EQ(listener.last<fty_event_mwi_interrogate>().served_user.number.digits(), "100");
    listener.send(sig_event_accept{});
    std::ignore = sent();

    app_call& app = dial({.cdpn = party_number::from_text("100"),
                          .facilities = {{event_to_packet(fty_event_mwi_activate{.number = 4})}},
                          .reference = 7});
    EXPECT_EQ(app.received(), "SIG_CONN(FTY_MWI_ACTIVATE_RESULT)");
    EXPECT_EQ(sent(), "NOTIFY");
    EXPECT_HAS(last("NOTIFY").body(), "Voice-Message: 4/4 ");
    dial({.cdpn = party_number::from_text("100"),
          .facilities = {{event_to_packet(fty_event_mwi_deactivate{})}},
          .reference = 7});
    EXPECT_EQ(sent(), "NOTIFY");
    EXPECT_HAS(last("NOTIFY").body(), "Messages-Waiting: no");

    gatekeeper.send(ras_event_registration_verify{.unregister = true});
    EXPECT_EQ(sent(), "NOTIFY");
    EXPECT_EQ(last("NOTIFY").header("Subscription-State"), "terminated");
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
}

TEST_F(sip_phone_subscribe, a_phone_of_the_same_vendor_gets_the_sender_of_a_message) {
    admit(7, "User-Agent: tarvelonics\r\n");
    dial({.cdpn = party_number::from_text("100"),
          .facilities = {{event_to_packet(fty_event_tarvelonics_message{
              .from = sig_party::from_text("al\r\nTo: x"), .data = packet("Hi"s)})}},
          .reference = 7});
    EXPECT_EQ(last("MESSAGE").body(),
              "To: <sip:100@pbx.example>\r\nFrom: <sip:al  To: x@pbx.example>\r\n"
              "Subject: Instant Message\r\nContent-Type: text/plain; charset=UTF-8\r\n\r\nHi");
}

TEST_F(sip_phone_subscribe, a_call_reported_to_the_phone_is_picked_up_by_its_party) {
    admit(7);
    peer.call_id = "watching";
    request("SUBSCRIBE", {"Event: dialog\r\n"});
    app_call& app = accept();
    app.send(sig_event_conn{});
    app.send_facility(fty_event_cp_group_indication_on{
        .call_id = {0xab}, .parked_calling = sig_party::from_text("555"), .sig_call_state = 4});

    peer.call_id = "picking";
    request("INVITE", {"Replaces: ab" + std::string(30, '0') + "\r\n", sdp_of_peer()});
    EXPECT_EQ(listener.last<sig_event_setup>().cdpn.digits(), "555");
}

TEST_F(sip_phone_subscribe, subscriptions_are_limited_and_unknown_peers_take_none_from_a_phone) {
    add_started({.port = 5060}); // accepts calls from any sender
    const sip_peer phone = std::exchange(peer, phone_of("x", ip_addr::v4(192, 0, 2, 66)));
    EXPECT_EQ(subscribe_without_end(*this), sip_inbound_subscription::max_of_passing_peers);
    peer = phone;
    admit(7);
    request("SUBSCRIBE", {"Event: message-summary\r\n"});
    pass(1);
    EXPECT_EQ(sent().find("503"), std::string::npos);
    EXPECT_TRUE(mem_client_count_is("sip_subscription",
                                    sip_inbound_subscription::max_of_passing_peers + 1));
}
