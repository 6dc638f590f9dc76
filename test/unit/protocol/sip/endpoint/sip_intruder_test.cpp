// Attempts to act for a registered phone, or to send messages into its calls.
#include "common/protocol/sip/provider/sip_host.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_registrar_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

constexpr ip_addr other_phone = ip_addr::v4(10, 0, 0, 10), elsewhere = ip_addr::v4(10, 0, 0, 66);

TEST(sip_intruder, no_request_acts_for_a_phone_without_its_password) {
    const std::string presence = "Event: presence\r\nContent-Type: application/pidf+xml\r\n";
    const struct {
        std::string method, headers, body, contact = "<sip:100@10.0.0.9>";
    } attempts[] = {
        {"REGISTER", "Expires: 30\r\n", "", "<sip:100@10.0.0.9;maddr=10.0.0.66>"},
        {"REGISTER", "Expires: 0\r\n"},
        {"REGISTER", "Expires: 0\r\n", "", "*"},
        {"PUBLISH", presence + "Expires: 60\r\n", "<presence/>"},
        {"MESSAGE", "Content-Type: text/plain\r\n", "hello"},
        {"SUBSCRIBE", "Event: presence\r\n"},
        {"REFER", "Refer-To: cid:1@h\r\nContent-ID: <1@h>\r\n"},
        {"NOTIFY", "Event: message-summary\r\nContent-Type: application/simple-message-summary\r\n",
         "Messages-Waiting: yes"},
        {"OPTIONS", "Content-Type: tarvelonics/data;cmd=1\r\n", "data"},
    };
    sip_registrar_rig rig;
    rig.admit_with_password(7);
    std::ignore = rig.user.received();
    rig.peer.addr.addr = elsewhere;
    rig.peer.call_id = "forged";
    for (const auto& a : attempts) {
        SCOPED_TRACE(a.method + " " + a.headers);
        rig.peer.contact = a.contact;
        for (const std::string& shown :
             {std::string(), rig.signature({.method = a.method, .password = "guess"}),
              rig.signature({.method = a.method, .nonce = "old"}),
              rig.signature({.method = a.method, .realm = "other"}),
              rig.signature({.method = "INFO"})}) {
            rig.request(a.method, {shown + a.headers, a.body});
            ASSERT_EQ(rig.sent(), "401");
        }
    }
    EXPECT_EQ(rig.listener.received() + rig.gatekeeper.received() + rig.user.received(), "");
    rig.pass(100 * ticks_per_second);
    call_registered(rig, 7);
    EXPECT_EQ(rig.last("INVITE").to, phone_of("100").addr);
    EXPECT_LACKS(rig.last("INVITE").data, "10.0.0.66");
}

// The phone needs no credentials at its registered address, except for requests that reach other
// users.
TEST(sip_intruder, a_phone_is_trusted_at_the_address_where_it_registered) {
    const struct {
        const char* method;
        sip_extra extra;
        const char* answered;
    } cases[] = {
        {"REGISTER", {}, "200"},
        {"REGISTER", {"Expires: 0\r\n"}, "200"},
        {"REGISTER", {"Expires: 30\r\n"}, "200"},
        {"MESSAGE", {}, "200"},
        {"PUBLISH", typed("application/pidf+xml", "<presence/>", "Event: presence\r\n"), "200"},
        {"SUBSCRIBE", {"Event: presence\r\n"}, "401"},
    };
    for (const auto& [method, extra, answered] : cases) {
        SCOPED_TRACE(method + extra.headers);
        sip_registrar_rig rig;
        rig.admit_with_password(7);
        const uint16_t own_port = std::exchange(rig.peer.addr.port, 5070);
        rig.request(method, extra);
        EXPECT_EQ(rig.sent(), "401");
        rig.peer.addr.port = own_port;
        rig.request(method, extra);
        EXPECT_EQ(rig.sent(), answered);
    }
}

// All phones get the same nonce. Without qop, two phones of one user even produce the same
// signature.
TEST(sip_intruder, a_signature_is_valid_only_from_its_first_sender) {
    for (const bool counted : {true, false}) {
        SCOPED_TRACE(counted);
        sip_registrar_rig rig;
        const auto attempt = [&](const std::string& signature) {
            rig.request("REGISTER", {signature});
            rig.confirm_discovery("secret");
            const bool taken = rig.gatekeeper.received() == "RAS_DISCOVERY RAS_REGISTRATION";
            if (taken)
                rig.confirm_registration(7);
            return rig.sent();
        };
        ASSERT_EQ(attempt(""), "401");
        rig.take_challenge(rig.last("401").header("WWW-Authenticate"));
        const std::string first = rig.signature({.counted = counted});
        ASSERT_EQ(attempt(first), "200");

        rig.peer = phone_of("100", other_phone);
        ASSERT_EQ(attempt(first), "401");
        const std::string challenge = rig.last("401").header("WWW-Authenticate");
        EXPECT_HAS(challenge, "stale=true");
        rig.take_challenge(challenge);
        const std::string second = rig.signature({.counted = counted});
        ASSERT_EQ(attempt(second), "200");

        rig.peer = phone_of("100", elsewhere);
        for (const std::string& overheard : {first, second})
            EXPECT_EQ(attempt(overheard), "401");
    }
}

TEST(sip_intruder, a_signature_for_another_number_is_valid_from_the_phones_known_address) {
    sip_registrar_rig rig;
    rig.admit_with_password(7);
    rig.peer.target = "sip:0200@pbx.example"; // a proxy has changed the number
    const auto invite = [&] {
        rig.request("INVITE", {rig.signature({.method = "INVITE",
                                              .header = "Proxy-Authorization",
                                              .uri = "sip:200@pbx.example"}),
                               sdp_of_peer()});
        return rig.sent() + "/" + rig.listener.received();
    };
    ASSERT_EQ(invite(), "407/");
    rig.request("ACK");
    rig.take_challenge(rig.last("407").header("Proxy-Authenticate"));
    EXPECT_EQ(invite(), "/SIG_SETUP");
}

// An attacker has overheard a call, and sends requests in it from another address.
TEST(sip_intruder, calls_accept_requests_only_from_their_peer) {
    const struct {
        const char* method;
        sip_extra extra;
        const char *of_phone, *of_gateway;
    } cases[] = {
        {"BYE", {}, "401", "403"},
        {"CANCEL", {}, "481", "481"},
        {"INVITE", {"", sdp_of_peer(2, "", 7000)}, "407", "403"},
        {"UPDATE", {"", sdp_of_peer(2, "", 7000)}, "401", "403"},
        {"PRACK", {"RAck: 1 1 INVITE\r\n"}, "401", "403"},
        {"REFER", {"Refer-To: <sip:0900123@pbx.example>\r\n"}, "401", "403"},
        {"INFO", typed("application/dtmf-relay", "Signal=1\r\n"), "401", "403"},
        {"MESSAGE", typed("text/plain", "hello"), "401", "403"},
        {"NOTIFY", {"Event: talk\r\n"}, "401", "403"},
        {"NOTIFY", typed("message/sipfrag", "SIP/2.0 200 OK", "Event: refer\r\n"), "401", "403"},
    };
    const auto expect_refusal = [](sip_rig& rig, app_call& call, const auto& c, const char* code) {
        const std::string request = rig.peer.request(c.method, c.extra);
        rig.net.datagram({elsewhere, 5999}, request, {.port = 5060});
        EXPECT_EQ(rig.sent() + call.received(), code) << c.method;
    };
    for (const auto& c : cases) {
        sip_registrar_rig rig;
        rig.admit_with_password(7);
        app_call& call = rig.connect_incoming(
            rig.signature({.method = "INVITE", .header = "Proxy-Authorization"}));
        expect_refusal(rig, call, c, c.of_phone);
    }
    for (const auto& c : cases) {
        sip_gateway_rig rig;
        app_call& call = rig.connect_incoming();
        rig.peer.own = "<sip:100@10.0.0.9>;tag=1"; // the attacker knows only the Call-ID
        expect_refusal(rig, call, c, c.of_gateway);
    }
}

TEST(sip_intruder, an_ack_from_another_sender_gets_no_audio) {
    sip_gateway_rig rig;
    rig.request("INVITE"); // an INVITE without SDP, so the answer comes in the ACK
    app_call& call = rig.accept();
    call.send(sig_event_conn{.media = app_media(channels_command::proposal)});
    rig.peer.join(rig.last("200"));
    std::ignore = call.received();
    sip_peer other_sender = rig.peer;
    other_sender.own = "<sip:100@10.0.0.9>;tag=1";
    rig.net.datagram({elsewhere, 5999}, other_sender.request("ACK", {"", sdp_of_peer()}),
                     {.port = 5060});
    EXPECT_EQ(call.received(), "");
    rig.request("ACK", {"", sdp_of_peer()});
    EXPECT_NE(call.received(), "");
}

TEST(sip_intruder, a_phone_cannot_act_in_the_calls_of_another) {
    sip_registrar_rig rig;
    const auto signed_by_phone = [&](const char* method) {
        return rig.signature({.method = method, .header = "Proxy-Authorization"});
    };
    rig.admit_with_password(7);
    app_call& call = rig.connect_incoming(signed_by_phone("INVITE"));
    const std::string replaces = lib_string("%s%%3Bto-tag%%3D%s%%3Bfrom-tag%%3Dp", rig.peer.call_id,
                                            sip_get_tag(rig.peer.other));
    const std::string dialled = "Event: kpml;call-id=\"" + rig.peer.call_id + "\"\r\n";

    rig.peer = phone_of("100", other_phone);
    rig.peer.own = "<sip:200@pbx.example>;tag=q";
    rig.peer.other = "<sip:200@pbx.example>";
    rig.peer.contact = "<sip:200@10.0.0.10>";
    rig.admit(8);
    rig.request("SUBSCRIBE", {dialled});
    EXPECT_EQ(rig.sent(), "481");
    rig.peer.call_id = "own call";
    app_call& own = rig.connect_incoming();
    rig.request("REFER", {"Refer-To: <sip:100@pbx.example?Replaces=" + replaces + ">\r\n"});
    EXPECT_EQ(call.received(), "");
    EXPECT_EQ(own.received(), "SIG_FACILITY(FTY_CT_INITIATE)");
}

// Requests of the peer may arrive through another proxy than its INVITE did.
TEST(sip_intruder, calls_accept_requests_from_the_hosts_named_in_their_dialog) {
    const struct {
        std::string headers, contact = "<sip:100@10.0.0.9>";
        bool known = true;
    } cases[] = {
        {"Record-Route: <sip:10.0.0.9;lr>\r\nRecord-Route: <sip:10.0.0.66;lr>\r\n"},
        {"Record-Route: <sip:10.0.0.9;lr>\r\nRecord-Route: <sip:cluster.example;lr>\r\n"},
        {"Record-Route: <sip:10.0.0.9;lr>\r\n", "<sip:100@10.0.0.66>"},
        {"Via: SIP/2.0/UDP 192.168.0.2;branch=z9hG4bKx;received=10.0.0.66\r\n"},
        {"Record-Route: <sip:10.0.0.9;lr>\r\n", "<sip:100@10.0.0.9>", false},
        {"", "", false},
    };
    sip_host_cache::instance().add("cluster.example", other_phone, 5060);
    sip_host_cache::instance().add("cluster.example", elsewhere, 5060);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.headers + c.contact);
        sip_gateway_rig rig;
        rig.peer.contact = c.contact;
        rig.connect_incoming(c.headers);
        rig.peer.own = "<sip:100@10.0.0.9>"; // old peers have no tags
        rig.net.datagram({elsewhere, 5999}, rig.peer.request("BYE"), {.port = 5060});
        EXPECT_EQ(rig.sent(), c.known ? "200" : "403");
    }
}

// One sender starts transactions without end, and answers nothing.
TEST(sip_intruder, a_flood_from_one_sender_leaves_room_for_the_calls_of_the_server) {
    const std::pair<const char*, sip_extra> cases[] = {
        {"INVITE", {"", sdp_of_peer()}},
        {"SUBSCRIBE", {"Event: reg\r\n"}},
        {"MESSAGE", typed("text/plain", "Hello")},
        {"PUBLISH", typed("application/pidf+xml", "<presence/>")},
    };
    for (const auto& [method, extra] : cases) {
        SCOPED_TRACE(method);
        sip_rig rig;
        static_cast<sip_provider&>(rig.provider()).overload_limit = 0x10000;
        const std::string contact =
            rig.add_registered({.port = 5060,
                                .voip_type = as_endpoint,
                                .options = option_bits(sip_option::direct_sig)});
        rig.peer.target = contact.substr(1, contact.find('>') - 1);
        const sip_peer server = rig.peer;
        rig.peer.addr.addr = elsewhere;
        rig.peer.own = rig.peer.contact = "<sip:x@10.0.0.66>";
        const std::string filling = "X: " + std::string(900, 'x') + "\r\n";
        for (int i = 0; i < 500; ++i) {
            rig.forget();
            rig.peer.call_id = std::to_string(i);
            rig.request(method, {extra.headers + filling, extra.body});
            if (!rig.listener.received().empty())
                rig.accept().send(sig_event_alert{});
        }
        rig.peer = server;
        rig.request("INVITE", {"", sdp_of_peer()});
        EXPECT_EQ(rig.listener.received(), "SIG_SETUP");
    }
}

// Gateways of a provider have no password. They are identified by the tags of the dialog.
TEST(sip_intruder, a_provider_may_send_from_all_its_gateways) {
    const struct {
        const char* method;
        sip_extra extra;
        const char* answered;
    } cases[] = {
        {"BYE", {}, "200"},
        {"INVITE", {"", sdp_of_peer(2, "a=sendonly\r\n")}, "200SIG_FACILITY(FTY_HOLD_NOTIFY)"},
        {"UPDATE", {"", sdp_of_peer(2, "a=sendonly\r\n")}, "200SIG_FACILITY(FTY_HOLD_NOTIFY)"},
        {"REFER", {"Refer-To: <sip:300@h>\r\n"}, "202SIG_FACILITY(FTY_CT_INITIATE)"},
    };
    for (const auto& c : cases) {
        sip_gateway_rig rig;
        app_call& call = rig.connect_incoming();
        rig.net.datagram({elsewhere, 5060}, rig.peer.request(c.method, c.extra), {.port = 5060});
        EXPECT_EQ(rig.sent() + call.received(), c.answered) << c.method;
    }
}

// The phone may have a new address, and may not be able to answer a challenge.
TEST(sip_intruder, a_phone_with_an_unproven_bye_is_asked_if_it_still_has_the_call) {
    const struct {
        unsigned answer;
        bool ends;
        std::string headers = {};
    } cases[] = {{200, false},
                 {481, true},
                 {488, false},
                 // The phone refreshes the session itself.
                 {488, false, "Session-Expires: 90;refresher=uac\r\n"},
                 {488, false, "Session-Expires: 90;refresher=uac\r\nAllow: UPDATE\r\n"}};
    for (const auto& [answer, ends, headers] : cases) {
        SCOPED_TRACE(headers + std::to_string(answer));
        sip_registrar_rig rig;
        rig.admit_with_password(7);
        app_call& call = rig.connect_incoming(
            headers + rig.signature({.method = "INVITE", .header = "Proxy-Authorization"}));
        for (int second = 0; second < 4; ++second) {
            rig.net.datagram({elsewhere, 5999}, rig.peer.request("BYE"), {.port = 5060});
            EXPECT_EQ(rig.sent(), "401");
            rig.pass(ticks_per_second);
        }
        const std::string refresh = str::contains(headers, "UPDATE") ? "UPDATE" : "INVITE";
        ASSERT_EQ(rig.sent(), refresh);
        rig.respond(refresh, answer, {"", answer == 200 ? sdp_of_peer() : ""});
        EXPECT_EQ(call.received(), ends ? "SIG_DISC" : "");
    }
}

} // namespace
} // namespace tarv_os
