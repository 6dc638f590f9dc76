// The exact bytes of every request and response.
#include "common/voip/ras_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/transport/sip_transaction_owner.h"

using namespace tarv_os;

namespace {

using enum sip_option_tag;

const std::string allow = "Allow: REGISTER,SUBSCRIBE,NOTIFY,INVITE,ACK,PRACK,OPTIONS,BYE,CANCEL,"
                          "REFER,INFO,UPDATE,PUBLISH\n";
const std::string supported =
    "Supported: replaces,privacy,answermode,from-change,100rel,timer,histinfo\n";
const std::string contact = "Contact: <sip:a@10.0.0.1>\n";
const std::string no_body = "Content-Length: 0\n";
const std::string text_body = "Content-Length: 2\nContent-Type: text/plain\n";
const std::string sdp_body = "Content-Length: 3\nContent-Type: application/sdp\n";
const std::string hops = "Max-Forwards: 70\n";
const std::string route = "Route: <sip:p;lr>\n";
const std::string own_via = "Via: SIP/2.0/UDP 10.0.0.1:5060;branch=z9hG4bK-00000001;rport\n";

std::string request(const std::string& method, const std::string& rest,
                    const std::string& to_tag = "") {
    return with_crlf(method + " sip:b@10.0.0.9 SIP/2.0\n" + own_via +
                     "From: <sip:a@h>;tag=1\nTo: <sip:b@h;user=phone>" + to_tag +
                     "\nCall-ID: c\nCSeq: 7 " + method + "\n" + rest);
}

SIP_Body hi() {
    return SIP_Body::of(sip_content_type::text_plain, "hi");
}

struct sip_builders : testing::Test {
    sip_wire wire;
    transaction_owner owner{wire};

    std::string last_sent() {
        const auto sent = wire.sent();
        return sent.empty() ? "" : sent.back();
    }
};

} // namespace

#define BUILT_BY(...) [](auto& t, [[maybe_unused]] const sip_dialog& d) { return t.__VA_ARGS__; }

TEST_F(sip_builders, requests) {
    const struct {
        const char* method;
        bool (*build)(sip_tac&, const sip_dialog&);
        std::string rest;
    } cases[] = {
        {"BYE", BUILT_BY(xmit_bye_request(d, {.cause = 16, .user_user = octets("\1\xab", 2)})),
         no_body + hops + route +
             "Reason: Q.850;cause=16;text=\"Normal call clearing\"\n"
             "User-to-User: 01ab;encoding=hex\n\n"},
        {"INFO", BUILT_BY(xmit_info_request(d, {.body = hi()})),
         contact + text_body + hops + route + "\nhi"},
        {"MESSAGE", BUILT_BY(xmit_message_request(d, {hi(), sip_priority::urgent, true})),
         contact + text_body + hops + "Priority: urgent\n" + route + "Privacy: id\n\nhi"},
        {"NOTIFY",
         BUILT_BY(xmit_notify_request(d, {sip_event_package::presence, "active",
                                          SIP_Body::of(sip_content_type::multipart_related, "x")})),
         contact + "Content-Length: 1\nContent-Type: multipart/related\n" + hops +
             "Require: eventlist\n" + route + "Event: presence\nSubscription-State: active\n\nx"},
        {"OPTIONS", BUILT_BY(xmit_options_request(d)),
         contact + no_body + hops + "User-Agent: UA\n\n"},
        {"SERVICE", BUILT_BY(xmit_service_request(d, hi())),
         contact + text_body + hops + "User-Agent: UA\n\nhi"},
        {"PRACK", BUILT_BY(xmit_prack_request(d, {.rseq = 5, .invite_cseq = 6, .sdp = "v=0"})),
         sdp_body + hops + route + "RAck: 5 6 INVITE\n\nv=0"},
        {"PUBLISH", BUILT_BY(xmit_publish_request(d, {.event = sip_event_package::presence})),
         contact + no_body + hops + "Event: presence\n\n"},
        {"REFER",
         BUILT_BY(xmit_refer_request(d, {"<sip:c@h>", "x;y", "sip:a@h", "<id>", {norefersub}})),
         contact + no_body + hops + "Require: norefersub\n" + route +
             "Refer-To: <sip:c@h?Replaces=x%3By>\nReferred-By: <sip:a@h>\nContent-ID: <id>\n\n"},
        {"REGISTER",
         BUILT_BY(xmit_register_request(d, {.expires = 120,
                                            .instance_id = "i",
                                            .supported = {msrtc_event_categories},
                                            .accept = {sip_content_type::sdp}})),
         "Contact: <sip:a@10.0.0.1>;expires=120;+sip.instance=\"i\"\nAccept: application/sdp\n" +
             no_body + "Expires: 120\n" + hops +
             "Supported: msrtc-event-categories\nUser-Agent: UA\nEvent: registration\n"
             "Allow-Events: reg,dialog,message-summary,presence\n"
             "Ms-Keep-Alive: UAC;hop-hop=yes\n\n"},
        {"SUBSCRIBE", BUILT_BY(xmit_subscribe_request(d, {sip_event_package::presence, true, 60})),
         contact + "Accept: application/pidf+xml, application/rlmi+xml, multipart/related\n" +
             no_body + "Expires: 60\n" + hops + route +
             "Supported: eventlist\nUser-Agent: UA\nEvent: presence\n\n"},
        {"SUBSCRIBE",
         BUILT_BY(xmit_subscribe_request(
             d, {.event = sip_event_package::presence, .require = {categorylist}})),
         contact +
             "Accept: application/rlmi+xml, application/msrtc-event-categories+xml, "
             "multipart/related\n" +
             no_body + "Expires: 0\n" + hops + "Require: categorylist\n" + route +
             "User-Agent: UA\nEvent: presence\n\n"},
        {"UPDATE", BUILT_BY(xmit_update_request(d, {true, 90, {timer}, "ST-secure", "v=0"})),
         contact + sdp_body + hops + route +
             "Supported: timer\nPrivacy: id\nSession-Expires: 90;refresher=uac\n"
             "X-Siemens-Call-Type: ST-secure\n\nv=0"},
    };
    for (const auto& [method, build, rest] : cases) {
        sip_tac& tac = owner.new_tac();
        EXPECT_TRUE(build(tac, owner.dialog));
        EXPECT_EQ(last_sent(), request(method, rest));
        EXPECT_FALSE(build(tac, owner.dialog));
        EXPECT_EQ(last_sent(), "");
    }
}

TEST_F(sip_builders, invite_with_all_options) {
    owner.new_invite().xmit_invite_request(owner.dialog,
                                           {.identity = "<sip:i@h>",
                                            .identity_asserted = true,
                                            .session_expires = 1800,
                                            .refresher = sip_refresher::uas,
                                            .supported = {rel100, timer},
                                            .require = {replaces},
                                            .kpml = true,
                                            .call_type = "ST-secure",
                                            .sdp = "v=0",
                                            .max_forwards = 9,
                                            .diverting = {"<sip:2@h>", 2},
                                            .first_called = {"<sip:1@h>"},
                                            .referred_by = "<sip:r@h>",
                                            .replaces = "x;to-tag=1",
                                            .anonymous = true,
                                            .sig_option = sip_sig_option::overlap_dialing,
                                            .remote_control = 0x8002,
                                            .ms_call_source = true,
                                            .user_user = octets("\4", 1),
                                            .call_info = "<urn:c>",
                                            .alert_info = "<urn:a>",
                                            .priority = sip_priority::emergency,
                                            .raw_headers = "X-Raw: 1\r\n",
                                            .geolocation = "<cid:g>"});
    EXPECT_EQ(last_sent(),
              request("INVITE", contact + "Alert-Info: <urn:a>\n" + allow +
                                    "Call-Info: <sip:domain>;answer-after=0;rc=2\n"
                                    "Call-Info: <urn:c>\n" +
                                    sdp_body +
                                    "Max-Forwards: 9\n"
                                    "Priority: emergency\n"
                                    "Require: replaces\n" +
                                    route +
                                    "Supported: 100rel,timer\n"
                                    "User-Agent: UA\n"
                                    "Referred-By: <sip:r@h>\n"
                                    "Allow-Events: kpml\n"
                                    "Replaces: x;to-tag=1\n"
                                    "P-Asserted-Identity: <sip:i@h>\n"
                                    "Privacy: id\n"
                                    "History-Info: <sip:1@h>;index=1\n"
                                    "History-Info: <sip:2@h?Reason=SIP%3Bcause%3D486>;index=2\n"
                                    "Diversion: <sip:2@h>;reason=user-busy\n"
                                    "Session-Expires: 1800;refresher=uas\n"
                                    "Answer-Mode: Auto\n"
                                    "User-to-User: 04;encoding=hex\n"
                                    "Geolocation: <cid:g>\n"
                                    "Ms-Call-Source: ms-rtc\n"
                                    "X-Siemens-Call-Type: ST-secure\n"
                                    "P-Sig-Options: Overlap-Dialing\n"
                                    "X-Raw: 1\n\nv=0"));
}

TEST_F(sip_builders, cancel_and_ack_follow_their_invite) {
    sip_tac_invite& invite = owner.new_invite();
    invite.xmit_invite_request(owner.dialog);
    EXPECT_FALSE(invite.xmit_ack_request());

    sip_dialog early = owner.dialog;
    early.request_uri = "sip:elsewhere";
    early.to = "<sip:b@h;user=phone>;tag=2";
    owner.new_tac(99).xmit_cancel_request(early, invite, {.code = 200, .accepted_by = "sip:c@h"});
    EXPECT_EQ(last_sent(),
              request("CANCEL", no_body + hops +
                                    "Reason: SIP;cause=200;text=\"Call completed elsewhere\";"
                                    "ms-acceptedby=\"sip:c@h\"\n\n"));

    wire.receive(peer_response(200, "7 INVITE"));
    invite.xmit_ack_request({.route_set = early.route_set, .sdp = "v=0", .call_type = "T"});
    EXPECT_EQ(last_sent(),
              request("ACK", contact + sdp_body + hops + route + "X-Siemens-Call-Type: T\n\nv=0",
                      ";tag=2"));
}

// Only the Via of the INVITE has the parameter "alias", so the test can tell them apart.
TEST(sip_builders_tls, only_the_ack_of_a_refusal_has_the_via_of_its_invite) {
    for (const unsigned code : {486, 200}) {
        sip_wire wire(sip_protocol::tls);
        transaction_owner owner(wire);
        sip_tac_invite& invite = owner.new_invite();
        invite.xmit_invite_request(owner.dialog);
        EXPECT_HAS(wire.sent().at(0), "SIP/2.0/TLS 10.0.0.1:5060;branch=z9hG4bK-"
                                      "00000001;rport;alias\r\n");
        wire.receive(peer_response(code, "7 INVITE"));
        invite.xmit_ack_request();
        EXPECT_EQ(str::contains(wire.sent().at(0), ";alias"), code == 486);
    }
}

namespace {

const char* const plain_via = "Via: SIP/2.0/UDP 10.0.0.9;rport\n";
const char* const marked_via = "Via: SIP/2.0/UDP 10.0.0.9;rport=5060;received=10.0.0.9\n";
const std::string record_route = "Record-Route: <sip:p;lr>\n";

template <class Transaction>
struct response_case {
    const char* method;
    bool (*build)(Transaction&, const sip_dialog&);
    std::string status;
    const char* via;
    std::string rest;

    void check(serial_ptr<Transaction> transaction_owner::*newest) const {
        sip_wire wire;
        transaction_owner owner(wire);
        wire.kernel.moments = "<get_local_date ret='1000000000'/>";
        wire.receive(peer_request(method, record_route));
        EXPECT_TRUE(build(*(owner.*newest), owner.dialog));
        EXPECT_EQ(wire.sent(),
                  std::vector{with_crlf("SIP/2.0 " + status + "\n" + via +
                                        "From: <sip:b@h>;tag=2\nTo: <sip:a@h>;tag=1\nCall-ID: c\n"
                                        "CSeq: 3 " +
                                        method + "\n" + rest)});
    }
};

packet one_number() {
    packet aliases;
    alias_list_put_e164(aliases, "12");
    return aliases;
}

} // namespace

TEST(sip_response_builders, of_other_methods) {
    const std::string date = "Date: Sun, 09 Sep 2001 01:46:40 GMT\n";
    const response_case<sip_tas> cases[] = {
        {"OPTIONS", BUILT_BY(xmit_response(200)), "200 OK", marked_via,
         "Accept: application/sdp,application/dtmf-relay\n" + allow + no_body + record_route +
             "Server: UA\n" + supported + "\n"},
        {"MESSAGE", BUILT_BY(xmit_response(202, {d.contact, 0, "e", hi()})), "202 Accepted",
         marked_via, contact + text_body + "Expires: 0\n" + record_route + "SIP-ETag: e\n\nhi"},
        {"MESSAGE", BUILT_BY(xmit_reject(415, {.cause = 17})), "415 Unsupported Media Type",
         plain_via,
         "Accept: text/plain,text/html\n" + no_body + record_route +
             "Reason: Q.850;cause=17;text=\"User busy\"\n\n"},
        {"MESSAGE", BUILT_BY(xmit_reject(405)), "405 Method Not Allowed", plain_via,
         allow + no_body + record_route + "\n"},
        {"UPDATE", BUILT_BY(xmit_update_response(200, {d.contact, 90, "T", "v=0"})), "200 OK",
         plain_via,
         contact + sdp_body +
             "Require: timer\nServer: UA\nSession-Expires: 90;refresher=uac\n"
             "X-Siemens-Call-Type: T\n\nv=0"},
        {"REGISTER", BUILT_BY(xmit_register_response(200, {"<sip:x>, <sip:y>", 60, one_number()})),
         "200 OK", marked_via,
         "Contact: <sip:x>, <sip:y>\n" + allow + no_body + date + "Expires: 60\nServer: UA\n" +
             supported + "Allow-Events: reg,dialog,message-summary,presence\nP-Alias: 0,2,12\n\n"},
        {"REGISTER",
         BUILT_BY(xmit_register_response(401, {.contact = "<x>", .challenge = {"r", "n", true}})),
         "401 Unauthorized", marked_via,
         no_body + date +
             "WWW-Authenticate: Digest realm=\"r\",nonce=\"n\",qop=\"auth\",stale=true,"
             "algorithm=MD5\n\n"},
        {"REGISTER", BUILT_BY(xmit_register_response(423, {.warning = "399 h w"})),
         "423 Interval Too Brief", marked_via,
         no_body + date + "Min-Expires: 30\nWarning: 399 h w\n\n"},
        {"REGISTER", BUILT_BY(xmit_register_response(494)), "494 Security Agreement Required",
         marked_via, no_body + date + "Security-Server: digest;q=1.0\n\n"},
        {"REGISTER", BUILT_BY(xmit_register_redirect(d.contact, sip_moved::permanently)),
         "301 Moved Permanently", plain_via, contact + no_body + "Server: UA\n\n"},
    };
    for (const auto& response : cases)
        response.check(&transaction_owner::tas);
}

TEST(sip_response_builders, of_an_invite) {
    const response_case<sip_tas_invite> cases[] = {
        {"INVITE",
         BUILT_BY(xmit_provisional(
             183, {d.contact, "<sip:i>", "<u>", sip_sig_option::sending_complete, 5, "v=0"})),
         "183 Session Progress", plain_via,
         contact + "Alert-Info: <u>\n" + allow + sdp_body + "Require: 100rel\n" + record_route +
             "Server: UA\n" + supported +
             "Allow-Events: talk,conference\nP-Preferred-Identity: <sip:i>\nRSeq: 5\n"
             "P-Sig-Options: Sending-Complete\n\nv=0"},
        {"INVITE",
         BUILT_BY(xmit_response(200, d.contact,
                                {.identity = "<sip:i>",
                                 .session_expires = 90,
                                 .refresher = sip_refresher::uac,
                                 .supported = {replaces},
                                 .sdp = "v=0",
                                 .rseq = 5,
                                 .content_id = "<id>"})),
         "200 OK", marked_via,
         contact + allow + sdp_body + "Require: 100rel,timer\n" + record_route +
             "Server: UA\nSupported: replaces\nP-Preferred-Identity: <sip:i>\n"
             "Session-Expires: 90;refresher=uac\nRSeq: 5\nContent-ID: <id>\n\nv=0"},
        {"INVITE", BUILT_BY(xmit_redirect(302, d.contact)), "302 Moved Temporarily", plain_via,
         contact + no_body + "\n"},
        {"INVITE", BUILT_BY(xmit_reject(420, {17, octets("\4", 1), "No\r\nX: y"})), "420 No  X: y",
         plain_via,
         no_body + supported +
             "Reason: Q.850;cause=17;text=\"User busy\"\nUser-to-User: 04;encoding=hex\n\n"},
        {"INVITE", BUILT_BY(xmit_reject(407, {.challenge = {"r", "n"}})),
         "407 Proxy Authentication Required", plain_via,
         no_body +
             "Proxy-Authenticate: Digest realm=\"r\",nonce=\"n\",qop=\"auth\",algorithm=MD5\n\n"},
    };
    for (const auto& response : cases)
        response.check(&transaction_owner::tas_invite);
}

TEST_F(sip_builders, the_source_is_added_to_the_first_via) {
    const struct {
        const char* received;
        const char* answered;
        uint16_t source_port = 5060;
    } cases[] = {
        {"SIP/2.0/UDP h;rport, SIP/2.0/UDP g;rport",
         "SIP/2.0/UDP h;rport=5060;received=10.0.0.9, SIP/2.0/UDP g;rport"},
        {"SIP/2.0/UDP h;rport;branch=1\r\nVia: g",
         "SIP/2.0/UDP h;rport;branch=1;received=10.0.0.9\r\nVia: g"},
        {"SIP/2.0/UDP 10.0.0.9;rport;branch=1", // a NAT has changed the port
         "SIP/2.0/UDP 10.0.0.9;rport=40000;branch=1;received=10.0.0.9", 40000},
        {"SIP/2.0/UDP 10.0.0.9;rport;branch=1", // from a script that leaves out the port
         "SIP/2.0/UDP 10.0.0.9;rport;branch=1;received=10.0.0.9", 0},
        {"SIP/2.0/UDP h;branch=rport", "SIP/2.0/UDP h;branch=rport;received=10.0.0.9"},
        {",", ";received=10.0.0.9,"},
    };
    for (const auto& [received, answered, source_port] : cases) {
        std::string options = peer_request("OPTIONS", "", "@");
        wire.receive(options.replace(options.find("Via: @") + 5, 1, received),
                     {sip_wire::peer.addr, source_port});
        owner.tas->xmit_response(200);
        EXPECT_HAS(last_sent(), lib_string("Via: %s\r\nFrom", answered)) << received;
    }
}

TEST_F(sip_builders, requests_have_space_for_long_routes) {
    sip_dialog far = owner.dialog;
    far.route_set.assign(5, "<sip:" + std::string(200, 'r') + ";lr>");
    owner.new_tac().xmit_info_request(far, {.body = hi()});
    EXPECT_HAS(last_sent(), "Content-Type: text/plain");
}

TEST_F(sip_builders, responses_have_space_for_long_headers) {
    const std::string via = "SIP/2.0/UDP h;branch=" + std::string(1500, 'v');
    const std::string bindings = "<sip:" + std::string(1500, 'c') + ">";
    wire.kernel.moments = "<get_local_date ret='1000000000'/>";
    wire.receive(peer_request("REGISTER", "", via));
    owner.tas->xmit_register_response(200, {bindings, 60, one_number()});
    const std::string sent = last_sent();
    for (const std::string& part : {via, bindings, std::string("P-Alias")})
        EXPECT_HAS(sent, part);

    wire.owner = nullptr;
    wire.receive(peer_request("BYE", "", via));
    EXPECT_HAS(last_sent(), via);
}

TEST_F(sip_builders, messages_without_transaction) {
    wire.receive(peer_response(200, "7 INVITE",
                               "Contact: \"B\" <sip:b@g;x?y=z>;expires=1\n"
                               "Record-Route: <sip:far;lr>, <sip:10.0.0.5;lr>\n"));
    const auto acks = wire.net.take_sent();
    ASSERT_EQ(acks.size(), 1u);
    EXPECT_EQ(acks[0].to, (sip_socket_addr{ip_addr::v4(10, 0, 0, 5), 5060}));
    EXPECT_EQ(acks[0].data,
              with_crlf("ACK sip:b@g;x SIP/2.0\nVia: SIP/2.0/UDP v\nFrom: <sip:a@h>;tag=1\n"
                        "To: <sip:b@h;user=phone>;tag=2\nCall-ID: c\nCSeq: 7 ACK\n" +
                        no_body + hops + "Route: <sip:10.0.0.5;lr>\nRoute: <sip:far;lr>\n\n"));

    wire.receive(peer_response(486, "7 INVITE", "Record-Route: <sip:name;lr>\n"));
    EXPECT_EQ(wire.sent_lines(), "ACK sip:b@h;user=phone SIP/2.0 > 10.0.0.9:5060\n");

    wire.receive(peer_request("UNKNOWN", "Via: second\n"));
    EXPECT_EQ(last_sent(),
              with_crlf(std::string("SIP/2.0 405 Method Not Allowed\n") + plain_via +
                        "Via: second\nFrom: <sip:b@h>;tag=2\nTo: <sip:a@h>;tag=1\nCall-ID: c\n"
                        "CSeq: 3 UNKNOWN\n" +
                        allow + no_body + "\n"));
}

TEST_F(sip_builders, route_sets) {
    const auto of = [](const std::string& wire_text) {
        SIPMessage message;
        EXPECT_TRUE(message.decode(packet(wire_text)));
        return sip_build_route_set(message);
    };
    const std::string headers = "Contact: B <sip:b@g>;q=1\nRecord-Route: <sip:1;lr>, <sip:2>\n";
    EXPECT_EQ(of(peer_request("INVITE", headers)), (sip_route_set{"<sip:1;lr>", "<sip:2>"}));
    EXPECT_EQ(of(peer_response(200, "1 INVITE", headers)),
              (sip_route_set{"<sip:2>", "<sip:1;lr>", "<sip:b@g>"}));
    EXPECT_EQ(of(peer_request("INVITE", "Contact: <sip:b@g>\n")), sip_route_set{});

    const std::string proxy = "<sip:" + std::string(300, 'p') + ";lr>";
    EXPECT_EQ(of(peer_request("INVITE", "Record-Route: " + proxy + "," + proxy + "\n")),
              (sip_route_set{proxy, proxy}));

    const std::string eleven = "Record-Route: a,b,c,d,e,f,g,h,i,j,k\n";
    const sip_route_set most = of(peer_request("INVITE", eleven + eleven + eleven));
    EXPECT_EQ(most.size(), 20u);
    EXPECT_EQ(most.back(), "j");
}

TEST(sip_auth_data, digest_counts_its_requests) { // RFC 2617, section 3.5
    sip_auth_data auth{.status = 401,
                       .realm = "testrealm@host.com",
                       .qop = "auth",
                       .method = "PUT",
                       .uri = "/dir/index.html",
                       .user = "Mufasa",
                       .nonce = "dcd98b7102dd2f0e8b11d0f600bfb0c093",
                       .cnonce = "0a4f113b",
                       .password = sip_password::protect("Circle Of Life")};
    EXPECT_NE(auth.password.protected_bytes().characters(), "Circle Of Life");
    EXPECT_HAS(auth.next_authorization("GET"), "6629fae49393a05397450978507c4ef1");
    EXPECT_HAS(auth.next_authorization(), ",nc=00000002,");
}

TEST(sip_auth_data, ntlm_is_never_truncated) {
    sip_auth_data auth{.status = 407,
                       .scheme = sip_auth_scheme::ntlm,
                       .realm = "r",
                       .qop = "auth",
                       .target_name = "t",
                       .version = 4};
    EXPECT_EQ(auth.next_authorization(),
              R"(NTLM qop="auth",realm="r",targetname="t",gssapi-data="",version=4)");
    auth.gssapi_data.assign(3000, 'A');
    EXPECT_HAS(auth.next_authorization(), auth.gssapi_data + "\",version=4");
}
