// The outcome of an INVITE sent by this side, and of the resulting call.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>
#include <set>

namespace tarv_os {
namespace {

using enum channels_command;

constexpr ip_addr first_address = ip_addr::v4(10, 0, 0, 9);
constexpr ip_addr second_address = ip_addr::v4(10, 0, 0, 10);

struct outgoing_rig : sip_gateway_rig {
    using sip_gateway_rig::sip_gateway_rig;

    app_call& call_out(const char* number = "100", call_media media = app_media(proposal)) {
        app_call& app = dial({.cgpn = party_number::from_text("200"),
                              .cdpn = party_number::from_text(number),
                              .media = std::move(media)});
        EXPECT_EQ(app.received(), "SIG_SETUP_ACK");
        EXPECT_EQ(sent(), *number ? "INVITE" : "");
        return app;
    }
    void redirect(unsigned code, const std::string& contacts) {
        peer.contact = contacts;
        respond("INVITE", code);
    }
    sip_call& the_call() { return *static_cast<sip_signaling&>(gateway).calls.all().first(); }
};

call_media changed_offer(const std::function<void(channels&)>& change) {
    call_media media = app_media(proposal, 4002);
    channels record = channels::decode(media.channels);
    change(record);
    media.channels = record.encode();
    return media;
}

call_media protected_offer() {
    return changed_offer([](channels& record) {
        record.key = {.tag = 1, .suite = srtp_suite::aes128_80, .material = {1}};
    });
}

sig_event_info digits(const char* number) {
    return {.cdpn = party_number::from_text(number)};
}

TEST(sip_outgoing, the_invite_names_the_diverting_party) {
    outgoing_rig rig;
    rig.dial({.cdpn = party_number::from_text("100"),
              .facilities = {{event_to_packet(fty_event_diverting_leg2{
                  .counter = 1, .reason = 2, .diverting = {party_number::from_text("300")}})}},
              .media = app_media(proposal)});
    EXPECT_EQ(rig.last("INVITE").header("Diversion"),
              "<sip:300@10.0.0.9;user=phone>;reason=user-busy");
}

TEST(sip_outgoing, an_offer_that_names_this_device_gets_its_address) {
    outgoing_rig rig;
    rig.call_out(
        "100", changed_offer([](channels& record) { record.coders[0].addr = sip_loopback_addr; }));
    EXPECT_HAS(rig.last("INVITE").body(), "\r\nc=IN IP4 10.0.0.1\r\n");
}

// ---- Responses to the INVITE

TEST(sip_outgoing, a_rejection_gives_its_cause) {
    const struct {
        unsigned code;
        const char* headers;
        const char* events;
        uint8_t cause;
    } cases[] = {
        {404, "", "SIG_REL", 1},
        {486, "", "SIG_REL", 17},
        {486, "Allow-Events: ccbs\r\n", "SIG_REL(FTY_CC_AVAILABLE)", 17},
        {486, "Reason: Q.850;cause=34\r\n", "SIG_REL", 34},
        {486, "Reason: SIP;cause=600\r\n", "SIG_REL", 17},
        {499, "", "SIG_REL", 0},
        // These responses don't lead to another attempt.
        {422, "", "SIG_REL", 0},
        {481, "", "SIG_REL", 41},
        {488, "", "SIG_REL", 88},
        {494, "", "SIG_REL", 0},
        {503, "", "SIG_REL", 41},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(lib_string("%u %s", each.code, each.headers));
        outgoing_rig rig;
        app_call& app = rig.call_out();
        rig.respond("INVITE", each.code, {each.headers});
        EXPECT_EQ(rig.sent(), "ACK");
        ASSERT_EQ(app.received_until_release(), each.events);
        EXPECT_EQ(app.last<sig_event_rel>().cause.value(), each.cause);
    }
}

TEST(sip_outgoing, provisional_responses_reach_the_call_layer) {
    const struct {
        unsigned code;
        sip_extra extra;
        const char* events;
        sip_option option{};
    } cases[] = {
        {100, {}, ""},
        {180, {}, "SIG_ALERT"},
        {180, {"Alert-Info: <urn:alert:service:Call-Waiting>\r\n"}, "SIG_ALERT(FTY_CALL_WAITING)"},
        {182,
         {"Allow-Events: ccnr\r\nP-Asserted-Identity: \"Al\" <sip:7@h>\r\n"},
         "SIG_ALERT(FTY_CC_AVAILABLE FTY_CALL_WAITING FTY_NAME_IDENTIFICATION)"},
        {180, {"P-Asserted-Identity: \"Al\" <sip:7@h>\r\nPrivacy: id\r\n"}, "SIG_ALERT"},
        {181, {}, "SIG_FACILITY(FTY_DIVERTING_LEG1)"},
        {183, {}, ""},
        {183, {"P-Sig-Options: Sending-Complete\r\n"}, "SIG_CALL_PROC"},
        {183, {"", sdp_of_peer()}, "SIG_PROGRESS"},
        {183, {"", sdp_of_peer()}, "", sip_option::no_early_media},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(lib_string("%u %s", each.code, each.extra.headers));
        outgoing_rig rig("", each.option);
        app_call& app = rig.call_out();
        rig.respond("INVITE", each.code, each.extra);
        EXPECT_EQ(app.received_until_release(), each.events);
        EXPECT_EQ(rig.sent(), "");
    }
    outgoing_rig rig;
    app_call& app = rig.call_out();
    rig.respond("INVITE", 180);
    rig.respond("INVITE", 180, {"", sdp_of_peer()}); // an announcement begins
    EXPECT_EQ(app.received_until_release(), "SIG_ALERT SIG_PROGRESS");
}

TEST(sip_outgoing, a_withheld_number_stays_withheld_in_a_forwarded_call) {
    for (const auto& [user, shown] : {std::pair{"7", "R7"}, {"al", ""}}) {
        outgoing_rig rig;
        app_call& app = rig.call_out();
        rig.respond("INVITE", 181,
                    {lib_string("P-Asserted-Identity: <sip:%s@h>\r\nPrivacy: id\r\n", user)});
        const fty_party& nominated = app.last<fty_event_diverting_leg1>().nominated;
        EXPECT_EQ((nominated.number.is_restricted() ? "R" : "") +
                      std::string(nominated.number.digits()) + nominated.name.utf8(),
                  shown);
    }
}

TEST(sip_outgoing, the_answer_names_the_connected_party) {
    outgoing_rig rig;
    app_call& app = rig.call_out();
    rig.respond("INVITE", 200,
                {"P-Asserted-Identity: \"Al\" <sip:7@h>\r\nPrivacy: id\r\n"
                 "Call-Info: <sip:h>;absence-reason=lunch\r\n"});
    ASSERT_EQ(app.received_until_release(), "SIG_CONN(FTY_NAME_IDENTIFICATION)");
    const auto& conn = app.last<sig_event_conn>();
    EXPECT_EQ(conn.cn.digits(), "7");
    EXPECT_TRUE(conn.cn.is_restricted());
    EXPECT_EQ(byte_view(conn.display).characters(), "lunch");
    EXPECT_EQ(app.last<fty_event_name_identification>().name, "Al");
    // The response has no SDP, so G.711 A-law is reported.
    EXPECT_EQ(channels_first_coder(channels::decode(conn.media.channels)), coder::g711a);
}

TEST(sip_outgoing, an_unreadable_answer_leaves_a_call_that_can_be_held) {
    outgoing_rig rig;
    app_call& app = rig.call_out();
    rig.respond("INVITE", 200, {.body = "no description"});
    app.send_facility(fty_event_remote_hold{});
    EXPECT_TRUE(rig.sent().ends_with("ACK INVITE"));
}

TEST(sip_outgoing, redirects_are_followed) {
    const struct {
        unsigned code;
        const char* contacts;
        const char* uri;
        sip_socket_addr to;
        const char* options = "";
    } cases[] = {
        {302, "<sip:100@10.0.0.10:5070?x=y>", "sip:100@10.0.0.10:5070", {second_address, 5070}},
        {301, "<sip:7@10.0.0.10>", "sip:7@10.0.0.10", {second_address, 5060}, "/no-app-rerouting"},
        {302,
         "<sip:100@h;maddr=10.0.0.10;phone-context=a@b:5080>",
         "sip:100@h;maddr=10.0.0.10;phone-context=a@b:5080",
         {second_address, 5080}},
        {300,
         "<sip:1@10.0.0.7>;q=0.1, <sip:2@10.0.0.8;transport=tcp>;q=0.9, <sip:3@10.0.0.10>;q=0.5",
         "sip:3@10.0.0.10",
         {second_address, 5060}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.contacts);
        outgoing_rig rig(each.options);
        app_call& app = rig.call_out();
        rig.redirect(each.code, each.contacts);
        EXPECT_EQ(rig.sent(), "ACK INVITE");
        EXPECT_EQ(rig.last("INVITE").line(), lib_string("INVITE %s SIP/2.0", each.uri));
        EXPECT_EQ(rig.last("INVITE").to, each.to);
        EXPECT_EQ(app.received_until_release(), "");
    }
}

// A redirect may lead to any host, which must not get a signature made with the password.
TEST(sip_outgoing, a_password_is_used_only_for_the_server_and_its_domain) {
    const std::pair<const char*, bool> cases[] = {
        {"", true},
        {"<sip:100@10.0.0.10>", false},
        {"<sip:100@node.pbx.example>", true},
        {"<sip:100@notpbx.example>", false},
        {"<sip:100@node.pbx.example;maddr=10.0.0.10>", false},
    };
    for (const auto& [redirected_to, is_signed] : cases) {
        SCOPED_TRACE(redirected_to);
        sip_rig rig;
        rig.add_registered({.port = 5060,
                            .voip_type = as_endpoint,
                            .gk_id = "pbx.example",
                            .alias = sip_aliases_of_user("anna"),
                            .key = rig.provider().protect_password("secret")});
        rig.dial();
        if (*redirected_to) {
            rig.peer.contact = redirected_to;
            rig.respond("INVITE", 302);
            if (!rig.dns.asked().empty()) {
                rig.dns.answer(dns_result::nxdomain); // no SRV record
                rig.dns.answer(dns_a{second_address});
            }
        }
        rig.respond("INVITE", 407,
                    {"Proxy-Authenticate: Digest realm=\"pbx.example\", nonce=\"chosen\"\r\n"});
        EXPECT_EQ(!rig.last("INVITE").header("Proxy-Authorization").empty(), is_signed);
    }
}

TEST(sip_outgoing, a_redirect_to_a_name_waits_for_its_address) {
    enum class ended_by : uint8_t { nobody, caller, module };
    const struct {
        const char* host;
        ended_by end;
        ip_addr address;
        sip_socket_addr to;
    } cases[] = {{"known.example", ended_by::nobody, second_address, {second_address, 5070}},
                 {"unknown.example", ended_by::nobody, {}, {first_address, 5060}},
                 {"released.example", ended_by::caller, second_address},
                 {"stopped.example", ended_by::module, second_address}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.host);
        outgoing_rig rig;
        app_call& app = rig.call_out();
        rig.redirect(302, lib_string("<sip:100@%s:5070>", each.host));
        EXPECT_EQ(rig.sent(), "ACK");
        const bool ended = each.end != ended_by::nobody;
        if (each.end == ended_by::caller)
            app.send(sig_event_rel{});
        else if (ended)
            rig.admin.send(module_event_stop{.what = 3});
        rig.dns.answer(dns_result::nxdomain); // no SRV record
        if (ip_addr_is_any(each.address))
            rig.dns.answer(dns_result::nxdomain);
        else
            rig.dns.answer(dns_a{each.address});
        EXPECT_EQ(rig.sent(), ended ? "" : "INVITE");
        EXPECT_EQ(app.received_until_release(), ended ? "SIG_REL" : "");
        if (!ended) {
            EXPECT_EQ(rig.last("INVITE").to, each.to);
        }
    }
}

TEST(sip_outgoing, the_fourth_redirect_ends_the_call) {
    outgoing_rig rig;
    app_call& app = rig.call_out();
    for (int i = 0; i < 4; ++i)
        rig.redirect(302, "<sip:100@10.0.0.9>");
    EXPECT_EQ(rig.sent(), "ACK INVITE ACK INVITE ACK INVITE ACK");
    EXPECT_EQ(app.received_until_release(), "SIG_REL");
}

TEST(sip_outgoing, a_redirect_to_another_user_goes_to_the_call_layer) {
    outgoing_rig rig;
    app_call& app = rig.call_out();
    rig.redirect(302, "<sip:7@10.0.0.9>");
    ASSERT_EQ(app.received_until_release(), "SIG_FACILITY(FTY_DIVERSION_CALLREROUTE)");
    const auto& reroute = app.last<fty_event_diversion_callreroute>();
    EXPECT_EQ(reroute.called.number.digits(), "7");
    EXPECT_EQ(reroute.last_rerouting.number.digits(), "100");

    app.send(sig_event_rel{});
    EXPECT_EQ(rig.sent(), "ACK");
    EXPECT_EQ(app.received_until_release(), "SIG_REL");
}

TEST(sip_outgoing, a_refused_invite_is_corrected_once) {
    const struct {
        unsigned code;
        std::string headers;
        const char* shows;
    } cases[] = {
        {488, "", "m=audio 4002 RTP/AVP"},
        {481, "", "Replaces: c;from-tag=1;to-tag=2"},
        {401, digest_challenge("n"), "nonce=\"n\""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.code);
        outgoing_rig rig("/session-expires 90");
        app_call& app = rig.call_out("100", protected_offer());
        EXPECT_LACKS(rig.last("INVITE").data, each.shows);
        rig.the_call().setup.replaces = "c;to-tag=1;from-tag=2";

        rig.respond("INVITE", each.code, {each.headers});
        EXPECT_EQ(rig.sent(), "ACK INVITE");
        EXPECT_HAS(rig.last("INVITE").data, each.shows);
        rig.respond("INVITE", each.code, {each.headers});
        EXPECT_EQ(rig.sent(), "ACK");
        EXPECT_EQ(app.received_until_release(), "SIG_REL");
    }
}

TEST(sip_outgoing, adopts_five_session_intervals_that_the_peer_requires) {
    outgoing_rig rig("/session-expires 90");
    app_call& app = rig.call_out();
    for (const char* interval : {"900", "60", "60", "900", "60"}) {
        rig.respond("INVITE", 422, {lib_string("Min-SE: %s\r\n", interval)});
        EXPECT_EQ(rig.sent(), "ACK INVITE");
        EXPECT_TRUE(rig.last("INVITE").header("Session-Expires").starts_with(interval));
    }
    rig.respond("INVITE", 422, {"Min-SE: 900\r\n"});
    EXPECT_EQ(rig.sent(), "ACK");
    EXPECT_EQ(app.received_until_release(), "SIG_REL");
}

TEST(sip_outgoing, repeated_challenges_have_a_limit) {
    outgoing_rig rig;
    app_call& app = rig.call_out();
    for (const char* nonce : {"a", "b", "c", "d", "e"})
        rig.respond("INVITE", 401, {digest_challenge(nonce)});
    EXPECT_EQ(rig.sent(), "ACK INVITE ACK INVITE ACK INVITE ACK INVITE ACK");
    EXPECT_EQ(app.received_until_release(), "SIG_REL");
    EXPECT_HAS(rig.kernel.debug, "SIP: No password for authorization of <");
}

TEST(sip_outgoing, each_proxy_is_tried_once) {
    outgoing_rig rig;
    rig.provider().set_proxy(rig.gateway, "10.0.0.9", "10.0.0.10", nullptr, nullptr);
    app_call& app = rig.call_out();
    const ip_addr first = rig.last("INVITE").to.addr;
    rig.respond("INVITE", 503);
    EXPECT_EQ(rig.sent(), "ACK INVITE");
    EXPECT_EQ(rig.last("INVITE").to.addr, first == first_address ? second_address : first_address);
    rig.respond("INVITE", 503);
    ASSERT_EQ(app.received_until_release(), "SIG_REL");
    EXPECT_EQ(app.last<sig_event_rel>().cause.value(), 41);
}

TEST(sip_outgoing, a_proxy_is_called_at_its_second_address_if_the_first_fails) {
    sip_rig rig;
    signaling& gateway = rig.add_started({.addr = first_address, .alt_gk = second_address});
    rig.dial();
    EXPECT_EQ(rig.last("INVITE").to.addr, first_address);
    rig.respond("INVITE", 503);
    EXPECT_EQ(rig.last("INVITE").to.addr, second_address);

    static_cast<sip_signaling&>(gateway).hosts.set_failed({first_address, 5060}, true);
    rig.dial();
    EXPECT_EQ(rig.last("INVITE").to.addr, second_address);
}

// ---- No response

TEST(sip_outgoing, an_invite_without_response_is_cancelled) {
    outgoing_rig rig;
    app_call& app = rig.call_out();
    rig.pass(5 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE INVITE INVITE CANCEL");
    EXPECT_TRUE(rig.last("CANCEL").header("Reason").starts_with("SIP;cause=408"));
    ASSERT_EQ(app.received_until_release(), "SIG_REL");
    EXPECT_EQ(app.last<sig_event_rel>().cause.value(), 44);
}

TEST(sip_outgoing, a_phone_learns_that_the_call_was_answered_elsewhere) {
    outgoing_rig rig;
    app_call& app = rig.call_out();
    rig.respond("INVITE", 180);
    app.send(sig_event_rel{.cause = cause_ie::of(cause_answered_elsewhere)});
    EXPECT_TRUE(rig.last("CANCEL").header("Reason").starts_with("SIP;cause=200"));
}

TEST(sip_outgoing, a_call_at_the_fallback_address_survives_its_first_cancel) {
    sip_rig rig;
    rig.add_started({.addr = second_address, .alt_gk = first_address});
    app_call& app = rig.dial();
    rig.pass(5 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE INVITE INVITE INVITE CANCEL INVITE");
    EXPECT_EQ(rig.last("INVITE").to.addr, first_address);
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    rig.pass(40 * ticks_per_second);
    EXPECT_EQ(app.received_until_release(), "SIG_SETUP_ACK SIG_CONN");

    app.send(sig_event_rel{}); // the BYE gets no response
    EXPECT_EQ(rig.last("BYE").to.addr, first_address);
    rig.pass(32 * ticks_per_second);
    EXPECT_EQ(app.received_until_release(), "SIG_REL");
}

// ---- Offers in a response

TEST(sip_outgoing, a_reliable_response_gets_one_prack) {
    outgoing_rig rig;
    rig.call_out();
    const sip_extra reliable{"Require: 100rel\r\nRSeq: 7\r\n"};
    rig.respond("INVITE", 180, reliable);
    rig.respond("INVITE", 180, reliable);
    EXPECT_EQ(rig.sent(), "PRACK");
    EXPECT_EQ(rig.last("PRACK").header("RAck"), "7 " + rig.last("INVITE").header("CSeq"));
}

TEST(sip_outgoing, an_offer_in_a_response_is_answered_in_its_acknowledgement) {
    for (const auto& [code, method] : {std::pair{183u, "PRACK"}, {200, "ACK"}}) {
        SCOPED_TRACE(method);
        outgoing_rig rig;
        app_call& app = rig.call_out("100", app_media(request));
        EXPECT_EQ(rig.last("INVITE").body(), "");
        rig.respond("INVITE", code, {"Require: 100rel\r\nRSeq: 1\r\n", sdp_of_peer()});
        EXPECT_EQ(app.last<sig_event_channels>().media.command, proposal);
        EXPECT_EQ(rig.sent(), "");

        app.send_media(app_media(select));
        EXPECT_EQ(rig.sent(), method);
        EXPECT_HAS(rig.last(method).body(), "m=audio 4000");
    }
}

TEST(sip_outgoing, the_offer_of_the_answer_replaces_an_early_one) {
    const std::string announcement = sdp_of_peer(1, "", 6002);
    const std::string no_streams = announcement.substr(0, announcement.find("m="));
    for (const std::string& early : {announcement, no_streams}) {
        outgoing_rig rig;
        app_call& app = rig.call_out("100", app_media(request));
        rig.respond("INVITE", 183, {"", early});
        EXPECT_HAS(app.received(), "SIG_PROGRESS");
        rig.peer_answers("", 6004);
        EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6004);
        app.send_media(app_media(select));
        EXPECT_HAS(rig.last("ACK").body(), "m=audio 4000");
    }
}

// The other leg may make an offer at the same time as the peer. The call layer later sends an
// answer, too.
TEST(sip_outgoing, crossing_offers_answer_each_other) {
    outgoing_rig rig;
    app_call& app = rig.call_out("100", app_media(request));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    app.send_media(app_media(proposal));
    EXPECT_EQ(app.last<sig_event_channels>().media.command, select);
    EXPECT_HAS(rig.last("ACK").body(), "m=audio 4000");
    std::ignore = rig.sent();
    app.send_media(app_media(select));
    EXPECT_EQ(rig.sent(), "");
    app.send_media(app_media(select, 4002));
    EXPECT_EQ(rig.sent(), "INVITE");
}

TEST(sip_outgoing, an_offer_after_an_offerless_invite_waits_for_the_peers_offer) {
    outgoing_rig rig;
    app_call& app =
        rig.dial({.cdpn = party_number::from_text("100"), .media = {.channel = any_channel}});
    const packet nothing_yet = channels{.type = channels_type::remote}.encode();
    app.send_media({.channels = nothing_yet});
    EXPECT_EQ(rig.last("INVITE").body(), "");
    app.send_media(app_media(proposal));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    EXPECT_EQ(app.last<sig_event_channels>().media.command, proposal);
    std::ignore = rig.sent();
    app.send_media(app_media(select));
    EXPECT_HAS(rig.last("ACK").body(), "m=audio 4000");
}

TEST(sip_outgoing, a_release_before_the_ack_sends_a_bye) {
    outgoing_rig rig;
    app_call& app = rig.call_out("100", app_media(request));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    app.send(sig_event_rel{});
    EXPECT_EQ(rig.sent(), "ACK BYE");
}

// The other party holds the call, without music.
TEST(sip_outgoing, a_callee_gets_silence_at_once_if_the_call_layer_has_no_media) {
    outgoing_rig rig;
    app_call& app = rig.call_out("100", app_media(request));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    app.send_media({.command = close});
    ASSERT_EQ(rig.sent(), "ACK");
    EXPECT_HAS(rig.last("ACK").body(), "m=audio 9 ");
}

TEST(sip_outgoing, a_second_phone_that_answers_behind_a_forking_proxy_gets_a_bye) {
    for (const sip_protocol protocol : {sip_protocol::udp, sip_protocol::tcp}) {
        sip_rig rig({}, protocol);
        rig.add_gateway();
        app_call& app = rig.connect_outgoing();
        const sip_sent invite = rig.last("INVITE");
        std::string answer = rig.peer.response(invite, 200, {"", sdp_of_peer()});
        if (protocol == sip_protocol::udp) {
            rig.receive(answer);
            EXPECT_EQ(rig.sent(), "ACK");
            EXPECT_EQ(rig.last("ACK").tag("To"), "p");
        }
        answer.replace(answer.find(";tag=p\r"), 7, ";tag=second\r");
        rig.receive(answer);
        EXPECT_EQ(rig.sent(), "ACK BYE");
        EXPECT_EQ(rig.last("ACK").tag("To"), "second");
        EXPECT_EQ(rig.last("BYE").tag("To"), "second");
        rig.respond("BYE", 200);
        EXPECT_EQ(app.received(), "");
    }
}

// ---- Digits

TEST(sip_outgoing, each_digit_of_overlap_dialling_is_a_new_invite) {
    outgoing_rig rig;
    app_call& app = rig.call_out("");
    app.send(digits("1"));
    const sip_sent first = rig.last("INVITE");
    app.send(digits("23"));
    EXPECT_EQ(rig.sent(), "INVITE INVITE");
    EXPECT_EQ(rig.last("INVITE").line(), "INVITE sip:123@10.0.0.9;user=phone SIP/2.0");
    EXPECT_EQ(rig.last("INVITE").header("P-Sig-Options"), "Overlap-Dialing");

    rig.receive(rig.peer.response(first, 404));
    rig.respond("INVITE", 484);
    app.send(digits("4"));
    EXPECT_EQ(rig.sent(), "ACK ACK INVITE");
    EXPECT_EQ(rig.last("INVITE").header("To"), "<sip:1234@10.0.0.9;user=phone>");
    EXPECT_EQ(app.received_until_release(), "");

    rig.respond("INVITE", 183, {"P-Sig-Options: Sending-Complete\r\n"});
    rig.respond("INVITE", 484);
    EXPECT_EQ(app.received_until_release(), "SIG_CALL_PROC SIG_REL");
}

TEST(sip_outgoing, the_last_digit_completes_the_number) {
    outgoing_rig rig;
    app_call& app = rig.call_out("");
    app.send(sig_event_info{.cdpn = party_number::from_text("1"), .sending_complete = true});
    EXPECT_EQ(rig.last("INVITE").header("P-Sig-Options"), "Sending-Complete");
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    app.send(sig_event_rel{}); // the call no longer waits for digits, so it needs a BYE
    EXPECT_EQ(rig.sent(), "INVITE ACK BYE");
}

// A 200 would connect a call that the peer has never answered.
TEST(sip_outgoing, a_call_that_waits_for_digits_refuses_an_invite_of_the_peer) {
    outgoing_rig rig;
    app_call& app = rig.call_out("");
    app.send(digits("1"));
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 484);
    rig.request("INVITE");
    EXPECT_EQ(rig.sent(), "INVITE ACK 481");
}

TEST(sip_outgoing, digits_wait_for_a_kpml_subscription_and_for_each_other) {
    outgoing_rig rig("", sip_option::kpml_dialing);
    app_call& app = rig.call_out();
    rig.respond("INVITE", 100);
    app.send(digits("12"));
    EXPECT_EQ(rig.sent(), "");

    rig.peer.join(rig.last("INVITE"));
    rig.request("SUBSCRIBE", {"Event: kpml\r\nContent-Type: application/kpml-request+xml\r\n",
                              "<kpml-request/>"});
    for (int i = 0; i < 4 && rig.sent().ends_with("NOTIFY"); ++i)
        rig.respond("NOTIFY", 200);
    std::string reported;
    for (const sip_sent& message : rig.messages)
        if (const size_t at = message.data.find("digits=\""); at != std::string::npos)
            reported += message.data[at + 8];
    EXPECT_EQ(reported, "12");
}

TEST(sip_outgoing, each_request_has_its_own_branch_except_cancel_and_the_ack_of_a_refusal) {
    outgoing_rig rig;
    the_kernel().counts_requests = true;
    const auto via = [&](const char* method) { return rig.last(method).header("Via"); };
    app_call& connected = rig.connect_outgoing();
    connected.send(sig_event_rel{});
    std::set<std::string> vias{via("INVITE"), via("ACK"), via("BYE")};

    app_call& given_up = rig.dial();
    rig.respond("INVITE", 180);
    given_up.send(sig_event_rel{});
    rig.respond("INVITE", 487);
    EXPECT_EQ(via("CANCEL"), via("INVITE"));
    EXPECT_EQ(via("ACK"), via("INVITE"));
    vias.insert(via("INVITE"));
    EXPECT_EQ(vias.size(), 4u);
    the_kernel().counts_requests = false;
}

TEST(sip_outgoing, keys_are_sent_one_by_one_in_info) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send(sig_event_info{.keypad = octets(byte_view("1x#"))});
    for (const char key : {'1', '#'}) {
        EXPECT_EQ(rig.sent(), "INFO");
        EXPECT_EQ(rig.last("INFO").body(), lib_string("Signal=%c\r\nDuration=250\r\n", key));
        rig.respond("INFO", 200);
    }
    EXPECT_EQ(rig.sent(), "");
}

// ---- Within the call

TEST(sip_outgoing, a_session_is_refreshed_or_ends) {
    const struct {
        const char* headers;
        uint32_t seconds;
        std::string refresh;        // empty: the peer refreshes
        unsigned last_response = 0; // 0: the peer has vanished
    } cases[] = {
        {"Session-Expires: 60;refresher=uac\r\nAllow: UPDATE\r\n", 30, "UPDATE", 500},
        {"Session-Expires: 60;refresher=uac\r\nAllow: UPDATE\r\n", 30, "UPDATE"},
        {"Session-Expires: 60;refresher=uac\r\n", 30, "INVITE", 500},
        {"Session-Expires: 60;refresher=uac\r\n", 30, "INVITE"},
        {"Session-Expires: 60;refresher=uas\r\n", 62, ""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.headers);
        outgoing_rig rig;
        app_call& app = rig.connect_outgoing(each.headers);
        if (each.refresh.empty()) {
            for (const char* refresh_of_peer : {"UPDATE", "INVITE"}) {
                rig.pass(60 * ticks_per_second);
                rig.request(refresh_of_peer, {"", sdp_of_peer()});
                EXPECT_EQ(rig.sent() + app.received_until_release(), "200");
            }
            rig.request("ACK");
        }
        rig.pass(each.seconds * ticks_per_second - 1);
        EXPECT_EQ(rig.sent() + app.received_until_release(), "");
        rig.pass(1);
        ASSERT_EQ(rig.sent(), each.refresh);
        if (!each.refresh.empty()) {
            EXPECT_EQ(rig.last(each.refresh).header("Session-Expires"), "60;refresher=uac");
            rig.respond(each.refresh, 200);
            rig.pass(each.seconds * ticks_per_second);
            EXPECT_EQ(app.received_until_release(), "");
            if (each.last_response)
                rig.respond(each.refresh, each.last_response);
            else
                rig.pass(32 * ticks_per_second);
        }
        EXPECT_EQ(app.received_until_release(), "SIG_DISC");
        app.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
        EXPECT_TRUE(rig.last("BYE").header("Reason").starts_with("Q.850;cause=102"));
    }
}

// An UPDATE names its sender as the side that refreshes the session, so the peer stops doing that.
TEST(sip_outgoing, an_update_takes_over_the_refreshing_of_the_session) {
    for (const bool new_party : {false, true}) {
        SCOPED_TRACE(new_party);
        outgoing_rig rig;
        app_call& app = rig.connect_outgoing("Session-Expires: 60;refresher=uas\r\n"
                                             "Allow: UPDATE\r\nSupported: from-change\r\n");
        rig.pass(10 * ticks_per_second);
        if (new_party)
            app.send_facility(fty_event_ct_complete{});
        else
            app.send(sig_event_security_info{.st_secure = true});
        for (int refreshes = 0; refreshes < 3; ++refreshes) {
            ASSERT_EQ(rig.sent(), "UPDATE");
            EXPECT_EQ(rig.last("UPDATE").header("Session-Expires"), "60;refresher=uac");
            rig.respond("UPDATE", 200, {"Session-Expires: 60;refresher=uac\r\n"});
            rig.pass(30 * ticks_per_second);
        }
        EXPECT_EQ(app.received_until_release(), "");
    }
}

TEST(sip_outgoing, a_session_survives_a_refresh_that_crosses_another_request) {
    const struct {
        std::string allowed, refresh, reply;
    } cases[] = {{"", "INVITE", "ACK"}, {"Allow: UPDATE\r\n", "UPDATE", ""}};
    for (const auto& each : cases) {
        outgoing_rig rig("", {}, sip_protocol::tcp);
        app_call& app =
            rig.connect_outgoing("Session-Expires: 60;refresher=uac\r\n" + each.allowed);
        for (int i = 0; i < 2; ++i) {
            rig.pass(30 * ticks_per_second);
            ASSERT_EQ(rig.sent(), each.refresh);
            rig.respond(each.refresh, 491);
            EXPECT_EQ(rig.sent() + app.received_until_release(), each.reply);
        }
    }
}

TEST(sip_outgoing, a_refused_offer_leaves_the_media_unchanged) {
    const call_media fax = changed_offer([](channels& record) {
        coder_entry t38 = record.coders.front();
        t38.coder = coder::t38udp;
        record.insert_coder(0, t38);
    });
    const call_media fax_with_closed_audio = changed_offer([](channels& record) {
        coder_entry t38 = record.coders.front();
        t38.coder = coder::t38udp;
        record.coders.front().port = 0;
        record.insert_coder(0, t38);
    });
    const call_media fax_alone =
        changed_offer([](channels& record) { record.coders.front().coder = coder::t38udp; });
    const call_media with_and_without_srtp = changed_offer([](channels& record) {
        record.key = {.tag = 1, .suite = srtp_suite::aes128_80, .material = {1}};
        coder_entry encrypted = record.coders.front();
        encrypted.flags |= coder_entry::srtp;
        record.insert_coder(0, encrypted);
    });
    const struct {
        call_media offer;
        unsigned code;     // the peer's response; 0: none
        bool offers_again; // only unencrypted audio is offered again
        sip_protocol protocol = sip_protocol::udp;
    } cases[] = {
        {protected_offer(), 488, true},    {fax, 488, true},
        {protected_offer(), 500, false},   {protected_offer(), 491, false, sip_protocol::tcp},
        {protected_offer(), 0, false},     {fax_alone, 0, false},
        {with_and_without_srtp, 0, false}, {fax_with_closed_audio, 488, false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        outgoing_rig rig("", {}, each.protocol);
        app_call& app = rig.connect_outgoing();
        app.send_media(each.offer);
        ASSERT_EQ(rig.sent(), "INVITE");
        rig.respond("INVITE", each.code ? each.code : 100);
        rig.pass(each.code ? 10 : 3 * ticks_per_second);
        EXPECT_EQ(rig.sent(), each.offers_again ? "ACK INVITE" : each.code ? "ACK" : "");
        if (each.offers_again) {
            EXPECT_HAS(rig.last("INVITE").body(), "m=audio 4002 RTP/AVP 8");
            rig.peer_answers();
        }
        ASSERT_EQ(app.received_until_release(), "SIG_CHANNELS");
        const call_media& told = app.last<sig_event_channels>().media;
        EXPECT_EQ(told.command, select);
        const coder_entry audio = channels::decode(told.channels).coders.front();
        EXPECT_EQ(lib_string("%s %a:%u", coder_text(audio.coder), audio.addr, audio.port),
                  "G711A 10.0.0.9:6000");
        EXPECT_FALSE(entry_is_srtp(audio));
    }
}

// The call layer makes a new offer when it retrieves the peer. Another phone may wait for the
// answer.
TEST(sip_outgoing, a_refused_retrieval_leaves_the_peers_address_as_it_was) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_facility(fty_event_remote_hold{});
    rig.respond("INVITE", 200);
    app.send_facility(fty_event_remote_retrieve{});
    app.send_media(app_media(proposal, 4002));
    std::ignore = app.received();
    rig.respond("INVITE", 500);
    EXPECT_EQ(app.received_until_release(),
              "SIG_FACILITY(FTY_REMOTE_RETRIEVE_RESULT) SIG_CHANNELS");
    const channels told = channels::decode(app.last<sig_event_channels>().media.channels);
    EXPECT_EQ(lib_string("%a:%u", told.coders.front().addr, told.coders.front().port),
              "10.0.0.9:6000");
}

// After a transfer, the peer must learn the address of its new party.
TEST(sip_outgoing, a_peer_that_refuses_to_make_an_offer_gets_one) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_media({.command = request});
    rig.respond("INVITE", 488);
    EXPECT_EQ(app.received_until_release(), "SIG_CHANNELS");
    app.send_media(app_media(select, 4002));
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_HAS(rig.last("INVITE").body(), "m=audio 4002 ");
    rig.peer_answers();
    EXPECT_EQ(app.received_until_release(), "SIG_CHANNELS"); // the peer's answer
}

// The other party's phone has not answered in time, so its earlier media were assumed.
TEST(sip_outgoing, an_ack_still_waits_for_a_better_answer_than_an_assumed_one) {
    for (const bool is_answered_late : {true, false}) {
        outgoing_rig rig;
        app_call& app = rig.connect_outgoing();
        app.send_media({.command = request});
        rig.respond("INVITE", 200, offering("m=audio 6100 RTP/AVP 8", 2));
        rig.pass(3 * ticks_per_second);
        call_media assumed = app_media(select);
        assumed.refusal = media_refusal::unanswered;
        app.send_media(std::move(assumed));
        EXPECT_EQ(rig.sent(), "INVITE");
        if (is_answered_late)
            app.send_media(app_media(select, 4002));
        rig.pass(3 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "ACK");
        EXPECT_HAS(rig.last("ACK").body(), is_answered_late ? "m=audio 4002 " : "m=audio 4000 ");
    }
}

TEST(sip_outgoing, a_peer_may_offer_after_it_has_refused_to) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_media({.command = request});
    rig.respond("INVITE", 488);
    EXPECT_EQ(app.last<sig_event_channels>().media.refusal, media_refusal::refused);
    rig.peer_offers("", 6100);
    EXPECT_EQ(app.last<sig_event_channels>().media.refusal, media_refusal::none);
}

// An H.323 phone has closed its earlier port, so it can't return to it as a SIP phone does.
TEST(sip_outgoing, a_refused_offer_is_repeated_once_if_the_call_layer_keeps_its_media) {
    constexpr unsigned no_response = 0, without_sdp = 200;
    for (const unsigned refusal : {488u, without_sdp, no_response}) {
        SCOPED_TRACE(refusal);
        outgoing_rig rig;
        app_call& app = rig.connect_outgoing();
        app.send_media(app_media(proposal, 4002));
        const auto refuse = [&] {
            refusal ? rig.respond("INVITE", refusal) : rig.pass(3 * ticks_per_second);
            EXPECT_EQ(app.received(), "SIG_CHANNELS");
            std::ignore = rig.sent();
        };
        refuse();
        rig.pass(ticks_per_second - 1);
        EXPECT_EQ(rig.sent(), "");
        rig.pass(1);
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_HAS(rig.last("INVITE").body(), "m=audio 4002 ");
        refuse();
        rig.pass(10 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "");
    }
}

TEST(sip_outgoing, a_refused_offer_isnt_repeated_after_a_newer_change) {
    call_media restored = app_media(select);
    restored.refusal = media_refusal::passed_on;
    const std::pair<call_media, const char*> cases[] = {
        {app_media(proposal, 4004), "INVITE"}, {{.command = request}, "INVITE"}, {restored, ""}};
    for (const auto& [newer, sent] : cases) {
        SCOPED_TRACE(channel_command_name(newer.command));
        outgoing_rig rig;
        app_call& app = rig.connect_outgoing();
        app.send_media(app_media(proposal, 4002));
        rig.respond("INVITE", 488);
        std::ignore = rig.sent();
        app.send_media(newer);
        EXPECT_EQ(rig.sent(), sent);
        if (*sent)
            rig.respond("INVITE", 100);
        rig.pass(2 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "");
    }
}

// The new party has refused to make an offer, so the other leg assumes one.
TEST(sip_outgoing, a_peer_learns_its_new_party_even_if_its_last_change_was_refused) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    rig.peer_offers("", 6100);
    rig.pass(3 * ticks_per_second);
    rig.request("ACK");
    app.send_facility(fty_event_ct_complete{});
    std::ignore = rig.sent();
    call_media assumed = app_media(proposal, 4002);
    assumed.refusal = media_refusal::refused;
    app.send_media(std::move(assumed));
    EXPECT_EQ(rig.sent(), "INVITE");
}

// The peer has accepted the offer, but its answer arrives only after we have given up.
TEST(sip_outgoing, an_overdue_answer_with_a_new_address_reaches_the_call_layer) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 100);
    rig.pass(3 * ticks_per_second);
    std::ignore = app.received();
    const sip_extra answer = rig.peer.changed_media("", 6100);
    for (const char* told : {"SIG_CHANNELS", ""}) { // the peer retransmits the answer
        rig.respond("INVITE", 200, answer);
        EXPECT_EQ(app.received_until_release(), told);
    }
    const channels peer = channels::decode(app.last<sig_event_channels>().media.channels);
    EXPECT_EQ(peer.coders.front().port, 6100);
    EXPECT_EQ(rig.sent(), "INVITE ACK ACK");
}

// The peer still works on a re-INVITE that we have given up, and would otherwise stay with it.
TEST(sip_outgoing, over_tcp_a_reinvite_is_retried_until_an_older_one_has_ended) {
    outgoing_rig rig("", {}, sip_protocol::tcp);
    app_call& app = rig.connect_outgoing();
    app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 100);
    rig.pass(3 * ticks_per_second);
    app.send_media(app_media(proposal, 4004));
    rig.respond("INVITE", 491);
    rig.pass(ticks_per_second / 2);
    EXPECT_EQ(rig.sent(), "INVITE INVITE ACK INVITE");
    EXPECT_HAS(rig.last("INVITE").body(), "m=audio 4004 ");
}

TEST(sip_outgoing, newer_media_replace_a_refused_offer) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_media(protected_offer());
    rig.respond("INVITE", 488);
    app.send_media(app_media(proposal, 4006));
    rig.pass(10);
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_HAS(rig.last("INVITE").body(), "m=audio 4006 RTP/AVP 8");
}

TEST(sip_outgoing, a_reinvite_is_abandoned_even_after_a_challenge) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 401, {digest_challenge("n")});
    rig.respond("INVITE", 100);
    rig.pass(10 * ticks_per_second);
    EXPECT_EQ(app.received(), "SIG_CHANNELS");
}

TEST(sip_outgoing, services_that_waited_for_a_refused_reinvite_continue) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_facility(fty_event_remote_hold{});
    app.send_facility(fty_event_remote_retrieve{});
    rig.respond("INVITE", 500);
    EXPECT_EQ(app.last<fty_event_remote_hold_result>().error, 1);
    EXPECT_EQ(app.received_until_release(), "SIG_FACILITY(FTY_REMOTE_HOLD_RESULT) SIG_CHANNELS "
                                            "SIG_FACILITY(FTY_REMOTE_RETRIEVE_RESULT)");
}

TEST(sip_outgoing, a_dialog_is_replaced_by_command) {
    outgoing_rig rig;
    app_call& app = rig.connect_outgoing();
    const sip_sent old = rig.last("INVITE");
    rig.the_call().replace();
    const sip_sent invite = rig.last("INVITE");
    EXPECT_NE(invite.header("Call-ID"), old.header("Call-ID"));
    EXPECT_EQ(invite.header("Replaces"),
              lib_string("%s;to-tag=p;from-tag=%s", old.header("Call-ID"), old.tag("From")));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    EXPECT_EQ(app.received_until_release(), "");
    app.send(sig_event_rel{});
    EXPECT_EQ(rig.sent(), "INVITE ACK BYE");
    EXPECT_EQ(rig.last("BYE").header("Call-ID"), invite.header("Call-ID"));
}

TEST(sip_outgoing, an_announcement_at_the_end_needs_support_by_the_peer) {
    const sig_event_disc announced{.cause = cause_ie::of(cause_user_busy), .in_band_info = true};
    outgoing_rig rig;
    rig.connect_outgoing().send(announced);
    EXPECT_EQ(rig.sent(), "BYE");

    rig.connect_outgoing("Allow: INFO\r\nAccept: application/qsig\r\n").send(announced);
    EXPECT_EQ(rig.sent(), "INFO");
    EXPECT_EQ(rig.last("INFO").body(), "\x08\x01\x81\x45\x08\x02\x80\x91\x1e\x02\x82\x88");
    rig.respond("INFO", 415);
    EXPECT_EQ(rig.sent(), "BYE");
}

// The call layer gives no media for four seconds. The INVITE is then sent without an offer, so the
// callee makes one.
TEST(sip_outgoing, media_that_come_after_their_invite_answer_the_callee) {
    sip_gateway_rig rig;
    app_call& app = rig.dial({.cdpn = party_number::from_text("100"),
                              .media = {.command = proposal, .channel = any_channel}});
    rig.pass(4 * ticks_per_second);
    ASSERT_EQ(rig.sent(), "INVITE");
    app.send_media(app_media(proposal));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    app.send_media(app_media(select));
    ASSERT_EQ(rig.sent(), "ACK");
    EXPECT_HAS(rig.last("ACK").body(), "m=audio 4000");
}

} // namespace
} // namespace tarv_os
