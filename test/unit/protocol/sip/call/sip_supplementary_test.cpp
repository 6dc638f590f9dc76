// Supplementary services within a call: the peer's INFO and REFER, and facilities from the call
// layer.
#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

using enum channels_command;
using namespace std::string_literals;

struct talking_rig : sip_gateway_rig {
    explicit talking_rig(const std::string& options = {}, const std::string& headers = {})
        : sip_gateway_rig(options), app(connect_incoming(headers)) {}

    void info(const std::string& type, const std::string& body) {
        request("INFO", typed(type, body));
    }
    // The call layer holds the peer, and then retrieves it. It still has to send an offer.
    void begin_retrieval() {
        app.send_facility(fty_event_remote_hold{});
        peer_answers("inactive");
        app.send_facility(fty_event_remote_retrieve{});
    }
    void end_pause() {
        app.channel.send(channel_event_unpause{});
        const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
        app.channel.send(channel_event_unpause_done{ref, record_of("G711A").encode()});
    }
    void refer(const std::string& target) { request("REFER", {"Refer-To: " + target + "\r\n"}); }
    void dial_transferred() { // dials as the call layer does after a REFER
        const fty_event_ct_setup transfer{.id = app.last<fty_event_ct_initiate>().id};
        dial({.cdpn = party_number::from_text("300"),
              .facilities = {{event_to_packet(transfer)}},
              .media = app_media(proposal)});
    }

    app_call& app;
};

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
    EXPECT_TRUE(str::contains(invite.data, "\r\nSubject:hi  Via: x\r\nX-Key:a=b\r\n\r\n"));
    EXPECT_FALSE(str::contains(invite.data, "evil"));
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
    EXPECT_TRUE(str::contains(invite, "far;to-tag=1;from-tag=2\r\n")) << invite;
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

std::string direction_of(const sip_sent& message) {
    const std::string body = message.body();
    const size_t at = body.rfind("a=") + 2;
    return body.substr(at, body.find('\r', at) - at);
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

TEST(sip_facility, the_peer_is_held_and_retrieved_with_a_new_port) {
    talking_rig rig;
    rig.app.send_facility(fty_event_remote_hold{});
    EXPECT_TRUE(rig.last("INVITE").body().ends_with("a=inactive\r\n"));
    // The retrieval waits for the answer to the hold.
    rig.app.send_facility(fty_event_remote_retrieve{});
    EXPECT_EQ(rig.app.received(), "");
    rig.peer_answers("inactive");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD_RESULT) SIG_CHANNELS "
                                  "SIG_FACILITY(FTY_REMOTE_RETRIEVE_RESULT)");

    rig.app.send_media(app_media(proposal, 4002));
    const std::string offer = rig.last("INVITE").body();
    EXPECT_TRUE(str::contains(offer, "m=audio 4002 "));
    EXPECT_TRUE(offer.ends_with("a=sendrecv\r\n"));
    rig.peer_answers();
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE ACK");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE_RESULT) SIG_CHANNELS");
    EXPECT_EQ(rig.app.last<sig_event_channels>().media.command, select);
}

TEST(sip_facility, the_offer_for_a_retrieval_may_answer_an_offerless_invite) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.request("INVITE");
    rig.app.send_media(app_media(proposal, 4002));
    const std::string offer = rig.last("200").body();
    EXPECT_TRUE(str::contains(offer, "m=audio 4002 "));
    EXPECT_TRUE(offer.ends_with("a=sendrecv\r\n"));
    std::ignore = rig.app.received();
    rig.request("ACK", rig.peer.changed_media());
    rig.pass(7 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE ACK 200");
    EXPECT_EQ(rig.app.received(), "SIG_CHANNELS");
    EXPECT_EQ(rig.app.last<sig_event_channels>().media.command, select);
}

// A phone on hold may refresh its session with its last SDP, which describes the hold.
TEST(sip_facility, a_refresh_during_the_retrieval_does_not_prolong_the_hold) {
    for (const bool by_notice : {false, true}) {
        SCOPED_TRACE(by_notice ? "its refresh has met the notice" : "the call layer is asked");
        talking_rig rig;
        const sip_extra held = rig.peer.changed_media(by_notice ? "recvonly" : "inactive");
        rig.app.send_facility(by_notice ? event(fty_event_hold_notify{})
                                        : event(fty_event_remote_hold{}));
        rig.respond("INVITE", 200, held);
        rig.app.send_facility(by_notice ? event(fty_event_retrieve_notify{})
                                        : event(fty_event_remote_retrieve{}));
        if (by_notice)
            rig.respond("INVITE", 491);
        std::ignore = rig.sent();
        rig.request("INVITE", held);
        EXPECT_EQ(rig.sent(), "491");
        rig.request("ACK");
        if (by_notice)
            rig.pass(ticks_per_second / 2);
        else
            rig.app.send_media(app_media(proposal, 4002));
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

TEST(sip_facility, a_hold_ends_even_without_a_new_offer_from_the_call_layer) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.pass(6 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    const std::string offer = rig.last("INVITE").body();
    EXPECT_TRUE(str::contains(offer, "m=audio 4000 ")) << offer;
    EXPECT_TRUE(offer.ends_with("a=sendrecv\r\n")) << offer;
}

// After a transfer, the new party may answer just before the time for its offer is over.
TEST(sip_facility, a_late_request_for_an_offer_ends_a_hold_like_an_offer) {
    for (const auto asked : {request, proposal}) {
        talking_rig rig;
        rig.begin_retrieval();
        rig.pass(6 * ticks_per_second - 1);
        rig.app.send_media(asked == request ? media_of("", request) : app_media(proposal, 4002));
        rig.pass(5);
        rig.peer_answers("", 6100);
        EXPECT_EQ(rig.app.last<sig_event_channels>().media.command,
                  asked == request ? proposal : select);
        if (asked == request)
            rig.app.send_media(app_media(select, 4002));
        EXPECT_EQ(rig.sent(), "INVITE ACK INVITE ACK");
        const sip_sent& description = rig.last(asked == request ? "ACK" : "INVITE");
        EXPECT_TRUE(str::contains(description.body(), "m=audio 4002 ")) << description.data;
    }
}

// While the peer answers, the retrieval replaces the second hold, which was never signalled.
TEST(sip_facility, a_retrieval_ends_both_holds_of_the_call_layer) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.app.send_facility(fty_event_remote_hold{});
    rig.app.send_facility(fty_event_remote_retrieve{});
    rig.peer_answers("recvonly");
    rig.app.send_media(app_media(proposal, 4002));
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
}

// The other party changes from "inactive" to "sendonly" while the peer answers.
TEST(sip_facility, a_hold_by_notice_follows_the_retrieval_before_it) {
    talking_rig rig;
    rig.app.send_media(app_media(proposal, 4002));
    rig.app.send_facility(fty_event_remote_retrieve{});
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers();
    EXPECT_EQ(rig.sent(), "INVITE ACK");
    rig.app.send_media(app_media(proposal, 4004));
    rig.peer_answers();
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendonly");
}

// The client holds the call again before its last retrieval is complete.
TEST(sip_facility, a_pause_during_an_offerless_invite_answers_with_a_hold) {
    for (const bool peer_has_offered : {false, true}) {
        talking_rig rig;
        rig.app.send_media({.command = request});
        if (peer_has_offered)
            rig.peer_answers();
        rig.app.channel.send(channel_event_pause{});
        if (!peer_has_offered)
            rig.peer_answers();
        rig.pass(7 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "INVITE ACK");
        EXPECT_EQ(direction_of(rig.last("ACK")), "sendonly");
    }
}

// Without the second INVITE, the peer's user would be heard.
TEST(sip_facility, a_pause_after_our_offer_is_signalled_when_the_peer_has_answered) {
    for (const bool still_paused : {true, false}) {
        talking_rig rig;
        rig.app.send_media(app_media(proposal, 4002));
        rig.app.channel.send(channel_event_pause{});
        if (!still_paused)
            rig.end_pause();
        std::ignore = rig.sent();
        rig.peer_answers();
        EXPECT_EQ(rig.sent(), "ACK INVITE");
        EXPECT_EQ(direction_of(rig.last("INVITE")), still_paused ? "sendonly" : "sendrecv");
    }
}

// The call layer hasn't made its offer yet after the retrieval by a client, which holds again.
TEST(sip_facility, a_pause_right_after_a_retrieval_is_signalled_with_the_earlier_media) {
    talking_rig rig;
    rig.app.channel.send(channel_event_pause{});
    rig.app.channel.send(channel_event_unpause{});
    rig.peer_answers("recvonly");
    rig.app.channel.send(channel_event_pause{});
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendonly");
}

// The client retrieves the call before the peer has answered the offer of the music.
TEST(sip_facility, offers_keep_the_streams_of_an_answer_that_is_ignored) {
    talking_rig rig;
    rig.app.send_media(sdp_media("m=audio 4002 RTP/AVP 8;m=audio 4004 RTP/AVP 0", proposal));
    rig.app.channel.send(channel_event_unpause{});
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8;m=audio 0 RTP/AVP 0", 2));
    const uint32_t ref = rig.app.channel.last<channel_event_unpause_ack>().ref;
    rig.app.channel.send(channel_event_unpause_done{ref, record_of("G711A").encode()});
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4000 RTP/AVP 8 13;m=audio 0 RTP/AVP 0");
}

// The call layer's next offer tells the peer of the new media.
TEST(sip_facility, a_pause_that_ends_before_the_ack_is_not_signalled) {
    talking_rig rig;
    rig.peer_offers({}, 6006);
    rig.app.send_media(app_media(select, 4002));
    rig.app.channel.send(channel_event_pause{});
    rig.app.channel.send(channel_event_unpause{});
    std::ignore = rig.sent();
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "");
}

// The other party has ended its hold, but a program of the user still holds the call. A phone may
// refuse an offer that lacks its streams, and the refusal would end the call.
TEST(sip_facility, a_paused_call_is_refreshed_with_an_offer_after_a_retrieval) {
    const std::string print = ";a=fingerprint:sha-256 " + std::string(95, 'A');
    channels with_dtls = record_of("G711A");
    with_dtls.audio = {.fingerprint = {byte_view("0123456789abcdef0123456789abcdef")},
                       .usr = "user"};
    const struct {
        call_media offer;
        std::string answer, refresh;
    } cases[] = {
        {sdp_media("m=audio 4002 RTP/SAVP 8;" + crypto_line + ";m=audio 4004 RTP/AVP 8", proposal),
         "m=audio 0 RTP/SAVP 8;m=audio 6000 RTP/AVP 8",
         "m=audio 4002 RTP/SAVP 8;a=inactive;m=audio 4004 RTP/AVP 8;a=inactive"},
        {{.channels = with_dtls.encode(), .command = proposal, .channel = any_channel},
         "m=audio 6000 UDP/TLS/RTP/SAVP 8;a=setup:active" + print,
         "m=audio 4000 UDP/TLS/RTP/SAVP 8;a=inactive;a=ice-ufrag:user;a=setup:actpass"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.refresh);
        sip_gateway_rig rig;
        sip_extra answer = offering(c.answer);
        answer.headers = "Session-Expires: 90;refresher=uac\r\n";
        app_call& app = rig.connect_outgoing(c.offer, answer);
        app.send_facility(fty_event_remote_hold{});
        rig.respond("INVITE", 200, offering(c.answer + ";a=inactive", 2));
        app.channel.send(channel_event_pause{});
        app.send_facility(fty_event_remote_retrieve{});
        std::ignore = rig.sent();
        rig.pass(45 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=inactive", "a=ice", "a=setup"}),
                  c.refresh);
    }
}

// The new hold ends before it could be signalled, so it must not be signalled later.
TEST(sip_facility, a_hold_that_waits_ends_with_its_retrieval) {
    for (const bool by_client : {false, true}) {
        SCOPED_TRACE(by_client ? "a client of the peer's user" : "the other party");
        talking_rig rig;
        if (by_client) {
            rig.begin_retrieval();
            rig.app.channel.send(channel_event_pause{});
        } else {
            rig.app.send_media({.command = request});
            rig.app.send_facility(fty_event_hold_notify{});
            rig.app.channel.send(channel_event_pause{});
            rig.app.send_facility(fty_event_retrieve_notify{});
        }
        rig.end_pause();
        rig.peer_answers();
        rig.peer_answers();
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// The party that held the peer has transferred it, and the new party hasn't answered yet.
TEST(sip_facility, without_another_party_the_retrieval_waits_for_an_offer) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.app.send_media({.command = close});
    rig.pass(7 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE ACK");
    rig.app.send_media(app_media(proposal, 4002));
    EXPECT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
}

// A transfer alone doesn't retrieve the peer. But the new party doesn't hold it, so the peer can
// retrieve the call, too.
TEST(sip_facility, a_held_peer_stays_on_hold_after_a_transfer_until_either_side_retrieves) {
    for (const bool peer_retrieves : {false, true}) {
        SCOPED_TRACE(peer_retrieves);
        talking_rig rig("", "Session-Expires: 90;refresher=uas\r\n");
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.app.send_facility(fty_event_ct_complete{});
        rig.pass(45 * ticks_per_second);
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendonly");
        rig.peer_answers("recvonly");
        if (peer_retrieves) {
            rig.peer_offers("recvonly");
            rig.request("ACK");
        } else {
            rig.app.send_facility(fty_event_retrieve_notify{});
        }
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// A client holds the call, too, so no offer follows the retrieval.
TEST(sip_facility, the_peer_is_told_of_a_new_party_that_holds_it) {
    talking_rig rig("", "Allow: UPDATE\r\nSupported: from-change\r\n");
    rig.app.send_facility(fty_event_remote_hold{});
    rig.peer_answers("inactive");
    rig.app.channel.send(channel_event_pause{});
    rig.app.send_facility(fty_event_remote_retrieve{});
    rig.app.send_facility(fty_event_ct_complete{});
    EXPECT_EQ(rig.sent(), "INVITE ACK UPDATE");
}

// A phone's own hold counts even if the other party, or a client of its user, holds the call.
TEST(sip_facility, a_peer_on_hold_can_hold_and_retrieve) {
    enum class holder : uint8_t { other_party, by_request, client, client_after_both };
    for (const holder who :
         {holder::other_party, holder::by_request, holder::client, holder::client_after_both}) {
        SCOPED_TRACE(static_cast<int>(who));
        talking_rig rig;
        if (who == holder::other_party)
            rig.app.send_facility(fty_event_hold_notify{});
        else if (who == holder::by_request)
            rig.app.send_facility(fty_event_remote_hold{});
        else
            rig.app.channel.send(channel_event_pause{});
        rig.peer_answers(who == holder::by_request ? "inactive" : "recvonly");
        if (who == holder::client_after_both)
            rig.begin_retrieval();
        std::ignore = rig.app.received();
        for (const auto& [direction, event] :
             {std::pair("sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)"),
              {"sendonly", ""},
              {"sendrecv", "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)"}}) {
            rig.peer_offers(direction);
            const std::string events = rig.app.received();
            EXPECT_EQ(events.substr(0, events.find(" SIG_CHANNELS")), event);
            if (who == holder::client_after_both)
                rig.app.send_media({.command = close}); // there are no media to offer
            rig.request("ACK");
        }
    }
}

// A phone on hold may limit its media to "inactive". If it has offered "sendrecv" before, it holds
// the call, even if it has given the same description in an answer.
TEST(sip_facility, a_peer_on_hold_can_hold_with_inactive) {
    talking_rig rig;
    rig.app.send_facility(fty_event_remote_hold{});
    rig.peer_answers("inactive");
    std::ignore = rig.app.received();
    const auto offers = [&](const sip_extra& description) {
        rig.request("INVITE", description);
        rig.request("ACK");
        return rig.app.received();
    };
    EXPECT_EQ(offers(rig.peer.changed_media("inactive")), "");
    EXPECT_EQ(offers(rig.peer.changed_media()), "");
    const sip_extra inactive = rig.peer.changed_media("inactive");
    rig.app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 200, inactive);
    EXPECT_EQ(rig.app.received(), "SIG_CHANNELS");
    EXPECT_EQ(offers(inactive), "SIG_FACILITY(FTY_HOLD_NOTIFY)");
    EXPECT_EQ(offers(inactive), "");
    EXPECT_EQ(offers(rig.peer.changed_media()), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
}

// A peer on hold may offer "inactive" without holding the call itself.
TEST(sip_facility, a_retrieval_asks_a_peer_with_inactive_media_whether_it_holds) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("inactive");
    rig.peer_offers("inactive");
    rig.request("ACK");
    std::ignore = rig.app.received();
    rig.app.send_facility(fty_event_retrieve_notify{});
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    rig.peer_answers();
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE)");
}

// Some phones fall silent on hold, and then repeat that description to refresh the session. Without
// a session timer, the phone holds, too. Here the call has no DTMF, which is removed from their
// SDP.
TEST(sip_facility, a_silent_peer_on_hold_does_not_hold_by_refreshing_the_session) {
    for (const bool has_timer : {true, false}) {
        sip_gateway_rig rig;
        rig.request("INVITE",
                    {has_timer ? "Supported: timer\r\nSession-Expires: 90;refresher=uac\r\n" : "",
                     sdp_of_peer()});
        app_call& app = rig.accept();
        app.channel.send(channel_event_init{{.coder = coder::g711a, .no_rtp_dtmf = true}});
        app.send(sig_event_conn{.media = app_media(channels_command::select)});
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        app.send_facility(fty_event_hold_notify{});
        const sip_extra silence{.body =
                                    sdp_at("10.0.0.9", "m=audio 6000 RTP/AVP 8 101;a=inactive", 2)};
        rig.respond("INVITE", 200, silence);
        std::ignore = app.received();
        rig.request("INVITE", silence);
        EXPECT_EQ(app.received(), has_timer ? "" : "SIG_FACILITY(FTY_REMOTE_HOLD)");
        rig.request("ACK");
        app.send_facility(fty_event_retrieve_notify{});
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// Some phones never change the version of their SDP, so a hold may repeat an earlier answer.
TEST(sip_facility, a_silent_peer_on_hold_can_hold_after_it_has_offered_to_talk) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    const sip_extra silence = rig.peer.changed_media("inactive");
    rig.respond("INVITE", 200, silence);
    rig.peer_offers("sendrecv");
    rig.request("ACK");
    std::ignore = rig.app.received();
    rig.request("INVITE", silence);
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD)");
}

// Some phones on hold describe what they would like even if our offer is "inactive", and others
// fall silent. The same description counts if it comes as an offer.
TEST(sip_facility, answers_of_a_peer_on_hold_neither_hold_nor_retrieve) {
    const std::string retrieves = "SIG_FACILITY(FTY_REMOTE_RETRIEVE)";
    const struct {
        const char *held, *answered;
        std::string events;
    } cases[] = {
        {"inactive", "sendonly", retrieves + " SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_CHANNELS"},
        {"inactive", "sendrecv", retrieves + " SIG_CHANNELS"},
        {"sendonly", "inactive", ""}};
    for (const auto& [held, answered, events] : cases) {
        talking_rig rig;
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.peer_offers(held);
        rig.request("ACK");
        std::ignore = rig.app.received();
        rig.app.send_media(app_media(proposal, 4002));
        const sip_extra description = rig.peer.changed_media(answered);
        rig.respond("INVITE", 200, description);
        EXPECT_EQ(rig.app.received(), "SIG_CHANNELS") << answered;
        rig.request("INVITE", description);
        EXPECT_EQ(rig.app.received(), events) << answered;
    }
}

TEST(sip_facility, a_holding_peer_can_close_its_media_in_an_answer) {
    talking_rig rig;
    rig.peer_offers("sendonly");
    rig.request("ACK");
    rig.app.send_media(app_media(proposal, 4002));
    std::ignore = rig.app.received();
    rig.peer_answers("inactive");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD) SIG_CHANNELS");
}

TEST(sip_facility, a_peer_on_hold_can_hold_by_the_offer_that_it_is_asked_for) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    rig.app.send_media({.command = request});
    std::ignore = rig.app.received();
    rig.peer_answers("sendonly");
    EXPECT_TRUE(str::contains(rig.app.received(), "SIG_FACILITY(FTY_HOLD_NOTIFY)"));
}

TEST(sip_facility, a_holding_peer_can_retrieve_by_the_offer_that_it_is_asked_for) {
    talking_rig rig;
    rig.peer_offers("inactive");
    rig.request("ACK");
    rig.app.send_media({.command = request});
    std::ignore = rig.app.received();
    rig.peer_answers();
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_CHANNELS");
}

// The peer has refused our own retrieval before, so it wasn't clear whether it still held the call.
TEST(sip_facility, a_holding_peer_can_retrieve_by_the_answer_in_its_ack) {
    talking_rig rig;
    rig.peer_offers("sendonly");
    rig.request("ACK");
    rig.begin_retrieval();
    rig.app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 504);
    rig.request("INVITE");
    rig.app.send_media(app_media(proposal, 4002));
    std::ignore = rig.app.received();
    rig.request("ACK", rig.peer.changed_media());
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY) SIG_CHANNELS");
}

// The other party holds, too, and plays music to the peer.
TEST(sip_facility, a_peer_that_held_with_inactive_can_answer_with_sendonly) {
    talking_rig rig;
    rig.peer_offers("inactive");
    rig.request("ACK");
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("inactive");
    rig.app.send_media(sdp_media("m=audio 4002 RTP/AVP 8", proposal));
    std::ignore = rig.app.received();
    rig.peer_answers("sendonly");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_FACILITY(FTY_HOLD_NOTIFY) "
                                  "SIG_CHANNELS");
}

// During a hold, the other party may have chosen the codecs already. It then gets no answer.
TEST(sip_facility, a_port_that_the_other_party_missed_reaches_it_with_the_next_offer) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    rig.app.send_media(app_media(select, 4002));
    std::ignore = rig.app.received();
    const sip_extra moved = rig.peer.changed_media("recvonly", 6100);
    rig.respond("INVITE", 200, moved);
    EXPECT_EQ(rig.app.received(), "");
    rig.request("INVITE", moved);
    EXPECT_EQ(rig.app.received(), "SIG_CHANNELS");
}

// We still hold the phone when it offers new media: it has refused our retrieval, or it ends a hold
// of its own. If its "recvonly" were passed on, the other party would seem to be held as well.
TEST(sip_facility,
     the_offer_of_a_phone_that_seems_to_be_on_hold_is_passed_on_with_both_directions) {
    for (const bool by_client : {false, true}) {
        SCOPED_TRACE(by_client);
        talking_rig rig;
        if (by_client) {
            rig.app.channel.send(channel_event_pause{});
            rig.peer_answers("recvonly");
            for (const char* direction : {"recvonly", "sendonly"}) { // a refresh, then a hold
                rig.peer_offers(direction);
                rig.request("ACK");
            }
        } else {
            rig.begin_retrieval();
            rig.app.send_media(app_media(proposal, 4002));
            rig.respond("INVITE", 488);
        }
        std::ignore = rig.app.received();
        rig.peer_offers("recvonly", 6100);
        EXPECT_EQ(rig.app.received(),
                  by_client ? "SIG_FACILITY(FTY_RETRIEVE_NOTIFY) SIG_CHANNELS" : "SIG_CHANNELS");
        const packet_list& passed_on = rig.app.last<sig_event_channels>().media.faststart;
        EXPECT_EQ(direction_of({passed_on.begin()->str()}), "sendrecv");
        if (by_client)
            rig.end_pause();
        rig.app.send_media(app_media(select));
        EXPECT_EQ(direction_of(rig.last("200")), "sendonly");
        rig.request("ACK");
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// Over TCP, that phone doesn't retry after a 491.
TEST(sip_facility, an_offer_during_the_retrieval_is_passed_on_with_both_directions) {
    sip_gateway_rig rig({}, {}, sip_protocol::tcp);
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_remote_hold{});
    rig.peer_answers("inactive");
    app.send_facility(fty_event_remote_retrieve{});
    rig.peer_offers("recvonly", 6100);
    const packet_list& passed_on = app.last<sig_event_channels>().media.faststart;
    EXPECT_EQ(direction_of({passed_on.begin()->str()}), "sendrecv");
}

// The peer has moved its audio when it held the call, so the other side knows of that hold. The
// holding party has answered "inactive", and a source of music "recvonly".
TEST(sip_facility, a_source_of_music_gets_an_offer_when_the_held_peer_ends_its_own_hold) {
    for (const std::string answer : {"recvonly", "inactive"}) {
        SCOPED_TRACE(answer);
        talking_rig rig;
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.peer_offers("sendonly", 6100);
        rig.app.send_media(sdp_media("m=audio 4000 RTP/AVP 8;a=" + answer, select));
        rig.request("ACK");
        std::ignore = rig.app.received();
        rig.peer_offers("sendrecv", 6100);
        EXPECT_EQ(rig.app.received(), answer == "recvonly"
                                          ? "SIG_FACILITY(FTY_RETRIEVE_NOTIFY) SIG_CHANNELS"
                                          : "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    }
}

// The phone's INVITE, or its vendor, shows that programs can steer the phone.
TEST(sip_facility, a_phone_that_has_dialled_retrieves_its_own_hold_on_request) {
    for (const std::string headers :
         {"Allow-Events: talk, hold\r\n", "User-Agent: tarvelonics\r\n", ""}) {
        SCOPED_TRACE(headers);
        talking_rig rig("", headers);
        rig.app.send_facility(fty_event_tarvelonics_remote_control{});
        EXPECT_EQ(rig.sent(), "");
        rig.peer_offers("sendonly");
        rig.request("ACK");
        std::ignore = rig.sent();
        rig.app.send_facility(fty_event_tarvelonics_remote_control{});
        EXPECT_EQ(rig.sent(), headers.empty() ? "" : "NOTIFY");
    }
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

// The peer's offer ends the old hold. Otherwise each new hold would count as a repetition of it,
// and get 491.
TEST(sip_facility, a_peer_that_offers_before_its_new_party_can_hold_again) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.app.send_media({.command = close});
    rig.peer_offers("", 6100);
    rig.app.send_media(app_media(select));
    rig.request("ACK");
    std::ignore = rig.sent();
    rig.peer_offers("inactive", 6100);
    EXPECT_EQ(rig.sent(), "200");
}

// An offer of "sendrecv" would make a held peer with ICE check closed ports, and then end the call.
TEST(sip_facility, with_ice_an_offer_that_a_held_peer_has_requested_keeps_the_hold) {
    for (const bool with_ice : {false, true}) {
        SCOPED_TRACE(with_ice);
        talking_rig rig;
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.request("INVITE");
        call_media offer = app_media(proposal, 4002);
        if (with_ice) {
            channels own = channels::decode(offer.channels);
            own.audio.candidates = {{.addr = ip_addr::v4(10, 0, 0, 2), .rtp_port = 4002}};
            offer.channels = own.encode();
        }
        rig.app.send_media(offer);
        EXPECT_EQ(direction_of(rig.last("200")), with_ice ? "sendonly" : "sendrecv");
    }
}

// If the other party went on with the former credentials, the call would end.
TEST(sip_facility, new_ice_credentials_in_a_hold_reach_the_other_party) {
    for (const auto& [ice_user, received] :
         {std::pair("first", "SIG_FACILITY(FTY_HOLD_NOTIFY)"),
          {"second", "SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_CHANNELS"}}) {
        talking_rig rig;
        rig.request("INVITE", {.body = sdp_of_peer(2, "a=ice-ufrag:first\r\n")});
        call_media answer = app_media(select);
        channels own = channels::decode(answer.channels);
        own.audio.usr = "own";
        answer.channels = own.encode();
        rig.app.send_media(answer);
        rig.request("ACK");
        std::ignore = rig.app.received();
        rig.request("INVITE", {.body = sdp_of_peer(
                                   3, lib_string("a=sendonly\r\na=ice-ufrag:%s\r\n", ice_user))});
        EXPECT_EQ(rig.app.received(), received);
    }
}

TEST(sip_facility, a_call_that_ends_during_its_retrieval_is_not_retrieved) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.app.send(sig_event_rel{});
    rig.pass(7 * ticks_per_second); // a retrieval sends its INVITE after six seconds at the latest
    EXPECT_FALSE(str::contains(rig.sent(), "BYE INVITE"));
}

TEST(sip_facility, a_transfer_by_a_holding_peer_includes_the_retrieval) {
    talking_rig rig;
    rig.peer_offers("inactive");
    EXPECT_TRUE(rig.last("200").body().ends_with("a=inactive\r\n"));
    rig.request("ACK");
    rig.refer("<sip:300@a>");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD) SIG_FACILITY(FTY_REMOTE_RETRIEVE) "
                                  "SIG_FACILITY(FTY_CT_INITIATE)");
}

// The peer closed its media when it held the call. So the call layer at once gets an offer without
// an address, and can connect the transfer target.
TEST(sip_facility, a_peer_that_transfers_a_held_party_gets_no_offerless_invite) {
    talking_rig rig;
    rig.peer_offers("inactive");
    rig.request("ACK");
    rig.refer("<sip:300@a>");
    std::ignore = rig.sent();
    rig.app.send_media({.command = request});
    EXPECT_EQ(rig.sent(), "");
    const call_media& offered = rig.app.last<sig_event_channels>().media;
    EXPECT_EQ(offered.command, proposal);
    EXPECT_TRUE(ip_addr_is_any(channels::decode(offered.channels).coders.front().addr));

    // The transfer fails, so the call goes on.
    rig.app.send_media(app_media(proposal, 4002));
    rig.app.send_facility(fty_event_hold_notify{});
    EXPECT_EQ(rig.sent(), "INVITE");
}

TEST(sip_facility, a_delayed_hold_notice_and_a_delayed_hold_both_end) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.app.send_facility(fty_event_retrieve_notify{});
    rig.app.send_facility(fty_event_remote_hold{});
    rig.app.send_facility(fty_event_remote_retrieve{});
    rig.peer_answers("recvonly");
    EXPECT_TRUE(rig.last("INVITE").body().ends_with("a=sendrecv\r\n"));
}

// The end of each hold is signalled, even while the other hold lasts.
TEST(sip_facility, both_sides_hold_and_each_ends_its_own_hold) {
    for (const bool peer_first : {true, false}) {
        SCOPED_TRACE(peer_first ? "the peer retrieves first" : "the call layer retrieves first");
        talking_rig rig;
        std::string directions;
        const auto peer_says = [&](const char* direction) {
            rig.peer_offers(direction);
            directions += direction_of(rig.last("200")) + " ";
            rig.request("ACK");
        };
        const auto app_says = [&](event notice, const char* answer) {
            rig.app.send_facility(std::move(notice));
            directions += direction_of(rig.last("INVITE")) + " ";
            rig.peer_answers(answer);
        };
        peer_says("sendonly");
        app_says(fty_event_hold_notify{}, "sendonly");
        if (peer_first)
            peer_says("sendrecv");
        app_says(fty_event_retrieve_notify{}, peer_first ? "sendrecv" : "sendonly");
        if (!peer_first)
            peer_says("sendrecv");
        EXPECT_EQ(directions, peer_first ? "recvonly recvonly sendrecv sendrecv "
                                         : "recvonly recvonly recvonly sendrecv ");
        EXPECT_EQ(rig.app.received(),
                  "SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    }
}

// The call layer has retrieved the peer, but not made an offer yet. If it weren't notified that the
// peer ends its own hold, the other party would remain on hold.
TEST(sip_facility, a_peer_retrieves_while_the_retrieval_of_the_call_layer_waits_for_an_offer) {
    for (const auto& [direction, hold, retrieval] :
         {std::tuple("sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)",
                     "SIG_FACILITY(FTY_RETRIEVE_NOTIFY) SIG_CHANNELS"),
          {"inactive", "SIG_FACILITY(FTY_REMOTE_HOLD)",
           "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_CHANNELS"}}) {
        talking_rig rig;
        rig.peer_offers(direction);
        rig.request("ACK");
        rig.begin_retrieval();
        std::ignore = rig.app.received();
        rig.peer_offers();
        EXPECT_EQ(rig.app.received(), retrieval);
        rig.request("CANCEL"); // the peer still holds
        EXPECT_EQ(rig.app.received(), hold);
    }
}

// The call layer still has to tell the peer that its hold is over.
TEST(sip_facility, a_cancelled_offer_does_not_stop_the_retrieval) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.peer_offers();
    std::ignore = rig.sent();
    rig.request("CANCEL");
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "487 200 INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
}

// The peer holds the call, too. While it is retrieved, the peer's description of its hold gets 491.
TEST(sip_facility, another_hold_ends_a_retrieval_that_waits_for_an_offer) {
    for (const bool media_end_first : {true, false}) {
        SCOPED_TRACE(media_end_first);
        talking_rig rig;
        rig.begin_retrieval();
        if (media_end_first)
            rig.app.send_media({.command = close});
        rig.app.send_facility(fty_event_remote_hold{});
        if (!media_end_first)
            rig.app.send_media({.command = close});
        std::ignore = rig.sent();
        rig.peer_offers("sendonly");
        rig.app.send_media({.command = close});
        EXPECT_EQ(rig.sent(), "200");
    }
}

// Devices of the same vendor don't retry over TCP, so their refresh isn't rejected.
TEST(sip_facility, a_refresh_that_repeats_the_hold_does_not_stop_the_retrieval) {
    for (const char* direction : {"inactive", "recvonly", "sendonly"}) {
        SCOPED_TRACE(direction);
        sip_gateway_rig rig("", {}, sip_protocol::tcp);
        const sip_extra held = rig.peer.changed_media(direction);
        app_call& app = rig.connect_incoming();
        app.send_facility(fty_event_remote_hold{});
        rig.respond("INVITE", 200, held);
        app.send_facility(fty_event_remote_retrieve{});
        std::ignore = app.received();
        rig.request("INVITE", held);
        app.send_media(app_media(proposal));
        EXPECT_EQ(app.received(), "SIG_CHANNELS SIG_CHANNELS"); // no hold
        std::ignore = rig.sent();
        rig.request("ACK");
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// The other party has closed its media, so the peer must not expect any.
TEST(sip_facility, the_call_layer_still_holds_after_the_peer_has_retrieved) {
    const std::pair<event, const char*> holds[] = {{fty_event_remote_hold{}, "inactive"},
                                                   {fty_event_hold_notify{}, "sendonly"}};
    for (const auto& [hold, answer] : holds) {
        SCOPED_TRACE(answer);
        talking_rig rig;
        rig.peer_offers("inactive");
        rig.request("ACK");
        rig.app.send_facility(hold.clone());
        rig.peer_answers("inactive");
        rig.peer_offers();
        EXPECT_EQ(direction_of(rig.last("200")), answer);
    }
}

// A relay may hold with the SDP of one party and retrieve with the SDP of another. Both can have
// the same version.
TEST(sip_facility, a_retrieval_with_another_origin_is_no_repetition_of_the_hold) {
    talking_rig rig;
    std::ignore = rig.app.received();
    for (const auto& [id, direction, told] :
         {std::tuple('5', "sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)"),
          {'7', "sendrecv", "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)"}}) {
        std::string offer = sdp_of_peer(3, lib_string("a=%s\r\n", direction));
        offer[offer.find("o=- ") + 4] = id;
        rig.receive(rig.peer.request("INVITE", {.body = offer}));
        rig.request("ACK");
        EXPECT_EQ(rig.app.received(), told);
    }
}

// A phone that is on hold offers to receive only, even if it ends its own hold.
TEST(sip_facility, a_held_peer_retrieves_with_recvonly) {
    const auto retrieve = [](talking_rig& rig) {
        std::ignore = rig.app.received();
        rig.peer_offers("recvonly");
        EXPECT_EQ(direction_of(rig.last("200")), "sendonly");
        std::ignore = rig.sent();
        rig.request("ACK");
    };
    {
        SCOPED_TRACE("the call layer still holds");
        talking_rig rig;
        rig.peer_offers("sendonly");
        rig.request("ACK");
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("sendonly");
        retrieve(rig);
        EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
        EXPECT_EQ(rig.sent(), "");
    }
    {
        SCOPED_TRACE("the call layer has retrieved");
        talking_rig rig;
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.peer_offers("inactive");
        rig.request("ACK");
        rig.app.send_facility(fty_event_retrieve_notify{});
        rig.peer_answers("inactive");
        retrieve(rig);
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// Over TCP, the refused re-INVITE isn't sent again. The peer then only ends its own hold, so it
// would remain on hold.
TEST(sip_facility, a_held_peer_whose_retrieval_crosses_ours_is_notified_of_ours) {
    sip_gateway_rig rig("", {}, sip_protocol::tcp);
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    app.send_facility(fty_event_retrieve_notify{});
    rig.respond("INVITE", 491);
    rig.peer_offers("recvonly");
    std::ignore = rig.sent();
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
}

// The phone knows that it was retrieved, so now it limits its audio for a reason of its own.
TEST(sip_facility, a_phone_can_stop_sending_after_an_earlier_hold) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    app.send_facility(fty_event_retrieve_notify{});
    rig.peer_answers("sendrecv");
    rig.peer_offers("recvonly", 6100);
    const packet_list& passed_on = app.last<sig_event_channels>().media.faststart;
    EXPECT_EQ(direction_of({passed_on.begin()->str()}), "recvonly");
    app.send_media(app_media(select));
    std::ignore = rig.sent();
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "");
}

// Some parties close their media while they are on hold, and others while they hold.
TEST(sip_facility, a_retrieval_needs_no_answer_of_a_party_that_holds_with_closed_media) {
    for (const bool both_hold : {false, true}) {
        SCOPED_TRACE(both_hold);
        talking_rig rig;
        rig.peer_offers("inactive");
        rig.request("ACK");
        if (both_hold) {
            rig.app.send_facility(fty_event_hold_notify{});
            rig.peer_answers("inactive");
        }
        rig.app.send_media({.command = close});
        std::ignore = rig.sent();
        std::ignore = rig.app.received();
        rig.peer_offers("", 6100);
        EXPECT_EQ(rig.sent(), both_hold ? "200" : "");
        EXPECT_EQ(rig.app.received(), both_hold ? "SIG_FACILITY(FTY_REMOTE_RETRIEVE)"
                                                : "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_CHANNELS");
        if (both_hold) {
            EXPECT_EQ(direction_of(rig.last("200")), "sendonly");
        }
    }
}

TEST(sip_facility, a_held_call_does_not_end_without_media) {
    for (const char* hold : {"", "sendonly", "inactive"}) {
        SCOPED_TRACE(hold);
        talking_rig rig;
        if (*hold) {
            rig.peer_offers(hold);
            rig.request("ACK");
        }
        std::ignore = rig.sent();
        rig.app.channel.send(channel_event_media_config_failed{});
        EXPECT_EQ(rig.sent(), *hold ? "" : "BYE");
    }
}

// The call layer answers an offer of the held peer, which ends the hold before the retrieval is
// signalled.
TEST(sip_facility, a_retrieval_signalled_in_an_answer_is_not_offered_again) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    rig.app.send_media({.command = request});
    rig.peer_answers();
    rig.app.send_media(app_media(select, 4002));
    EXPECT_TRUE(rig.last("ACK").body().ends_with("a=sendrecv\r\n"));
    rig.app.send_facility(fty_event_retrieve_notify{});
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE ACK");
}

TEST(sip_facility, the_peer_is_notified_of_a_hold_as_configured) {
    const struct {
        const char *options, *answer, *directions;
    } cases[] = {
        {"", "recvonly", "sendonly sendrecv "},
        {"/hold-notify-as-inactive", "inactive", "inactive sendrecv "},
        {"/no-hr-notify", "", ""},
    };
    for (const auto& c : cases) {
        talking_rig rig(c.options);
        rig.app.send_facility(fty_event_hold_notify{});
        if (*c.answer)
            rig.peer_answers(c.answer);
        rig.app.send_facility(fty_event_retrieve_notify{});
        if (str::contains(rig.app.received(), "SIG_CHANNELS"))
            rig.app.send_media(app_media(proposal));
        std::ignore = rig.sent();
        std::string directions;
        for (const sip_sent& message : rig.messages)
            if (message.kind() == "INVITE")
                directions += message.data.substr(message.data.rfind("a=") + 2, 8) + " ";
        EXPECT_EQ(directions, c.directions) << c.options;
    }
}

// The answer to the held phone's new port comes from the holding party, and says "sendonly".
TEST(sip_facility, a_phone_held_as_inactive_is_retrieved_after_it_has_changed_its_port) {
    talking_rig rig("/hold-notify-as-inactive");
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("inactive");
    rig.peer_offers("", 6100);
    rig.app.send_media(sdp_media("m=audio 4000 RTP/AVP 8;a=sendonly", select));
    rig.request("ACK");
    std::ignore = rig.sent();
    rig.app.send_facility(fty_event_retrieve_notify{});
    rig.app.send_media(app_media(proposal));
    ASSERT_EQ(rig.sent(), "INVITE");
    EXPECT_TRUE(str::contains(rig.last("INVITE").body(), "a=sendrecv"));
}

} // namespace

} // namespace tarv_os
