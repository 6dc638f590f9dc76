// Supplementary services within a call: the peer's INFO and REFER, and facilities from the call
// layer.
#include "common/voip/ph_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/call/talking_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

using enum channels_command;
using namespace std::string_literals;

// ---- INFO

TEST(sip_info, each_body_has_its_response_and_its_events) {
    const char* const qsig = "application/qsig";
    const struct {
        const char* type;
        std::string body;
        const char *code, *events;
    } cases[] = {
        {"text/plain", "", "200", ""},
        {"text/plain", "hello", "488", ""},
        {"application/media_control+xml", "<a/>", "488", ""},
        {"application/xml", "<KeyboardActivity><status status='type'/></KeyboardActivity>", "200",
         "SIG_FACILITY(FTY_IM_MESSAGE)"},
        {"application/xml", "<KeyboardActivity><status/></KeyboardActivity>", "200", ""},
        {"application/xml", "<KeyboardActivity><status status='ty", "200", ""},
        {"application/xml", std::string(2000, '<'), "200", ""},
        {"tarvelonics/ct-complete", "Name=%\r\nNumber=" + std::string(900, '1'), "200",
         "SIG_FACILITY(FTY_CT_COMPLETE)"},
        {"tarvelonics/mcid", "operation=REQUEST\r\n", "200", "SIG_FACILITY(FTY_MCID_REQUEST)"},
        {"tarvelonics/mcid", "Operation=Result", "200", "SIG_FACILITY(FTY_MCID_RESULT)"},
        {"tarvelonics/mcid", "Operation=Requests\r\n", "200", "SIG_FACILITY"},
        {qsig, "\x08\x02\x00\x01\x45"s, "200", "SIG_DISC"},
        {qsig, "\x08\x01\x81\x45\x08\xff\x80", "200", "SIG_DISC"},
        {qsig, "\x08\x01\x81\x45", "200", ""},
        {qsig, "\x08\x01\x81\x5a\x08\x02\x80\x90", "200", ""},
        {"application/vnd.cirpack.isdn-ext", std::string(3001, 'a'), "200", "SIG_FACILITY"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type + (" " + c.body.substr(0, 60)));
        talking_rig rig;
        rig.info(c.type, c.body);
        EXPECT_EQ(rig.sent(), c.code);
        EXPECT_EQ(rig.app.received(), c.events);
    }
}

TEST(sip_info, the_events_contain_the_values_of_the_body) {
    talking_rig rig;
    const app_call& app = rig.app;
    rig.info("application/dtmf-relay", "Duration=160\r\nsignal= a\r\n");
    EXPECT_EQ(rig.app.channel.received(), "PH-DTMF-START PH-DTMF");
    EXPECT_EQ(app.channel.last<ph_event_dtmf_start>().digit, 'a');
    EXPECT_EQ(app.channel.last<ph_event_dtmf>().digit, 'A');
    rig.info("application/dtmf", "#1");
    EXPECT_EQ(app.channel.last<ph_event_dtmf>().digit, '#');
    for (const auto& [signal, key] : {std::pair("1", '1'), {"10", '*'}, {"11", '#'}}) {
        rig.info("application/dtmf-relay", lib_string("Signal=%s\r\nDuration=160\r\n", signal));
        EXPECT_EQ(app.channel.last<ph_event_dtmf>().digit, key);
    }

    rig.info("tarvelonics/ct-complete", "Name=J%C3%B6rg+B\r\nNumber=R12\r\nEnd=1\r\nStatus=1f\r\n");
    const auto& complete = app.last<fty_event_ct_complete>();
    EXPECT_EQ(complete.redirection.name.utf8(), "Jörg B");
    EXPECT_EQ(complete.redirection.number, party_number::from_text("R12"));
    EXPECT_EQ(complete.end_designation, 1u);
    EXPECT_EQ(complete.call_status, 0x1fu);

    rig.info("tarvelonics/mcid", "Operation=Result\r\nError=10\r\n");
    EXPECT_EQ(app.last<fty_event_mcid_result>().error, 10);
    rig.info("application/vnd.cirpack.isdn-ext", "1c0291a1");
    EXPECT_EQ(app.last<sig_event_facility>().facilities[0].str(), "\x1c\x02\x91\xa1");

    rig.info("application/qsig", "\x08\x01\x81\x45\x08\x02\x80\x91\x1e\x02\x82\x88");
    const auto& disc = app.last<sig_event_disc>();
    EXPECT_EQ(disc.cause.value(), cause_user_busy);
    EXPECT_TRUE(disc.in_band_info);
    EXPECT_EQ(disc.progress.str(), "\x82\x88");
}

// ---- Transfer

TEST(sip_transfer, the_new_call_gets_the_headers_of_the_refer_except_routing_ones) {
    talking_rig rig;
    rig.refer("<sip:300@a?Subject=hi%0D%0AVia:%20x&Route=%3Csip:evil%3E&X-Key=a%3Db>");
    rig.dial_transferred();
    const sip_sent invite = rig.last("INVITE");
    EXPECT_EQ(invite.header("Referred-By"), "<sip:100@10.0.0.9>");
    EXPECT_HAS(invite.data, "\r\nSubject:hi  Via: x\r\nX-Key:a=b\r\n\r\n");
    EXPECT_LACKS(invite.data, "evil");
}

TEST(sip_transfer, the_new_call_does_not_name_a_transferring_party_that_withholds_its_number) {
    talking_rig rig("", "Privacy: id\r\n");
    rig.refer("<sip:300@a>\r\nReferred-By: <sip:100@a>");
    rig.dial_transferred();
    EXPECT_EQ(rig.last("INVITE").header("Referred-By"), "");
}

TEST(sip_transfer, ten_blind_transfers_can_be_recorded_per_call) {
    for (int round = 0; round < 2; ++round) {
        talking_rig rig;
        std::string identities;
        for (int i = 0; i < 11; ++i) {
            rig.refer("<sip:300@a>");
            const uint32_t id = rig.app.last<fty_event_ct_initiate>().id;
            identities += id ? static_cast<char>(id >> 24) : '-';
        }
        EXPECT_EQ(identities, "0123456789-");
    }
}

TEST(sip_transfer, a_failed_transfer_can_be_played_again) {
    talking_rig rig;
    const std::string digit = rig.peer.request("INFO", typed("application/dtmf-relay", "Signal=5"));
    rig.receive(digit);
    EXPECT_EQ(rig.app.channel.received(), "PH-DTMF-START PH-DTMF");
    const std::string refer = rig.peer.request("REFER", {"Refer-To: <sip:300@a>\r\n"});
    for (int round = 0; round < 2; ++round) {
        rig.receive(refer);
        rig.receive(refer); // the REFER is retransmitted, because its answer was lost
        EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_CT_INITIATE)");
        rig.app.send_facility(fty_event_ct_initiate_result{.error = 1});
        rig.receive(digit); // the INFO is retransmitted, too
        EXPECT_EQ(rig.app.channel.received(), "");
    }
}

TEST(sip_transfer, a_held_party_is_heard_again_after_a_failed_transfer) {
    for (const bool asks_for_offer : {false, true}) {
        SCOPED_TRACE(asks_for_offer);
        talking_rig rig;
        rig.peer_offers(asks_for_offer ? "sendonly" : "inactive");
        rig.request("ACK");
        rig.refer("<sip:300@a>");
        if (asks_for_offer) { // the held party gets silence
            rig.app.send_media({.command = request});
            rig.app.send_media(app_media(select, 4000));
        }
        rig.app.send_facility(fty_event_ct_initiate_result{.error = 1});
        std::ignore = rig.app.received();
        rig.peer_offers();
        EXPECT_TRUE(rig.app.received().ends_with("SIG_CHANNELS"));
    }
}

// The transfer may fail, and both parties then go on talking.
TEST(sip_transfer, a_peer_that_does_not_hold_the_transferred_party_is_asked_for_an_offer) {
    talking_rig rig;
    rig.refer("<sip:300@a>");
    std::ignore = rig.sent();
    rig.app.send_media({.command = request});
    EXPECT_EQ(rig.sent(), "INVITE");
}

// An H.323 phone that gets no media ends the call, unless it knows that it is on hold.
TEST(sip_transfer, the_new_party_of_a_peer_that_holds_the_call_is_notified_of_that) {
    for (const auto& [direction, notice] : {std::pair("inactive", "SIG_FACILITY(FTY_REMOTE_HOLD)"),
                                            {"sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)"},
                                            {"sendrecv", ""}}) {
        talking_rig rig;
        rig.peer_offers(direction);
        rig.request("ACK");
        std::ignore = rig.app.received();
        rig.app.send_facility(fty_event_ct_complete{});
        EXPECT_EQ(rig.app.received(), notice);
    }
}

TEST(sip_transfer, the_identity_of_a_call_never_equals_that_of_a_record) {
    talking_rig rig;
    for (int i = 0; i < 10000; ++i) {
        rig.app.send_facility(fty_event_ct_identify{});
        // The records of blind transfers have the identities "2000" to "2009".
        ASSERT_NE(rig.app.last<fty_event_ct_identify_result>().id & 0xffffff, 0x303032u);
    }
}

TEST(sip_transfer, a_refer_for_two_local_calls_makes_the_call_layer_join_them) {
    talking_rig rig;
    sip_peer first = std::exchange(rig.peer, {.call_id = "c2"});
    app_call& other = rig.connect_incoming();
    for (sip_peer* holding : {&first, &rig.peer}) {
        rig.receive(holding->request("INVITE", {.body = sdp_of_peer(2, "a=sendonly\r\n")}));
        rig.receive(holding->request("ACK"));
    }
    rig.receive(first.request("REFER", {"Refer-To: <sip:200@a?Replaces=c2%3Bfrom-tag%3Dp>\r\n"}));
    EXPECT_EQ(rig.sent(), "200 200 202");
    EXPECT_EQ(other.received(), "SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_FACILITY(FTY_RETRIEVE_NOTIFY) "
                                "SIG_FACILITY(FTY_CT_IDENTIFY)");

    other.send_facility(fty_event_ct_identify_result{.id = 7});
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_FACILITY(FTY_RETRIEVE_NOTIFY) "
                                  "SIG_FACILITY(FTY_CT_INITIATE)");
    EXPECT_EQ(rig.app.last<fty_event_ct_initiate>().id, 7u);
}

TEST(sip_transfer, a_party_that_has_just_hung_up_is_called_again) {
    talking_rig rig;
    const sip_peer first = std::exchange(rig.peer, {.call_id = "c2"});
    rig.connect_incoming().send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
    ASSERT_EQ(rig.sent(), "BYE"); // the peer hasn't answered it yet
    rig.peer = first;
    rig.refer("<sip:200@a?Replaces=c2%3Bfrom-tag%3Dp>");
    EXPECT_EQ(rig.sent(), "202");
    EXPECT_EQ(rig.app.last<fty_event_ct_initiate>().rerouting.digits(), "200");
}

TEST(sip_transfer, a_held_party_may_request_a_transfer) {
    talking_rig rig;
    rig.app.send_facility(fty_event_remote_hold{});
    rig.peer_answers("inactive");
    rig.refer("<sip:300@a>");
    ASSERT_EQ(rig.sent(), "INVITE ACK 202");
    EXPECT_EQ(rig.app.last<fty_event_ct_initiate>().rerouting.digits(), "300");
}

TEST(sip_transfer, a_refer_outside_the_dialog_names_it_and_may_replace_a_remote_one) {
    talking_rig rig;
    sip_peer outside{.call_id = "c2"};
    rig.receive(outside.request(
        "REFER", {"Target-Dialog: c1;local-tag=p;remote-tag=" + rig.last("200").tag("To") +
                  "\r\n"
                  "Refer-To: <sip:300@a?Replaces=far%3Bto-tag%3D1%3Bfrom-tag%3D2>\r\n"}));
    ASSERT_EQ(rig.sent(), "202");
    rig.dial_transferred();
    const std::string invite = rig.last("INVITE").data;
    EXPECT_HAS(invite, "far;to-tag=1;from-tag=2\r\n");
}

TEST(sip_transfer, the_response_to_a_refer_reaches_the_call_layer) {
    talking_rig rig;
    const fty_event_ct_initiate blind{.rerouting = party_number::from_text("300")};
    rig.app.send_facility(blind);
    rig.respond("REFER", 603, {"Reason: SIP;cause=486\r\n"});
    EXPECT_EQ(rig.app.last<fty_event_ct_initiate_result>().error, 486);

    rig.app.send_facility(blind);
    rig.peer.contact = "<sip:park@10.0.0.9;orbit=5>";
    rig.respond("REFER", 202);
    EXPECT_EQ(rig.app.last<fty_event_cp_park_notify>().party.name.utf8(), "5@park");

    rig.peer = {.call_id = "c2"};
    app_call& other = rig.connect_incoming();
    other.send_facility(fty_event_ct_identify{});
    rig.app.send_facility(
        fty_event_ct_initiate{.id = other.last<fty_event_ct_identify_result>().id});
    rig.respond("REFER", 500);
    EXPECT_TRUE(rig.app.received().ends_with("SIG_DISC"));
    EXPECT_TRUE(other.received().ends_with("SIG_DISC"));
}

TEST(sip_transfer, a_transfer_without_a_result_has_failed) {
    const struct {
        unsigned code; // 0: the REFER gets no answer
        const char* notified;
        uint32_t seconds;
    } cases[] = {{0, nullptr, 32}, {202, nullptr, 180}, {202, "SIP/2.0 180 Ringing", 180}};
    for (const auto& [code, notified, seconds] : cases) {
        SCOPED_TRACE(lib_string("%u %u", code, seconds));
        talking_rig rig;
        rig.app.send_facility(fty_event_ct_initiate{.rerouting = party_number::from_text("300")});
        if (code)
            rig.respond("REFER", code);
        if (notified)
            rig.request("NOTIFY", typed("message/sipfrag", notified, "Event: refer\r\n"));
        rig.pass(seconds * ticks_per_second - 1);
        EXPECT_EQ(rig.app.received(), "");
        rig.pass(1);
        EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_CT_INITIATE_RESULT)");
        EXPECT_NE(rig.app.last<fty_event_ct_initiate_result>().error, 0);
    }
}

TEST(sip_transfer, a_notify_before_the_202_allows_the_same_time_for_ringing) {
    talking_rig rig;
    rig.app.send_facility(fty_event_ct_initiate{.rerouting = party_number::from_text("300")});
    rig.request("NOTIFY", typed("message/sipfrag", "SIP/2.0 100 Trying", "Event: refer\r\n"));
    rig.respond("REFER", 202);
    rig.pass(60 * ticks_per_second);
    EXPECT_EQ(rig.app.received(), "");
}

TEST(sip_transfer, has_failed_if_the_peer_continues_the_call) {
    talking_rig rig;
    rig.app.send_facility(fty_event_ct_initiate{.rerouting = party_number::from_text("300")});
    rig.respond("REFER", 202);
    rig.request("INVITE", {"", sdp_of_peer()});
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_CT_INITIATE_RESULT)");
    EXPECT_EQ(rig.app.last<fty_event_ct_initiate_result>().error, 1);
}

// ---- Facilities of the call layer

TEST(sip_facility, each_facility_has_its_request) {
    const party_number number = party_number::from_text("300");
    const struct {
        event facility;
        const char *method, *header, *value; // without a header, `value` is the body
    } cases[] = {
        {fty_event_ct_initiate{.rerouting = number}, "REFER", "Refer-To",
         "<sip:300@10.0.0.9;user=phone>"},
        {fty_event_ct_initiate{.name = ucs2_text(u"a b")}, "REFER", "Refer-To",
         "<sip:a%20b@10.0.0.9>"},
        {fty_event_ct_initiate{}, "REFER", "Refer-To", "<sip:10.0.0.9>"},
        {fty_event_ct_initiate_result{1, 17}, "NOTIFY", nullptr, "SIP/2.0 486 Busy Here"},
        {fty_event_ct_initiate_result{1, 16}, "NOTIFY", nullptr, "SIP/2.0 603 Decline"},
        {fty_event_mcid_request{}, "INFO", nullptr, "Operation=Request\r\n"},
        {fty_event_mcid_result{3}, "INFO", nullptr, "Operation=Result\r\nError=3\r\n"},
        {fty_event_ct_complete{.redirection = {number}}, "UPDATE", "Content-Length", "0"},
    };
    for (const auto& c : cases) {
        talking_rig rig("", "Allow: UPDATE\r\nSupported: from-change\r\n");
        rig.app.send_facility(c.facility.clone());
        ASSERT_EQ(rig.sent(), c.method) << c.value;
        const sip_sent request = rig.last(c.method);
        EXPECT_EQ(c.header ? request.header(c.header) : request.body(), c.value);
    }
}

TEST(sip_facility, an_unanswered_call_can_be_rerouted) {
    sip_gateway_rig rig;
    rig.request("INVITE", {.body = sdp_of_peer()});
    app_call& app = rig.accept();
    app.send_facility(fty_event_diversion_callreroute{.called = {{}, ucs2_text(u"sip:bo@b")}});
    app.close_channel();
    EXPECT_EQ(rig.last("302").header("Contact"), "<sip:bo@b>");
    EXPECT_EQ(app.received(), "SIG_ACCEPT_COMPLETE SIG_REL");
}

// On a slow line a program may answer before the phone's 180 has arrived.
TEST(sip_facility, a_phone_that_a_program_answers_too_early_is_told_when_it_rings) {
    for (const char* headers : {"Allow-Events: talk\r\n", ""}) {
        SCOPED_TRACE(headers);
        sip_gateway_rig rig;
        app_call& app = rig.dial();
        app.send_facility(fty_event_tarvelonics_remote_control{});
        rig.respond("INVITE", 100);
        EXPECT_EQ(rig.sent(), "INVITE");
        for (const char* sent : {*headers ? "NOTIFY" : "", ""}) {
            rig.respond("INVITE", 180, {headers});
            EXPECT_EQ(rig.sent(), sent);
        }
    }

    // If a program has placed the call, only the INVITE asks the phone to answer.
    sip_gateway_rig rig;
    rig.dial({.cdpn = party_number::from_text("100"),
              .facilities = {{event_to_packet(fty_event_tarvelonics_remote_control{})}},
              .media = app_media(channels_command::proposal)});
    EXPECT_EQ(rig.sent(), "INVITE");
    rig.respond("INVITE", 180, {"Allow-Events: talk\r\n"});
    EXPECT_EQ(rig.sent(), "");
}

} // namespace

} // namespace tarv_os
