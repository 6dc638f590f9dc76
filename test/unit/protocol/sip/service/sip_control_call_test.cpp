// Tests services that the call layer requests: subscriptions, publications and messages.
#include "common/media/sdp/sdp.h"
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;
using namespace std::string_literals;

namespace {

struct sip_control_call : testing::Test, sip_rig {
    app_call& ask(std::vector<event> facilities) {
        app_call& app = new_control_call();
        app.send(sig_event_setup{.cgpn = party_number::from_text("200"),
                                 .cdpn = party_number::from_text("100"),
                                 .sending_complete = true,
                                 .facilities = event_to_packet(std::move(facilities))});
        return app;
    }
    app_call& ask(event facility) {
        std::vector<event> facilities;
        facilities.push_back(std::move(facility));
        return ask(std::move(facilities));
    }
    app_call& subscribed(event facility, const std::string& headers = {}) {
        app_call& app = ask(std::move(facility));
        peer.join(last("SUBSCRIBE"));
        respond("SUBSCRIBE", 200, {headers});
        std::ignore = sent();
        EXPECT_EQ(app.received(), "SIG_CONN");
        return app;
    }
    void notify(const std::string& package, const std::string& state, const std::string& type = {},
                const std::string& body = {}) {
        request("NOTIFY", {"Event: " + package + "\r\nSubscription-State: " + state + "\r\n" +
                               (type.empty() ? "" : "Content-Type: " + type + "\r\n"),
                           body});
    }
    void expect_subscribe_after(uint32_t seconds) {
        std::ignore = sent();
        pass(seconds * ticks_per_second - 1);
        EXPECT_LACKS(sent(), "SUBSCRIBE") << seconds;
        pass(1);
        EXPECT_EQ(sent(), "SUBSCRIBE") << seconds;
    }
};

struct sip_gateway_service : sip_control_call {
    sip_gateway_service() { add_gateway(); }
};

// An interface that is registered at the peer as "200".
struct sip_registered_service : sip_control_call {
    sip_registered_service() {
        const std::string contact = add_registered({.port = 5060,
                                                    .voip_type = as_endpoint,
                                                    .gk_id = "example.com",
                                                    .alias = sip_aliases_of_user("200"),
                                                    .key = provider().protect_password("secret")});
        EXPECT_EQ(user.received(), "RAS_REGISTRATION_UP");
        peer.target = sip_get_uri_with_params(contact);
    }

    void notify_mailbox() {
        notify("message-summary", "active", "application/simple-message-summary",
               "Messages-Waiting: yes\r\nVoice-Message: 3/0\r\n");
    }
    static fty_event_mwi_interrogate mailbox() {
        return {.served_user = sig_party::from_text("200"),
                .message_centre = sig_party::from_text("80")};
    }
};

} // namespace

TEST_F(sip_gateway_service, a_subscription_is_refreshed_before_its_end) {
    subscribed(fty_event_presence_subscribe{},
               "Expires: 30\r\nRecord-Route: <sip:10.0.0.9;lr>\r\n");
    const sip_sent first = last("SUBSCRIBE");
    expect_subscribe_after(24);
    respond("SUBSCRIBE", 200, {"Expires: 3600\r\n"});
    expect_subscribe_after(3568);
    EXPECT_EQ(last("SUBSCRIBE").header("Call-ID"), first.header("Call-ID"));
    EXPECT_EQ(last("SUBSCRIBE").header("To"), first.header("To") + ";tag=p");
    EXPECT_EQ(last("SUBSCRIBE").header("Route"), "<sip:10.0.0.9;lr>");

    respond("SUBSCRIBE", 200, {"Expires: 4000000000\r\n"});
    notify("presence", "active;expires=100");
    expect_subscribe_after(68);
    EXPECT_EQ(last("SUBSCRIBE").header("Expires"), "604800");
}

TEST_F(sip_gateway_service, a_subscription_is_retried_when_the_server_allows_it) {
    app_call& app = subscribed(fty_event_presence_subscribe{}, "Expires: 30\r\n");
    const sip_sent first = last("SUBSCRIBE");
    expect_subscribe_after(24);

    respond("SUBSCRIBE", 423, {"Min-Expires: 600\r\n"});
    EXPECT_EQ(sent(), "SUBSCRIBE");
    EXPECT_EQ(last("SUBSCRIBE").header("Expires"), "600");
    respond("SUBSCRIBE", 481);
    expect_subscribe_after(10);
    EXPECT_EQ(last("SUBSCRIBE").header("To"), first.header("To"));
    respond("SUBSCRIBE", 503, {"Retry-After: 5\r\n"});
    expect_subscribe_after(5);

    pass(32 * ticks_per_second); // the SUBSCRIBE gets no answer
    expect_subscribe_after(60);
    EXPECT_NE(last("SUBSCRIBE").header("Call-ID"), first.header("Call-ID"));
    EXPECT_NE(last("SUBSCRIBE").header("From"), first.header("From"));
    EXPECT_EQ(app.received(), "");
}

TEST_F(sip_gateway_service, a_subscription_adopts_five_intervals_that_the_server_requires) {
    app_call& app = ask(fty_event_presence_subscribe{});
    for (const char* interval : {"600", "600", "7200", "600", "7200"}) {
        EXPECT_EQ(sent(), "SUBSCRIBE");
        respond("SUBSCRIBE", 423, {lib_string("Min-Expires: %s\r\n", interval)});
        EXPECT_EQ(last("SUBSCRIBE").header("Expires"), interval);
    }
    std::ignore = sent();
    respond("SUBSCRIBE", 423, {"Min-Expires: 600\r\n"});
    EXPECT_EQ(sent() + app.received(), "SIG_REL");
}

TEST_F(sip_gateway_service, a_refused_subscription_releases_its_call) {
    const struct {
        unsigned code;
        const char* headers;
        int cause;
    } cases[] = {{403, "", 0},
                 {489, "", 29},
                 {489, "Reason: Q.850;cause=21\r\n", 21},
                 {423, "Min-Expires: 10\r\n", 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.headers);
        app_call& app = ask(fty_event_dialog_info_subscribe{});
        respond("SUBSCRIBE", c.code, {c.headers});
        EXPECT_EQ(sent(), "SUBSCRIBE");
        ASSERT_EQ(app.received(), "SIG_REL");
        EXPECT_EQ(app.last<sig_event_rel>().cause.value(), c.cause);
    }
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
}

TEST_F(sip_gateway_service, a_subscription_is_refused_by_a_response_with_a_damaged_header) {
    app_call& app = ask(fty_event_presence_subscribe{});
    std::string refusal = peer.response(last("SUBSCRIBE"), 403);
    receive(refusal.replace(refusal.find("From:"), 4, "Farm"));
    EXPECT_EQ(app.received(), "SIG_REL");
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
}

TEST_F(sip_gateway_service, a_subscription_abandoned_early_is_ended_after_its_response) {
    ask(fty_event_presence_subscribe{}).send(sig_event_rel{});
    respond("SUBSCRIBE", 200, {"Expires: 3600\r\n"});
    EXPECT_EQ(sent(), "SUBSCRIBE SUBSCRIBE");
    EXPECT_EQ(last("SUBSCRIBE").header("Expires"), "0");
    respond("SUBSCRIBE", 481);
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
}

TEST_F(sip_gateway_service, each_tuple_is_a_presence_and_the_end_releases_the_call) {
    app_call& app = subscribed(fty_event_presence_subscribe{});
    packet dump;
    mem_client_dump("sip_subscription", dump);
    EXPECT_HAS(dump.str(), "Outbound 'presence' timer=");
    notify("dialog", "active");
    EXPECT_EQ(sent(), "400");
    notify("presence", "active", "application/pidf+xml",
           "<presence xmlns='urn:ietf:params:xml:ns:pidf'"
           " xmlns:dm='urn:ietf:params:xml:ns:pidf:data-model'"
           " xmlns:r='urn:ietf:params:xml:ns:pidf:rpid'>"
           "<tuple><status><basic>open</basic></status><contact>tel:1</contact></tuple>"
           "<tuple><status><basic>closed</basic></status></tuple>"
           "<dm:person><r:activities><r:lunch/><r:other>do not disturb</r:other></r:activities>"
           "</dm:person></presence>");
    ASSERT_EQ(app.received(), "SIG_FACILITY(FTY_PRESENCE_NOTIFY FTY_PRESENCE_NOTIFY)");
    std::string states;
    for (const event& e : fty_packets_to_events(app.last<sig_event_facility>().facilities)) {
        const auto& state = *e.as<fty_event_presence_notify>();
        states +=
            lib_string("%s %s %s%s;", state.contact.c_str(), presence_status_name(state.status),
                       presence_activity_name(state.activity), state.dnd ? " dnd" : "");
    }
    EXPECT_EQ(states, "tel:1 open lunch dnd;im: closed ;");

    notify("presence", "terminated");
    EXPECT_EQ(sent(), "200 200");
    EXPECT_EQ(app.last<sig_event_rel>().cause.value(), 44);
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
    EXPECT_TRUE(mem_client_count_is("sip_client", 0));
}

TEST_F(sip_gateway_service, a_list_is_subscribed_as_a_batch_and_reported_by_member) {
    app_call& app = subscribed(fty_event_presence_subscribe{.eventlist = true});
    EXPECT_EQ(last("SUBSCRIBE").header("Content-Type"), "application/msrtc-adrl-categorylist+xml");
    EXPECT_HAS(last("SUBSCRIBE").body(), "uri=\"sip:100@10.0.0.9");
    const std::string member = "--B\r\nContent-Type: application/pidf+xml\r\n\r\n"
                               "<presence entity='al@h'><tuple/></presence>\r\n";
    notify("presence", "active", "multipart/related;boundary=B", member + member + "--B--");
    EXPECT_EQ(app.received(),
              "SIG_FACILITY(FTY_PRESENCE_NOTIFY) SIG_FACILITY(FTY_PRESENCE_NOTIFY)");
}

TEST_F(sip_gateway_service, a_monitored_dialog_is_a_group_indication) {
    const struct {
        const char *attributes, *state;
        uint32_t call_type, call_state;
    } cases[] = {{"", "trying", 32, 2},
                 {"", "early", 1, 4},
                 {"direction='recipient'", "early", 1, 132},
                 {"h450-call-type='0' h450-call-state='0'", "confirmed", 0, 0}, // parked
                 {"", "confirmed", 32, 5}};
    app_call& app = subscribed(fty_event_dialog_info_subscribe{});
    const auto tell = [&](const std::string& attributes, const std::string& state) {
        notify("dialog", "active", "application/dialog-info+xml",
               "<dialog-info xmlns='urn:ietf:params:xml:ns:dialog-info' state='full'>"
               "<dialog id='1' call-id='d' " +
                   attributes + "><state>" + state +
                   "</state>"
                   "<remote><identity "
                   "display='Al'>sip:555@x</identity></remote></dialog></dialog-info>");
    };
    for (const auto& c : cases) {
        tell(c.attributes, c.state);
        ASSERT_EQ(app.received(), "SIG_FACILITY(FTY_CP_GROUP_INDICATION_ON)");
        EXPECT_EQ(app.last<fty_event_cp_group_indication_on>().call_type, c.call_type);
        EXPECT_EQ(app.last<fty_event_cp_group_indication_on>().sig_call_state, c.call_state);
    }
    tell("long='" + std::string(3000, 'x') + "'", "confirmed");
    EXPECT_EQ(app.received(), "SIG_FACILITY(FTY_CP_GROUP_INDICATION_ON)");
    const auto on = app.last<fty_event_cp_group_indication_on>();
    EXPECT_EQ(on.member.number.digits(), "100");
    EXPECT_EQ(on.parked_calling.number.digits(), "555");
    EXPECT_EQ(on.to_retrieve_name, "Al");
    tell("", "terminated");
    EXPECT_EQ(app.last<fty_event_cp_group_indication_off>().call_id, on.call_id);
    EXPECT_TRUE(app.last<fty_event_cp_group_indication_off>().full);
    tell("", "terminated</state></dialog><dialog><state>early"); // another call goes on
    EXPECT_FALSE(app.last<fty_event_cp_group_indication_off>().full);

    std::ignore = app.received();
    notify("dialog", "active", "application/dialog-info+xml", "<dialog-info state='full'/>");
    EXPECT_EQ(app.received(), "SIG_FACILITY(FTY_CP_GROUP_INDICATION_OFF)");
}

TEST_F(sip_gateway_service, a_dialog_keeps_its_id_when_a_lost_subscription_is_renewed) {
    app_call& app = subscribed(fty_event_dialog_info_subscribe{}, "Expires: 30\r\n");
    const auto tell = [&](const char* state) {
        notify("dialog", "active", "application/dialog-info+xml",
               lib_string("<dialog-info><dialog><state>%s</state></dialog></dialog-info>", state));
    };
    tell("confirmed");
    const call_identifier id = app.last<fty_event_cp_group_indication_on>().call_id;
    pass((24 + 32 + 60) * ticks_per_second); // the refresh gets no answer
    peer.join(last("SUBSCRIBE"));
    tell("terminated");
    EXPECT_EQ(app.last<fty_event_cp_group_indication_off>().call_id, id);
}

TEST_F(sip_gateway_service, the_body_of_any_other_package_is_passed_on) {
    app_call& app = subscribed(fty_event_subscribe{.package = "conference"});
    notify("conference", "active", "text/xml", "<a/>");
    EXPECT_EQ(app.last<fty_event_notify>().package, "text/xml");
    EXPECT_EQ(app.last<fty_event_notify>().body.str(), "<a/>");
}

TEST_F(sip_gateway_service, two_packages_name_the_requested_data_in_a_body) {
    ask(fty_event_subscribe{.package = "vnd-microsoft-roaming-self"});
    EXPECT_HAS(last("SUBSCRIBE").body(), "<roamingList");
    ask(fty_event_subscribe{.package = "vnd-microsoft-provisioning-v2"});
    EXPECT_HAS(last("SUBSCRIBE").body(), "<provisioningGroupList");
}

TEST_F(sip_gateway_service, some_services_are_answered_locally) {
    EXPECT_EQ(ask(fty_event_diversion_activate{.procedure = 2}).received(),
              "SIG_CONN(FTY_DIVERSION_ACTIVATE_RESULT)");
    EXPECT_EQ(calls.back().last<fty_event_diversion_activate_result>().error, 1);
    EXPECT_EQ(ask(fty_event_diversion_interrogate{}).received(),
              "SIG_CONN(FTY_DIVERTION_INTERROGATE_RESULT)");
    EXPECT_EQ(ask(fty_event_mwi_deactivate{}).received(), "SIG_CONN(FTY_MWI_DEACTIVATE_RESULT)");
    EXPECT_EQ(ask(fty_event_mwi_interrogate{}).last<sig_event_rel>().cause.value(), 29);
    EXPECT_EQ(ask(fty_event_tarvelonics_message{.kind = 3}).last<sig_event_rel>().cause.value(),
              88);
    EXPECT_EQ(sent(), "");
}

TEST_F(sip_gateway_service, a_publication_and_a_single_message_end_with_their_response) {
    std::vector<event> state;
    state.emplace_back(fty_event_name_identification{.name = "Anna"});
    state.emplace_back(fty_event_presence_publish{.note = "Back soon"});
    app_call& publication = ask(std::move(state));
    EXPECT_EQ(last("PUBLISH").header("To"), "sip:100@10.0.0.9");
    EXPECT_EQ(last("PUBLISH").header("Expires"), "");
    EXPECT_HAS(last("PUBLISH").body(), "Back soon");
    respond("PUBLISH", 200);
    EXPECT_EQ(publication.received(), "SIG_REL");

    app_call& message = ask(fty_event_tarvelonics_message{.kind = 1, .data = packet("<b/>"s)});
    EXPECT_EQ(last("MESSAGE").header("Content-Type"), "text/html;charset=\"UTF-8\"");
    EXPECT_EQ(last("MESSAGE").body(), "<b/>");
    respond("MESSAGE", 200);
    EXPECT_EQ(message.received(), "SIG_REL");

    const app_call& lost = ask(fty_event_tarvelonics_message{.data = packet("hi")});
    pass(32 * ticks_per_second);
    EXPECT_EQ(lost.last<sig_event_rel>().cause.value(), cause_timer_expiry);
}

TEST_F(sip_gateway_service, a_session_carries_messages_and_typing_until_its_bye) {
    app_call& app = ask(fty_event_im_setup{});
    EXPECT_EQ(last("INVITE").header("P-Sig-Options"), "Sending-Complete");
    const std::string offer = last("INVITE").body();
    EXPECT_TRUE(offer.ends_with("a=accept-types:text/plain application/im-iscomposing+xml\r\n"));
    respond("INVITE", 200, {"", offer});
    EXPECT_EQ(sent(), "INVITE ACK");
    EXPECT_EQ(app.received(), "SIG_SETUP_ACK SIG_CONN");

    const struct {
        fty_event_im_message message;
        const char *type, *body;
    } cases[] = {
        {{.message = "Hi"}, "text/plain;charset=\"UTF-8\"", "Hi"},
        {{.message = "Hi", .kind = 9}, "application/octet-stream", "Hi"},
        {{.subject = "A\r\nFrom: b", .message = "Hi", .kind = 1},
         "message/cpim",
         "Subject: A  From: b\r\n\r\nContent-Type: text/html; charset=utf-8\r\n\r\nHi"},
    };
    for (const auto& c : cases) {
        app.send_facility(c.message);
        ASSERT_EQ(sent(), "MESSAGE");
        EXPECT_EQ(last("MESSAGE").header("Content-Type"), c.type);
        EXPECT_EQ(last("MESSAGE").body(), c.body);
        respond("MESSAGE", 200);
    }

    app.send_facility(fty_event_im_message{.typing = true});
    EXPECT_HAS(last("MESSAGE").body(), "<state>active</state>");
    respond("MESSAGE", 200);
    app.send_facility(fty_event_im_message{});
    EXPECT_HAS(last("MESSAGE").body(), "<state>idle</state>");
    respond("MESSAGE", 415);
    app.send_facility(fty_event_im_message{});
    EXPECT_EQ(last("INFO").body(), "<?xml version='1.0'?>\r\n<KeyboardActivity>\r\n"
                                   "<status status='idle'/>\r\n</KeyboardActivity>\r\n");
    app.send(sig_event_rel{});
    EXPECT_EQ(sent(), "MESSAGE MESSAGE INFO BYE");
}

TEST_F(sip_gateway_service, a_session_offered_by_a_peer_rings_and_is_answered) {
    request("INVITE", {"", sdp_encode_message_session(peer.addr.addr, 5060).str()});
    app_call& app = accept();
    app.send(sig_event_alert{});
    app.send(sig_event_conn{});
    EXPECT_TRUE(sent().ends_with("180 200"));
    EXPECT_HAS(last("200").body(), "a=accept-types:text/plain");
}

TEST_F(sip_registered_service, the_subscription_to_a_mailbox_outlives_its_call) {
    app_call& first = ask(mailbox());
    EXPECT_EQ(last("SUBSCRIBE").line(), "SUBSCRIBE sip:80@example.com SIP/2.0");
    const sip_sent challenged = last("SUBSCRIBE");
    respond("SUBSCRIBE", 401, {digest_challenge("n")});
    EXPECT_NE(last("SUBSCRIBE").header("Authorization"), "");
    EXPECT_GT(std::stoul(last("SUBSCRIBE").header("CSeq")), std::stoul(challenged.header("CSeq")));
    peer.join(last("SUBSCRIBE"));
    respond("SUBSCRIBE", 200);
    first.send(sig_event_rel{});
    EXPECT_EQ(first.received(), "SIG_CONN SIG_REL");
    std::ignore = sent();

    notify_mailbox();
    EXPECT_EQ(listener.received(), "SIG_SETUP(FTY_MWI_ACTIVATE)");
    EXPECT_EQ(listener.last<fty_event_mwi_activate>().number, 3);
    listener.send(sig_event_accept{});
    EXPECT_EQ(ask(mailbox()).received(), "SIG_CONN"); // the last summary is reported again
    EXPECT_EQ(listener.received(), "SIG_SETUP(FTY_MWI_ACTIVATE)");
    EXPECT_EQ(sent(), "200");

    notify("message-summary", "terminated");
    expect_subscribe_after(2);
    EXPECT_NE(last("SUBSCRIBE").header("Call-ID"), peer.call_id);

    peer.join(last("SUBSCRIBE"));
    respond("SUBSCRIBE", 200);
    notify("message-summary", "terminated;reason=noresource");
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
}

TEST_F(sip_registered_service, a_mailbox_is_subscribed_again_from_a_new_address) {
    subscribed(mailbox()).send(sig_event_rel{});
    net.own_addr = ip_addr::v4(10, 0, 0, 2);
    pass(88 * ticks_per_second); // until the next REGISTER
    ask(mailbox());
    EXPECT_TRUE(last("SUBSCRIBE").header("Contact").starts_with("<sip:200@10.0.0.2:"));
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 1));
}

TEST_F(sip_registered_service, a_mailbox_subscription_is_renewed_after_server_errors) {
    subscribed(mailbox(), "Expires: 30\r\n").send(sig_event_rel{});
    expect_subscribe_after(24);
    respond("SUBSCRIBE", 503);
    expect_subscribe_after(60);
}

TEST_F(sip_registered_service, the_registration_ends_after_the_subscriptions) {
    subscribed(mailbox());
    user.send(ras_event_unregister{});
    EXPECT_EQ(sent(), "SUBSCRIBE");
    EXPECT_EQ(last("SUBSCRIBE").header("Expires"), "0");
    respond("SUBSCRIBE", 200);
    EXPECT_EQ(sent(), "REGISTER");
    EXPECT_TRUE(mem_client_count_is("sip_subscription", 0));
}

TEST_F(sip_registered_service, only_the_server_may_notify_without_a_subscription) {
    notify_mailbox();
    EXPECT_EQ(listener.received(), "SIG_SETUP(FTY_MWI_ACTIVATE)");
    listener.send(sig_event_accept{});
    notify("dialog", "active");
    notify("conference", "active");
    notify("conference", "terminated");
    EXPECT_EQ(sent(), "200 481 489 200");

    peer.addr.addr = ip_addr::v4(192, 0, 2, 66);
    notify_mailbox();
    EXPECT_EQ(sent(), "481");
    EXPECT_EQ(listener.received(), "");
}

TEST_F(sip_registered_service, any_sender_may_subscribe_but_gains_no_other_rights) {
    const sip_peer server = peer;
    // The requests come from another host that uses the server's From and Contact.
    peer.addr.addr = ip_addr::v4(192, 0, 2, 66);
    peer.call_id = "watching";
    request("SUBSCRIBE", {"Event: presence\r\n"});
    accept().send(sig_event_conn{});
    EXPECT_EQ(sent() + " " + listener.received(), "100 200 SIG_SETUP(FTY_PRESENCE_SUBSCRIBE)");
    peer.join(last("200"));
    peer.target = "sip:10.0.0.1";

    const struct {
        const char* method;
        sip_extra extra;
        const char* answer;
    } attempts[] = {
        {"MESSAGE", {"Content-Type: text/plain\r\n", "hi"}, "404"},
        {"NOTIFY", {"Event: server-mode-standby\r\n"}, "404"},
        {"REFER", {"Refer-To: cid:1@h\r\nContent-ID: <1@h>\r\n"}, "403"},
        {"OPTIONS", {"Content-Type: tarvelonics/data;cmd=1\r\n", "data"}, "200"},
        {"SUBSCRIBE", {"Event: presence\r\n"}, "200"},
    };
    for (const auto& [method, extra, answer] : attempts) {
        request(method, extra);
        EXPECT_EQ(sent() + listener.received() + user.received(), answer) << method;
    }

    peer = server;
    request("INVITE", {.body = sdp_of_peer()});
    EXPECT_EQ(listener.received(), "SIG_SETUP");
    EXPECT_TRUE(mem_client_count_is("sip_client", 2));
}

TEST_F(sip_registered_service, the_server_reports_its_mode_within_a_call) {
    connect_incoming();
    notify("server-mode-standby", "active");
    EXPECT_EQ(sent(), "200");
    EXPECT_EQ(user.last<ras_event_registration_update>().info, "server-mode-standby");
}

TEST_F(sip_registered_service, the_conference_key_names_both_calls_and_gets_the_result) {
    sip_peer call_manager = peer;
    connect_incoming();
    peer = call_manager;
    peer.call_id = "c2";
    app_call& app = connect_incoming();
    app.send_facility(fty_event_cisco_remotecc_request{.kind = 2, .text1 = "Conference"});
    const sip_sent refer = last("REFER");
    EXPECT_LT(refer.body().find("<callid>c2<"), refer.body().find("<consultdialogid>"));
    EXPECT_HAS(refer.body(), "<consultdialogid><callid>c1<");

    peer.join(refer);
    notify("refer", "terminated", "application/x-cisco-remotecc-response+xml",
           "<x-cisco-remotecc-response><response><code>202</code></response>"
           "</x-cisco-remotecc-response>");
    EXPECT_EQ(app.last<fty_event_cisco_remotecc_response>().value, 202u);
}
