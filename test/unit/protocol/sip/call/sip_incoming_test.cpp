// The effect of a peer's INVITE, CANCEL, PRACK, UPDATE and BYE on calls.
#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/transaction/sip_message_memory.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"
#include "test/unit/protocol/sip/sip_registrar_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

using enum channels_command;

struct incoming_rig : sip_gateway_rig {
    using sip_gateway_rig::sip_gateway_rig;

    const sig_event_setup& offer(const std::string& headers = {}) {
        request("INVITE", {headers, sdp_of_peer()});
        return listener.last<sig_event_setup>();
    }
    // The peer has an answer to its first offer before the call is answered.
    app_call& ring_with_early_media() {
        request("INVITE", {"Require: 100rel\r\n", sdp_of_peer()});
        app_call& app = accept();
        app.send(sig_event_call_proc{.in_band_info = true});
        app.send_media(app_media(select));
        peer.join(last("183"));
        request("PRACK", {"RAck: 7788 1 INVITE\r\n"});
        std::ignore = sent();
        return app;
    }
    // Sends an INVITE with Replaces in a second dialog.
    void invite_replacing(const std::string& replaces) {
        second.call_id = "c2";
        receive(second.request("INVITE", {"Replaces: " + replaces + "\r\n", sdp_of_peer()}));
    }
    sip_peer second;
};

std::string shown_party(const party_number& number, const ucs2_text& name) {
    return (number.is_restricted() ? "R" : "") + std::string(number.digits()) + name.utf8();
}

TEST(sip_incoming, refused_invites_leave_no_objects) {
    const struct {
        const char* headers;
        std::string body;
        const char* to_tag;
        const char* code;
    } cases[] = {
        {"Require: timer, gruu\r\n", sdp_of_peer(), "", "420"},
        {"Require: never-heard-of\r\n", sdp_of_peer(), "", "420"},
        {"Max-Forwards: 0\r\n", sdp_of_peer(), "", "483"},
        {"Max-Forwards: 1\r\n", sdp_of_peer(), "", "483"},
        {"", "no description", "", "488"},
        {"", "v=0\r\no=- 1 1 IN IP4 10.0.0.9\r\ns=-\r\nt=0 0\r\n", "", "488"},
        {"", sdp_of_peer(), ";tag=gone", "481"},
        {"Replaces: gone;to-tag=1;from-tag=2\r\n", sdp_of_peer(), "", "481"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.headers + c.body);
        incoming_rig rig;
        rig.peer.other += c.to_tag;
        rig.request("INVITE", {c.headers, c.body});
        EXPECT_EQ(rig.sent(), c.code);
        EXPECT_EQ(rig.listener.received(), "");
        EXPECT_TRUE(mem_client_count_is("sip_call", 0));
        EXPECT_TRUE(mem_client_count_is("sip_client", 0));
    }
}

TEST(sip_incoming, a_call_needs_its_share_of_the_processing_budget) {
    incoming_rig rig;
    rig.kernel.srtp_mips = 5;
    const int used = the_kernel().mips, limit = std::exchange(the_kernel().max_mips, used + 9);
    rig.offer();
    app_call& first = rig.accept();
    std::ignore = rig.listener.received();
    std::ignore = rig.sent();
    const auto invite = [&](const char* call_id) {
        rig.second.call_id = call_id;
        rig.receive(rig.second.request("INVITE", {.body = sdp_of_peer()}));
        return rig.sent() + rig.listener.received();
    };
    EXPECT_EQ(invite("c2"), "503");
    first.send(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
    EXPECT_EQ(rig.sent(), "486");
    first.close();
    EXPECT_EQ(the_kernel().mips, used);
    EXPECT_EQ(invite("c3"), "SIG_SETUP");
    the_kernel().max_mips = limit;
}

TEST(sip_incoming, the_setup_names_both_parties) {
    const char* const from = "<sip:100@a>";
    const char* const hidden = "\"Anonymous\" <sip:anonymous@anonymous.invalid>";
    const char* const asserted = "P-Asserted-Identity: <sip:301@a>, <tel:302>\r\n";
    const struct {
        const char *options, *from, *headers, *calling, *called;
    } cases[] = {
        {"", from, "", "100", "200"},
        {"", "<sip:anna@a>", "", "anna", "200"},
        {"", from, "Privacy: id\r\n", "R100", "200"},
        {"", from, "Remote-Party-ID: <sip:100@a>;privacy=full\r\n", "R100", "200"},
        {"", hidden, "", "R", "200"},
        {"", hidden, asserted, "R301", "200"},
        {"", from, asserted, "100", "200"},
        {"/prefer-pai", from, asserted, "301", "200"},
        {"/prefer-pai", from, "P-Preferred-Identity: <sip:anonymous@a>\r\n", "100", "200"},
        {"/prefer-pai", from, "P-Preferred-Identity: <sip:anonymous@a>\r\nPrivacy: id\r\n", "R100",
         "200"},
        {"/prefer-pai2", from, asserted, "302", "200"},
        {"/get-cdpn-from-request-uri", from, "", "100", "desk"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.options) + c.from + c.headers);
        incoming_rig rig(c.options);
        rig.peer.own = c.from + std::string(";tag=p");
        rig.peer.target = "sip:desk@10.0.0.1";
        const sig_event_setup& setup = rig.offer(c.headers);
        EXPECT_EQ(shown_party(setup.cgpn, setup.source_email), c.calling);
        EXPECT_EQ(shown_party(setup.cdpn, setup.dest_email), c.called);
    }
}

TEST(sip_incoming, the_setup_has_the_other_data_of_the_invite) {
    incoming_rig rig;
    rig.peer.own = "\"Anna\" <sip:100@a>;tag=p";
    const sig_event_setup& setup =
        rig.offer("Max-Forwards: 9\r\nReferred-By: <sip:300@a>\r\nDiversion: <sip:400@a>\r\n"
                  "Answer-Mode: Auto\r\nCall-Info: <sip:a>;answer-after=0;rc=3\r\n"
                  "Alert-Info: <urn:alert:source:external>\r\nUser-to-User: 0441;encoding=hex\r\n");
    EXPECT_EQ(rig.listener.received(), "SIG_SETUP(FTY_CT_SETUP FTY_DIVERTING_LEG2 "
                                       "FTY_NAME_IDENTIFICATION FTY_TARVELONICS_REMOTE_CONTROL)");
    EXPECT_EQ(setup.hops, 8);
    EXPECT_EQ(setup.signal, element<1>{0x41});
    EXPECT_EQ(byte_view(setup.user_user).characters(), "\4A");
    EXPECT_EQ(setup.media.command, proposal);
    EXPECT_EQ(first_port_of(setup.media), 6000);
    EXPECT_EQ(rig.listener.last<fty_event_ct_setup>().transferring.digits(), "300");
    EXPECT_EQ(rig.listener.last<fty_event_name_identification>().name, "Anna");
    EXPECT_EQ(rig.listener.last<fty_event_tarvelonics_remote_control>().control, 3);
}

// The phone accepts calls from any address. If it trusted callers that bypass the server, they
// could listen to the room, take over calls, or guess the password from a signed request.
TEST(sip_incoming, a_caller_that_bypasses_the_server_gets_only_the_call) {
    const auto challenge = [](const char* realm) {
        return lib_string("Proxy-Authenticate: Digest realm=\"%s\", nonce=\"chosen\"\r\n", realm);
    };
    for (const bool past_server : {false, true}) {
        SCOPED_TRACE(past_server);
        sip_rig rig;
        const std::string contact =
            rig.add_registered({.port = 5060,
                                .voip_type = as_endpoint,
                                .gk_id = "pbx.example",
                                .alias = sip_aliases_of_user("anna"),
                                .key = rig.provider().protect_password("secret"),
                                .options = option_bits(sip_option::direct_sig)});
        rig.peer.target = contact.substr(1, contact.find('>') - 1);
        rig.connect_incoming();
        const std::string replaces =
            lib_string("Replaces: c1;to-tag=%s;from-tag=p\r\n", sip_get_tag(rig.peer.other));

        rig.peer.call_id = "c2";
        rig.peer.other = "<sip:anna@10.0.0.1>";
        if (past_server) {
            rig.peer.addr.addr = ip_addr::v4(10, 0, 0, 66);
            rig.peer.own = "<sip:x@10.0.0.66>;tag=p";
            rig.peer.contact = "<sip:x@10.0.0.66>";
            rig.request("INVITE", {replaces, sdp_of_peer()});
            EXPECT_EQ(rig.sent() + rig.listener.received(), "481");
            rig.request("ACK");
            rig.peer.call_id = "c3";
        }
        rig.request("INVITE", {"Answer-Mode: Auto\r\n", sdp_of_peer()});
        EXPECT_EQ(rig.listener.received(),
                  past_server ? "SIG_SETUP" : "SIG_SETUP(FTY_TARVELONICS_REMOTE_CONTROL)");
        app_call& call = rig.accept();
        rig.request("NOTIFY", {"Event: talk\r\n"});
        EXPECT_EQ(rig.sent(), past_server ? "481" : "200");
        call.send(sig_event_conn{.media = app_media(select)});
        rig.request("ACK");
        call.send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
        rig.respond("BYE", 407, {challenge("pbx.example")});
        EXPECT_EQ(rig.last("BYE").header("Proxy-Authorization").empty(), past_server);
    }
}

TEST(sip_incoming, a_gateway_open_to_all_callers_accepts_messages_only_from_its_server) {
    for (const bool past_server : {false, true}) {
        sip_rig rig;
        rig.add_registered({.port = 5060,
                            .voip_type = as_reg_gateway,
                            .options = option_bits(sip_option::direct_sig)});
        if (past_server)
            rig.peer.addr.addr = ip_addr::v4(10, 0, 0, 66);
        rig.request("NOTIFY", typed("application/simple-message-summary",
                                    "Messages-Waiting: yes\r\n", "Event: message-summary\r\n"));
        EXPECT_EQ(rig.listener.received(), past_server ? "" : "SIG_SETUP(FTY_MWI_ACTIVATE)");
    }
}

TEST(sip_incoming, a_phone_open_to_all_callers_accepts_commands_only_from_its_server) {
    for (const bool past_server : {false, true}) {
        sip_rig rig;
        const std::string contact =
            rig.add_registered({.port = 5060,
                                .voip_type = as_endpoint,
                                .alias = sip_aliases_of_user("anna"),
                                .options = option_bits(sip_option::direct_sig)});
        std::ignore = rig.user.received();
        if (past_server)
            rig.peer = {.addr = {ip_addr::v4(10, 0, 0, 66), 5060},
                        .own = "<sip:x@10.0.0.66>;tag=p",
                        .contact = "<sip:x@10.0.0.66>"};
        rig.peer.target = contact.substr(1, contact.find('>') - 1);
        const auto orders = [&] {
            rig.request("OPTIONS", {"Content-Type: tarvelonics/data;cmd=1\r\n", "<phone/>"});
            rig.request("NOTIFY", {"Event: message-summary\r\n"
                                   "Content-Type: application/simple-message-summary\r\n",
                                   "Messages-Waiting: yes\r\n"});
            return rig.user.received() + rig.listener.received();
        };
        EXPECT_EQ(orders(), past_server ? "" : "RAS_TARVELONICS_DATASIG_SETUP(FTY_MWI_ACTIVATE)");
        rig.request("INVITE", {"", sdp_of_peer()});
        rig.accept();
        std::ignore = rig.listener.received();
        EXPECT_EQ(orders().empty(), past_server); // an accepted call gives no further rights
    }
}

TEST(sip_incoming, diversions_become_a_facility) {
    const struct {
        const char *options, *headers, *leg;
    } cases[] = {
        {"", "Diversion: \"Bo\" <sip:31@a>;reason=user-busy\r\n", "1: 31 Bo 2,  0"},
        {"/no-diverting-name", "Diversion: \"Bo\" <sip:31@a>;reason=user-busy\r\n", "1: 31  2,  0"},
        {"",
         "Diversion: <sip:31@a>;reason=no-answer\r\nDiversion: <sip:bo@a>;reason=unconditional\r\n",
         "2: 31  3, bo 1"},
        {"", "Diversion: <sip:31@a>;reason=no-answer, <sip:bo@a>;reason=unconditional\r\n",
         "2: 31  3, bo 1"},
        {"",
         "Diversion: <sip:9@a>\r\nHistory-Info: <sip:31@a?Reason=SIP%3Bcause%3D302>;index=1,"
         "<sip:32@a>;index=1.1,<sip:33@a?Reason=SIP%3Bcause%3D480>;index=1.1.1\r\n",
         "2: 33  3, 31 1"},
        {"", "History-Info: <sip:31@a?Reason=Q.850%3Bcause%3D486>;index=1\r\n", "1: 31  0,  0"},
        {"", "History-Info: <sip:31@a?Reason=SIP%3Bcause%3D302>;index=1,<sip:200@a>;index=1.1\r\n",
         "1: 31  1,  0"},
        {"", "History-Info: <sip:200@b?Reason=SIP%3Bcause%3D486>;index=1\r\n", "1: 200  2,  0"},
    };
    for (const auto& c : cases) {
        incoming_rig rig(c.options);
        rig.offer(c.headers);
        const auto& leg = rig.listener.last<fty_event_diverting_leg2>();
        EXPECT_EQ(lib_string("%u: %s %s %u, %s %u", leg.counter,
                             shown_party(leg.diverting.number, leg.diverting.name),
                             leg.redirecting_info.c_str(), leg.reason,
                             shown_party(leg.original_called.number, leg.original_called.name),
                             leg.original_reason),
                  c.leg);
    }
}

TEST(sip_incoming, an_intermediate_target_has_not_forwarded_the_call) {
    for (const char* const before :
         {"", "<sip:200@10.0.0.2?Reason=SIP%3Bcause%3D503>;index=1.1,"}) {
        incoming_rig rig;
        rig.offer(lib_string("History-Info: <sip:200@a>;index=1,%s<sip:200@10.0.0.1>;index=1.2\r\n",
                             before));
        EXPECT_EQ(rig.listener.received(), "SIG_SETUP");
    }
}

TEST(sip_incoming, a_lost_refusal_is_retransmitted_until_its_ack) {
    incoming_rig rig;
    const std::string invite = rig.peer.request("INVITE", {.body = sdp_of_peer()});
    rig.receive(invite);
    rig.accept().send(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
    std::ignore = rig.listener.received();
    rig.receive(invite);
    EXPECT_EQ(rig.sent(), "486 486");
    EXPECT_EQ(rig.listener.received(), "");
    rig.request("ACK");
    rig.receive(invite);
    EXPECT_EQ(rig.listener.received(), "SIG_SETUP");
}

TEST(sip_incoming, a_late_copy_of_the_invite_after_its_ack_is_no_reinvite) {
    incoming_rig rig;
    const std::string invite = rig.peer.request("INVITE", {.body = sdp_of_peer()});
    rig.receive(invite);
    rig.accept().send(sig_event_conn{.media = app_media(select)});
    rig.peer.join(rig.last("200"));
    rig.request("ACK");
    std::ignore = rig.sent();
    rig.receive(invite);
    rig.pass(ticks_per_second);
    EXPECT_EQ(rig.sent(), "");

    rig.request("BYE");
    std::ignore = rig.listener.received();
    rig.receive(invite);
    EXPECT_EQ(rig.listener.received(), "SIG_SETUP");
}

TEST(sip_incoming, the_same_call_can_be_played_again) {
    incoming_rig rig;
    for (int call = 0; call < 4; ++call) {
        if (call > 1) // the transactions of the previous calls have been freed
            sip_message_memory::reduce_to(0);
        rig.peer.cseq = 0;
        rig.request("INVITE", {.body = sdp_of_peer()});
        app_call& app = rig.accept();
        app.send(sig_event_conn{.media = app_media(select)});
        rig.request("ACK");
        const std::string bye = rig.peer.request("BYE");
        rig.receive(bye);
        EXPECT_TRUE(app.received_until_release().ends_with("SIG_REL")) << call;
        rig.receive(bye); // retransmitted, because the answer was lost
        EXPECT_EQ(rig.sent(), "200 200 200");
    }
}

TEST(sip_incoming, the_session_timer_is_negotiated_within_limits) {
    const struct {
        const char *options, *headers, *agreed;
    } cases[] = {
        {"", "", ""},
        {"/session-expires 600", "", "600;refresher=uas"},
        {"/session-expires 600", "Min-SE: 1800\r\n", "1800;refresher=uas"},
        {"", "Min-SE: 1800\r\n", ""},
        {"", "Supported: timer\r\nSession-Expires: 1\r\n", "30;refresher=uac"},
        {"", "Session-Expires: 4000000000\r\n", "604800;refresher=uas"},
        {"", "Supported: timer\r\nSession-Expires: 90;refresher=uas\r\n", "90;refresher=uas"},
    };
    for (const auto& c : cases) {
        incoming_rig rig(c.options);
        rig.connect_incoming(c.headers);
        EXPECT_EQ(rig.last("200").header("Session-Expires"), c.agreed) << c.headers;
    }
}

TEST(sip_incoming, overlap_dialling_adds_digits_until_the_call_proceeds) {
    incoming_rig rig;
    EXPECT_FALSE(rig.offer("P-Sig-Options: Overlap-Dialing\r\n").sending_complete);
    app_call& app = rig.accept();
    std::ignore = app.received();

    rig.peer.other = "<sip:20012@10.0.0.1>";
    rig.request("INVITE", {.body = sdp_of_peer()});
    EXPECT_EQ(app.received(), "SIG_INFO");
    EXPECT_EQ(app.last<sig_event_info>().cdpn.digits(), "12");
    app.send(sig_event_call_proc{});
    rig.request("INVITE", {.body = sdp_of_peer()});
    EXPECT_EQ(rig.sent(), "484 183 491");
    EXPECT_EQ(rig.last("484").header("CSeq"), "1 INVITE");
    EXPECT_EQ(rig.last("183").header("CSeq"), "2 INVITE");
    EXPECT_EQ(rig.last("183").header("P-Preferred-Identity"), "<sip:20012@10.0.0.1;user=phone>");
}

TEST(sip_incoming, a_prack_answers_the_offer_of_a_reliable_response) {
    incoming_rig rig;
    rig.request("INVITE", {"Supported: 100rel\r\n"});
    EXPECT_EQ(rig.listener.last<sig_event_setup>().media.command, request);
    app_call& app = rig.accept();
    app.send(sig_event_progress{.media = app_media(proposal), .in_band_info = true});
    EXPECT_EQ(rig.last("183").header("RSeq"), "7788");
    std::ignore = app.received();

    rig.request("PRACK", {"RAck: 7788 9 INVITE\r\n", sdp_of_peer()});
    rig.request("PRACK", {"RAck: 7788 1 INVITE\r\n", sdp_of_peer()});
    EXPECT_EQ(rig.sent(), "183 481 200");
    EXPECT_EQ(app.received(), "SIG_CHANNELS");
    EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6000);
}

TEST(sip_incoming, the_call_layer_reports_progress_with_or_without_early_media) {
    const call_media media = app_media(select);
    const auto with = [](event facility) {
        return packet_list{{event_to_packet(std::move(facility))}};
    };
    const struct {
        const char* headers;
        event first, second;
        const char* sent; // '*': with SDP, '!': reliable, '?': with call waiting
    } cases[] = {
        {"", sig_event_call_proc{}, sig_event_alert{.media = media}, "183 180 "},
        {"Require: 100rel\r\n", sig_event_progress{}, sig_event_alert{}, "183! 180! "},
        {"Require: 100rel\r\n", sig_event_alert{.media = media, .in_band_info = true},
         sig_event_progress{.in_band_info = true}, "183*! 180*! "},
        {"", sig_event_progress{.media = media, .in_band_info = true}, sig_event_call_proc{},
         "183* "},
        {"", sig_event_call_proc{.in_band_info = true}, sig_event_channels{.media = media},
         "100 183* "},
        {"", sig_event_channels{.media = media}, sig_event_disc{.in_band_info = true}, "100 183* "},
        {"", sig_event_alert{.facilities = with(fty_event_call_waiting{})},
         sig_event_facility{.facilities = with(fty_event_diverting_leg1{
                                .nominated = {party_number::from_text("7")}})},
         "180? 181 "},
        {"", sig_event_alert{},
         sig_event_rel{.facilities = with(fty_event_diversion_callreroute{
                           .called = {party_number::from_text("7")}})},
         "180 302 "},
    };
    for (const auto& c : cases) {
        incoming_rig rig;
        rig.offer(c.headers);
        app_call& app = rig.accept();
        app.send(c.first.clone());
        rig.pass(3 * ticks_per_second); // early media may come late
        app.send(c.second.clone());
        std::ignore = rig.sent();
        std::string sent;
        for (const sip_sent& each : rig.messages)
            sent += each.kind() + (each.body().empty() ? "" : "*") +
                    (each.header("RSeq").empty() ? "" : "!") +
                    (each.header("Alert-Info").empty() ? " " : "? ");
        EXPECT_EQ(sent, c.sent) << &c - cases;
    }
}

TEST(sip_incoming, a_withheld_forwarding_target_is_not_shown_to_the_caller) {
    incoming_rig rig;
    rig.offer();
    rig.accept().send_facility(
        fty_event_diverting_leg1{.nominated = {party_number::from_text("R7")}});
    EXPECT_HAS(rig.last("181").header("P-Preferred-Identity"), "sip:anonymous@");
}

TEST(sip_incoming, new_media_before_the_answer_are_offered_by_update) {
    incoming_rig rig;
    rig.request("INVITE");
    app_call& app = rig.accept();
    app.send_media(app_media(proposal));
    ASSERT_EQ(rig.sent(), "UPDATE");
    rig.respond("UPDATE", 200, {.body = sdp_of_peer()});
    EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6000);
}

TEST(sip_incoming, the_ack_has_the_answer_if_the_peer_supports_no_update) {
    incoming_rig rig;
    rig.request("INVITE");
    app_call& app = rig.accept();
    app.send_media(app_media(proposal));
    rig.respond("UPDATE", 403);
    app.send(sig_event_conn{.media = app_media(proposal)});
    rig.peer.join(rig.last("200"));
    app.forget();
    rig.request("ACK", {.body = sdp_of_peer()});
    EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6000);
}

// A hold waits until the open offer/answer exchange has ended. The hold's INVITE shows that it has.
TEST(sip_incoming, an_exchange_ends_if_its_answer_can_no_longer_come) {
    void (*const cases[])(incoming_rig&) = {
        [](incoming_rig& rig) { rig.request("ACK"); },              // an ACK without the answer
        [](incoming_rig& rig) { rig.pass(32 * ticks_per_second); }, // no ACK at all
    };
    for (const auto happens : cases) {
        incoming_rig rig;
        app_call& app = rig.connect_incoming();
        rig.request("INVITE");
        app.send_media(app_media(proposal));
        app.send_facility(fty_event_remote_hold{});
        happens(rig);
        EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6000);
        EXPECT_TRUE(rig.sent().ends_with("INVITE"));
    }
}

TEST(sip_incoming, audio_answers_a_switch_to_fax_only_if_the_peer_offered_it) {
    for (const auto& [audio, code] : {std::pair{"", "488"}, {";m=audio 6000 RTP/AVP 8", "200"}}) {
        incoming_rig rig;
        app_call& app = rig.connect_incoming();
        rig.request("INVITE",
                    {.body = sdp_at("10.0.0.9", "m=image 6200 udptl t38" + std::string(audio), 2)});
        EXPECT_EQ(coders_of(channels::decode(app.last<sig_event_channels>().media.channels)),
                  "T38UDP G711A");
        app.send_media(app_media(select));
        EXPECT_EQ(rig.sent(), code);
    }
}

// Many gateways keep the line of their audio, closed, beside the line for T.38.
TEST(sip_incoming, a_call_outlives_a_refused_switch_to_fax) {
    const std::string audio = "m=audio 0 RTP/AVP 8", fax = "m=image 6200 udptl t38";
    for (const std::string& offer : {audio + ";" + fax, fax + ";" + audio}) {
        incoming_rig rig;
        app_call& app = rig.connect_incoming();
        rig.request("INVITE", {.body = sdp_at("10.0.0.9", offer, 2)});
        std::ignore = app.received();
        app.send_media(app_media(select));
        EXPECT_EQ(rig.sent() + app.received_until_release(), "488") << offer;
        rig.request("ACK");
        app.send_facility(fty_event_remote_hold{});
        EXPECT_HAS(rig.last("INVITE").body(), "m=audio 4000");
    }
}

// If the other party is a SIP phone, too, its own SDP answers.
TEST(sip_incoming, a_fax_that_our_sdp_cannot_name_is_refused) {
    for (const auto& [other, result] :
         {std::pair{app_media(select), "488"},
          {sdp_media("m=audio 4000 RTP/AVP 8", select), "SIG_CHANNELS"}}) {
        incoming_rig rig("/t38-cap 2");
        app_call& app = rig.connect_incoming({.body = sdp_of_peer()}, other);
        rig.request("INVITE", {.body = sdp_at("10.0.0.9", "m=image 6200 udptl t38", 2)});
        EXPECT_EQ(rig.sent() + app.received(), result);
    }
}

TEST(sip_incoming, a_hold_waits_for_the_answer_to_an_update) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    rig.request("UPDATE", rig.peer.changed_media("", 6002));
    app.send_facility(fty_event_remote_hold{});
    app.send_media(app_media(select));
    EXPECT_EQ(rig.sent(), "200 INVITE");
}

TEST(sip_incoming, a_change_of_the_call_type_is_reported) {
    sip_gateway_rig rig("", sip_option::secure_call_type, sip_protocol::tls);
    app_call& app = rig.connect_incoming("X-Siemens-Call-Type: ST-insecure\r\n");
    for (const char* events : {"SIG_SECURITY_INFO", ""}) {
        rig.request("UPDATE", {"X-Siemens-Call-Type: ST-secure\r\n"});
        EXPECT_EQ(app.received(), events);
    }
}

TEST(sip_incoming, a_hold_waits_for_the_answer_in_the_ack_of_an_offerless_reinvite) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    rig.request("INVITE");
    EXPECT_EQ(app.last<sig_event_channels>().media.command, request);
    app.send_media(app_media(proposal));
    app.send_facility(fty_event_remote_hold{});
    EXPECT_EQ(rig.sent(), "200");
    rig.request("ACK", rig.peer.changed_media("", 6002));
    EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6002);
    EXPECT_EQ(rig.sent(), "INVITE");
}

TEST(sip_incoming, an_ack_without_the_required_answer_ends_the_exchange) {
    sip_gateway_rig rig("/session-expires 90");
    rig.request("INVITE");
    app_call& app = rig.accept();
    app.send(sig_event_conn{.media = app_media(proposal)});
    rig.peer.join(rig.last("200"));
    rig.request("ACK");
    std::ignore = rig.sent();
    rig.pass(45 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE"); // a refresh detects a peer that has failed
}

TEST(sip_incoming, an_update_changes_media_or_identity) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    const std::string identity = "P-Asserted-Identity: \"Bo\" <sip:300@a>\r\nPrivacy: id\r\n";
    rig.request("UPDATE", {identity});
    rig.request("UPDATE", {identity, sdp_of_peer()});
    EXPECT_EQ(rig.sent(), "200 200");
    EXPECT_EQ(app.received(), "SIG_FACILITY(FTY_CT_COMPLETE FTY_NAME_IDENTIFICATION)");
    EXPECT_EQ(shown_party(app.last<fty_event_ct_complete>().redirection.number, {}), "R300");
    rig.request("UPDATE", {"P-Asserted-Identity: <sip:bo@a>\r\nPrivacy: id\r\n"});
    EXPECT_EQ(app.last<fty_event_ct_complete>().redirection, fty_party()); // the name is withheld
    EXPECT_EQ(rig.sent(), "200");

    rig.request("UPDATE", {.body = "no description"});
    rig.request("UPDATE", rig.peer.changed_media("", 6002));
    rig.request("UPDATE", rig.peer.changed_media("", 6004));
    rig.peer_offers("", 6004);
    EXPECT_EQ(rig.sent(), "488 403 491");
    EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6002);
    app.send_media(app_media(select, 4002));
    EXPECT_EQ(rig.last("200").header("CSeq"), "6 UPDATE");
    EXPECT_HAS(rig.last("200").body(), "m=audio 4002 ");
}

// The refusal is still being passed on to the other leg when the UPDATE arrives.
TEST(sip_incoming, an_update_is_answered_if_it_directly_follows_a_refusal) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 488);
    rig.request("UPDATE", rig.peer.changed_media("", 6002));
    call_media passed_on = app_media(select);
    passed_on.refusal = media_refusal::passed_on;
    app.send_media(passed_on);
    app.send_media(app_media(select));
    EXPECT_EQ(rig.last("200").header("CSeq"), "2 UPDATE");
}

TEST(sip_incoming, an_update_before_the_call_is_answered_gets_its_own_response) {
    incoming_rig rig;
    app_call& app = rig.ring_with_early_media();
    rig.request("UPDATE", rig.peer.changed_media("", 6002));
    app.send_media(app_media(select, 4002));
    EXPECT_EQ(rig.sent(), "200");
    rig.request("UPDATE", rig.peer.changed_media("", 6004));
    rig.pass(3 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "504");
    app.send(sig_event_conn{});
    EXPECT_EQ(rig.sent(), "200");
}

TEST(sip_incoming, a_call_that_is_answered_during_an_update_has_both_responses) {
    const call_media answer = app_media(select, 4002);
    call_media refusal = app_media(select);
    refusal.refusal = media_refusal::refused;
    const struct {
        call_media in_conn, later;
        const char *responses, *port;
    } cases[] = {{answer, {}, "200 200", "4002"},
                 {{}, answer, "200 200", "4002"},
                 {{}, refusal, "488 200", "4000"},
                 {{}, {}, "504 200", "4000"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        incoming_rig rig;
        app_call& app = rig.ring_with_early_media();
        rig.request("UPDATE", rig.peer.changed_media("", 6002));
        app.send(sig_event_conn{.media = each.in_conn});
        if (each.later.channels)
            app.send_media(each.later);
        else
            rig.pass(2 * ticks_per_second);
        EXPECT_TRUE(rig.sent().starts_with(each.responses));
        EXPECT_EQ(rig.last("200").header("CSeq"), "1 INVITE");
        EXPECT_HAS(rig.last("200").body(), lib_string("m=audio %s ", each.port));
    }
}

TEST(sip_incoming, a_peer_that_changes_its_address_is_followed) {
    const struct {
        const char *headers, *contact, *target, *first_hop;
    } cases[] = {
        {"", "<sip:100@10.0.0.10>", "sip:100@10.0.0.10", "10.0.0.10:5060"},
        {"", "<sip:100@10.0.0.9:5062>", "sip:100@10.0.0.9:5062", "10.0.0.9:5062"},
        {"Record-Route: <sip:10.0.0.8;lr>\r\n", "<sip:100@10.0.0.10>", "sip:100@10.0.0.10",
         "10.0.0.8:5060"},
        {"Record-Route: <sip:10.0.0.8>\r\n", "<sip:100@10.0.0.10>", "sip:10.0.0.8",
         "10.0.0.8:5060"},
    };
    for (const auto& c : cases) {
        incoming_rig rig;
        app_call& app = rig.connect_incoming(c.headers);
        rig.peer.contact = c.contact;
        rig.request("INVITE", {.body = sdp_of_peer()});
        rig.request("ACK");
        app.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
        const sip_sent bye = rig.last("BYE");
        EXPECT_EQ(bye.line(), lib_string("BYE %s SIP/2.0", c.target));
        EXPECT_EQ(lib_string("%#a:%u", bye.to.addr, bye.to.port), c.first_hop);
    }
}

TEST(sip_incoming, after_glare_the_first_to_retry_wins) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media(app_media(proposal, 4002));
    rig.peer_offers("", 6002);
    rig.request("ACK");
    rig.respond("INVITE", 491);
    EXPECT_EQ(rig.sent(), "INVITE 491 ACK");

    rig.peer_offers("", 6002);
    EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6002);
    app.send_media(app_media(select, 4002));
    rig.request("ACK");
    rig.pass(5 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "200");
}

TEST(sip_incoming, an_update_replaces_a_reinvite_that_waits_for_its_retry) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_hold_notify{});
    rig.respond("INVITE", 491);
    app.send_media({.command = request});
    rig.request("UPDATE", rig.peer.changed_media("", 6002));
    app.send_media(app_media(select, 4002));
    EXPECT_EQ(rig.sent(), "INVITE ACK 200 INVITE");
    EXPECT_EQ(rig.last("INVITE").body(), "");
    rig.peer_answers("", 6002);
    app.send_media(app_media(select, 4002));
    rig.pass(ticks_per_second);
    EXPECT_EQ(rig.sent(), "ACK");
}

TEST(sip_incoming, a_refused_update_leaves_our_reinvite_waiting_for_its_retry) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_hold_notify{});
    rig.respond("INVITE", 491);
    rig.request("UPDATE", {.body = "no description"});
    rig.pass(ticks_per_second / 2);
    EXPECT_EQ(rig.sent(), "INVITE ACK 488 INVITE");
}

TEST(sip_incoming, after_glare_of_offerless_invites_the_first_to_retry_gets_an_offer) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media(media_of("", request));
    rig.respond("INVITE", 491);
    rig.request("INVITE");
    EXPECT_EQ(app.last<sig_event_channels>().media.command, request);
    app.send_media(app_media(proposal));
    EXPECT_EQ(rig.sent(), "INVITE ACK 200");
}

// Messages of other calls take half of the available memory.
TEST(sip_incoming, under_load_a_call_still_retries_after_glare) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    const std::list<SIPMessage> of_others(1100);
    app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 491);
    rig.request("OPTIONS");
    rig.pass(ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE ACK 200 INVITE");
}

TEST(sip_incoming, under_load_an_answer_is_still_retransmitted) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    const std::list<SIPMessage> of_others(1100);
    app.send_media(media_of("", request));
    const sip_extra offer = rig.peer.changed_media();
    rig.respond("INVITE", 200, offer);
    app.send_media(app_media(select, 4002));
    const std::string answer = rig.last("ACK").body();
    EXPECT_NE(answer, "");
    rig.request("OPTIONS");
    rig.respond("INVITE", 200, offer); // retransmitted, because the ACK was lost
    EXPECT_EQ(rig.last("ACK").body(), answer);
}

// If two connected PBXs join calls at the same time, each sends the other an offerless re-INVITE.
// Without a retry, the parties would hear nothing.
TEST(sip_incoming, over_tcp_only_an_offerless_reinvite_that_crossed_another_is_retried) {
    const auto asks = media_of("", request);
    const struct {
        bool outgoing, crosses;
        unsigned ticks; // ticks until the retry; 0: no retry
        call_media media;
    } cases[] = {{false, true, 25, asks},
                 {true, true, 105, asks},
                 {false, false, 0, asks},
                 {false, false, 0, sdp_media("m=audio 4002 RTP/AVP 8", proposal)}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        incoming_rig rig("", {}, sip_protocol::tcp);
        app_call& app = each.outgoing ? rig.connect_outgoing() : rig.connect_incoming();
        app.send_media(each.media);
        if (each.crosses) {
            rig.request("INVITE");
            rig.request("ACK");
        }
        rig.respond("INVITE", 491);
        EXPECT_EQ(rig.sent(), each.crosses ? "INVITE 491 ACK" : "INVITE ACK");
        EXPECT_EQ(app.received(), each.ticks ? "" : "SIG_CHANNELS");
        rig.pass(each.ticks ? each.ticks - 1 : 5 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "");
        rig.pass(1);
        EXPECT_EQ(rig.sent(), each.ticks ? "INVITE" : "");
    }
}

// The call layer wants an offer while the peer waits for one.
TEST(sip_incoming, over_tcp_a_reinvite_crosses_the_one_that_it_replaces) {
    incoming_rig rig("", {}, sip_protocol::tcp);
    app_call& app = rig.connect_outgoing();
    rig.request("INVITE");
    app.send_media(media_of("", request));
    EXPECT_EQ(rig.sent(), "INVITE 491");
    rig.request("ACK");
    rig.respond("INVITE", 491);
    rig.pass(3 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "ACK INVITE");
}

// A phone whose credentials have expired gets a 407 in place of the 491. Without a retry of our
// INVITE, its earlier media would count as its offer.
TEST(sip_incoming, over_tcp_a_reinvite_that_needs_credentials_also_crosses_ours) {
    sip_registrar_rig rig("", sip_protocol::tcp);
    rig.peer.contact = "<sip:100@10.0.0.9;transport=tcp>";
    rig.admit_with_password(7);
    app_call& app =
        rig.connect_incoming(rig.signature({.method = "INVITE", .header = "Proxy-Authorization"}));
    app.send_media(media_of("", request));
    rig.peer_offers();
    rig.request("ACK");
    rig.respond("INVITE", 491);
    EXPECT_EQ(rig.sent() + app.received(), "INVITE 407 ACK");
    rig.pass(ticks_per_second / 2);
    EXPECT_EQ(rig.sent(), "INVITE");
}

TEST(sip_incoming, media_sent_in_an_answer_are_not_offered_again) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media(media_of("", request));
    const auto media = [](channels_command command, const char* ice_user, srtp_key key) {
        call_media given = app_media(command, 4002);
        channels streams = channels::decode(given.channels);
        streams.audio.usr = ice_user;
        streams.key = key;
        given.channels = streams.encode();
        return given;
    };
    const srtp_key key{.tag = 1, .suite = srtp_suite::aes128_80}; // the peer has no key
    app.send_media(media(proposal, "first", key));
    rig.respond("INVITE", 200, {.body = sdp_of_peer(2, "a=ice-ufrag:peer\r\n", 6002)});
    app.send_media(media(select, "second", {}));
    EXPECT_HAS(rig.last("ACK").body(), "a=ice-ufrag:second");
    rig.pass(ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE ACK");
}

TEST(sip_incoming, if_both_sides_request_an_offer_ours_is_repeated) {
    incoming_rig rig;
    rig.request("INVITE");
    rig.accept().send(sig_event_conn{.media = media_of("", request)});
    rig.peer.join(rig.last("200"));
    rig.request("ACK");
    EXPECT_TRUE(rig.sent().ends_with("200 INVITE"));
}

TEST(sip_incoming, a_lost_ack_blocks_only_the_first_try_of_the_next_reinvite) {
    for (const bool ack_brings_answer : {false, true}) {
        incoming_rig rig;
        app_call& app = rig.connect_incoming();
        rig.request("INVITE", ack_brings_answer ? sip_extra() : rig.peer.changed_media("", 6002));
        app.send_media(app_media(ack_brings_answer ? proposal : select));
        rig.peer_offers("", 6004);
        rig.request("ACK");
        EXPECT_EQ(rig.sent(), "200 491");
        rig.peer_offers("", 6004);
        app.send_media(app_media(select));
        EXPECT_EQ(rig.sent(), ack_brings_answer ? "491" : "200");
    }
}

TEST(sip_incoming, a_reinvite_replaces_the_lost_ack_of_the_first_invite) {
    incoming_rig rig;
    rig.request("INVITE", {.body = sdp_of_peer()});
    app_call& app = rig.accept();
    app.send(sig_event_conn{.media = app_media(select)});
    rig.peer.join(rig.last("200"));
    std::ignore = app.received();
    rig.peer_offers("", 6002);
    EXPECT_EQ(app.received(), "SIG_CONN_ACK");
    rig.request("ACK");
    std::ignore = rig.sent();
    rig.peer_offers("", 6002);
    app.send_media(app_media(select));
    rig.request("ACK");
    rig.pass(5 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "200");
}

TEST(sip_incoming, only_a_cancel_of_the_first_invite_ends_a_call) {
    incoming_rig rig;
    app_call& app = rig.connect_incoming();
    rig.request("CANCEL");
    EXPECT_EQ(rig.sent(), "200");

    rig.peer_offers("", 6002);
    rig.request("CANCEL");
    rig.request("ACK");
    rig.pass(5 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "487 200");
    EXPECT_EQ(app.received(), "SIG_CHANNELS");

    // The call layer has answered an outdated offer, so a new one is requested.
    app.send_media(app_media(select));
    EXPECT_EQ(rig.sent(), "INVITE");
}

TEST(sip_incoming, bye_and_cancel_state_their_reasons) {
    const struct {
        const char *method, *reason;
        uint8_t cause;
    } cases[] = {
        {"BYE", "", 0},
        {"BYE", "Reason: Q.850;cause=17\r\n", 17},
        {"BYE", "Reason: SIP;cause=415\r\n", 88},
        {"BYE", "Reason: SIP;cause=486\r\n", 0},
        {"CANCEL", "Reason: Q.850;cause=17\r\n", 16},
        {"CANCEL", "Reason: Q.850;cause=26\r\n", 26},
        {"CANCEL", "Reason: SIP;cause=200\r\n", 26},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.method) + c.reason);
        incoming_rig rig;
        rig.offer();
        app_call& app = rig.accept();
        rig.request(c.method, {c.reason});
        app.close_channel();
        EXPECT_EQ(app.received(), "SIG_ACCEPT_COMPLETE SIG_REL");
        EXPECT_EQ(app.last<sig_event_rel>().cause.value(), c.cause);
        EXPECT_EQ(rig.sent(), "487 200");
    }
}

// ---- Replaces

TEST(sip_replaces, the_invite_answers_a_ringing_call) {
    incoming_rig rig;
    app_call& app = rig.dial();
    rig.respond("INVITE", 180);
    const sip_sent own = rig.last("INVITE");
    std::ignore = rig.sent();
    std::ignore = app.received();

    rig.second.own = "\"Bo\" <sip:300@10.0.0.9>;tag=q";
    const std::string replaces =
        own.header("Call-ID") + ";to-tag=" + own.tag("From") + ";from-tag=p;early-only";
    rig.invite_replacing(replaces);
    EXPECT_EQ(rig.sent(), "CANCEL 200");
    EXPECT_HAS(rig.last("200").body(), "m=audio 4000 ");
    EXPECT_EQ(app.received(), "SIG_CONN(FTY_NAME_IDENTIFICATION)");
    EXPECT_EQ(app.last<sig_event_conn>().cn.digits(), "300");
    EXPECT_EQ(first_port_of(app.last<sig_event_conn>().media), 6000);

    rig.receive(rig.second.request("ACK"));
    rig.second.cseq = 0;
    rig.invite_replacing(replaces); // a late retransmission
    EXPECT_EQ(rig.sent(), "");

    app.send(sig_event_rel{});
    EXPECT_EQ(rig.last("BYE").header("Call-ID"), "c2");
    EXPECT_EQ(rig.last("BYE").header("To"), rig.second.own);
}

TEST(sip_replaces, the_invite_waits_for_the_identity_of_a_connected_call) {
    const struct {
        const char* more;
        void (*then)(incoming_rig&, app_call&);
        const char *sent, *offered;
    } cases[] = {
        {"", [](incoming_rig&, app_call&) {}, "", "SIG_SETUP(FTY_CT_SETUP)"},
        {"", [](incoming_rig& rig, app_call&) { rig.receive(rig.second.request("CANCEL")); },
         "487 200", ""},
        {"", [](incoming_rig& rig, app_call&) { rig.request("BYE"); }, "200 481", ""},
        {";early-only", [](incoming_rig&, app_call&) {}, "486", ""},
        {"x", [](incoming_rig&, app_call&) {}, "481", ""},
    };
    for (const auto& c : cases) {
        incoming_rig rig;
        app_call& app = rig.connect_incoming();
        rig.peer_offers("inactive");
        rig.request("ACK");
        EXPECT_EQ(rig.sent(), "200");
        EXPECT_EQ(app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD)");
        rig.invite_replacing("c1;to-tag=p;from-tag=" + rig.last("200").tag("To") + c.more);
        EXPECT_EQ(app.received(), *c.more ? ""
                                          : "SIG_FACILITY(FTY_REMOTE_RETRIEVE) "
                                            "SIG_FACILITY(FTY_CT_IDENTIFY)");
        c.then(rig, app);
        app.send_facility(fty_event_ct_identify_result{.id = 7});
        EXPECT_EQ(rig.sent(), c.sent);
        EXPECT_EQ(rig.listener.received(), c.offered);
    }
}

TEST(sip_replaces, from_a_registered_phone_for_an_unknown_dialog_is_a_pickup) {
    sip_registrar_rig rig;
    rig.admit(7);
    rig.request("INVITE",
                {"Replaces: 000102030405060708090a0b0c0d0e0f;early-only\r\n", sdp_of_peer()});
    EXPECT_EQ(rig.listener.received(), "SIG_SETUP(FTY_CP_PICK_DIRECT)");
    EXPECT_EQ(rig.listener.last<sig_event_setup>().reference, 7u);
    EXPECT_EQ(rig.listener.last<fty_event_cp_pick_direct>().call_id.back(), 0x0f);
}

} // namespace

TEST(sip_incoming, a_call_without_an_ack_for_its_answer_ends) {
    sip_gateway_rig rig;
    rig.request("INVITE", {.body = sdp_of_peer()});
    app_call& app = rig.accept();
    app.send(sig_event_conn{.media = app_media(select)});
    rig.pass(33 * ticks_per_second);
    EXPECT_TRUE(rig.last("BYE").header("Reason").starts_with("Q.850;cause=102"));
    EXPECT_TRUE(app.received_until_release().ends_with("SIG_REL"));
    EXPECT_EQ(app.last<sig_event_rel>().cause.value(), cause_timer_expiry);
}

TEST(sip_incoming, the_answer_has_an_origin_while_the_contact_is_only_a_name) {
    sip_gateway_rig rig;
    rig.net.routes_unspecified = false;
    std::string invite = rig.peer.request("INVITE", {.body = sdp_of_peer()});
    const size_t contact = invite.find("Contact: ");
    invite.replace(contact, invite.find('\r', contact) - contact, "Contact: <sip:a@far.example>");
    rig.receive(invite);
    rig.accept().send(sig_event_conn{.media = app_media(select)});
    EXPECT_HAS(rig.last("200").body(), " IN IP4 10.0.0.1\r\ns=") << rig.last("200").data;
}

} // namespace tarv_os
