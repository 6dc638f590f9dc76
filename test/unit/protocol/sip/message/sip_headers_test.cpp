#include "common/protocol/sip/message/sip_headers.h"
#include "test/unit/expect_has.h"

#include "common/voip/ras_event.h"

#include <gtest/gtest.h>

using namespace tarv_os;
using namespace std::string_literals;

namespace {

// Creates a received message with these header lines, which are separated by "\n".
struct with_headers {
    explicit with_headers(std::string_view lines, const char* start = "INVITE sip:b@h SIP/2.0") {
        std::string wire = start + "\r\n"s;
        while (const auto line = sip_next_line(lines))
            wire += std::string(*line) + "\r\n";
        EXPECT_TRUE(message.decode(packet(wire + "\r\n")));
    }
    operator const SIPMessage&() const { return message; }

    SIPMessage message;
};

template <class Header, auto... Arguments>
std::string again(const SIPMessage& message) {
    return Header(message, Arguments...).encode();
}

struct reading {
    std::string (*read_and_write)(const SIPMessage&);
    const char* lines;
    const char* written;
};

const reading readings[] = {
    {again<SIP_Expires>, "Expires: 99999999999", "4294967295"},
    {again<SIP_Retry_After>, "Retry-After: 120 (busy);duration=5", "120"},
    {again<SIP_Call_ID>, "i: a;b@h", "a;b@h"},
    {again<SIP_CSeq>, "CSeq: 07  INVITE", "07  INVITE"},
    {again<SIP_RAck>, "RAck: 1 2 INVITE", "1 2 INVITE"},
    {again<SIP_From>, R"(f: "a;tag=0" <sip:a@h;tag=1> ;EPID=e; x=y;Tag=2;user=phone)",
     R"("a;tag=0" <sip:a@h;tag=1>;user=phone;tag=2;epid=e)"},
    {again<SIP_To>, "t: sip:b@h;tag=2;epid=e;user=", "sip:b@h;epid=e;tag=2"},
    {again<SIP_Via, 1>, "v: A\nv: SIP/2.0/UDP [::1]:5;received=::2, B",
     "SIP/2.0/UDP [::1]:5;received=::2, B"},
    {again<SIP_Contact>, R"(m: sip:a@h;lr;x="1;2", <sip:b@h>)", "<sip:a@h>;x=1;2"},
    {again<SIP_Contact>, R"(m: "Al" <sip:a@h>)", R"("Al" <sip:a@h>)"},
    {again<SIP_Contact, 0, 2>, "m: <sip:a>,<sip:b>, <sip:c>;q=1", "<sip:c>;q=1"},
    {again<SIP_Contact>, "m: <sip:a>;a=1;b=1;c=1;d=1;e=1;f=1;g=1;h=1;i=1;j=1;k=1",
     "<sip:a>;a=1;b=1;c=1;d=1;e=1;f=1;g=1;h=1;i=1;j=1"},
    {again<SIP_Record_Route>, "Record-Route: <sip:a,b;lr>, 2,3,4,5,6,7,8,9,10,11",
     "<sip:a,b;lr>,2,3,4,5,6,7,8,9,10"},
    {again<SIP_Accept>, "Accept: application/sdp,a/b,application/pidf+xml\nAccept: text/plain",
     "application/sdp, application/pidf+xml"},
    {again<SIP_Allow>, "Allow: ACK, BYE\nAllow: INFO", "ACK, BYE,INFO"},
    {again<SIP_Content_Type>, R"(c: text/PLAIN; a=1;b="2";c=3;d=4;e=5;f=6)",
     R"(text/plain;a="1";b="2";c="3";d="4";e="5")"},
    {again<SIP_Supported>, "Supported: 100rel, timer,foo\nk: replaces", "100rel,timer,replaces"},
    {again<SIP_User_Agent>, "User-Agent: a/1/2   b (c d)", "a/1/2 b (c d)"},
    {again<SIP_User_Agent>, R"(User-Agent: (a\(b\)/1))", "(a(b)/1)"},
    {again<SIP_Date>, "Date: Saturday, 3 Nov 2010 23:9:00 GMT", "Sat, 03 Nov 2010 23:09:00 GMT"},
    {again<SIP_Date>, "Date: Sam, 13 Okt 2010 23:29:01 GMT", ", 13  2010 23:29:01 GMT"},
    {again<SIP_Event>, "o: Dialog;call-id=c;id=7", "dialog;id=7"},
    {again<SIP_Event>, "o: other", "unknown"},
    {again<SIP_Allow_Events>, "u: Talk, HOLD\nu: reg", "talk, hold,reg"},
    {again<SIP_Subscription_State>, "Subscription-State: active;expires=5;x;reason=r",
     "active;reason=r;expires=5"},
    {again<SIP_Refer_To>, R"(r: "<x>" <sip:c@h?Replaces=a%3Bb>;x)", "<sip:c@h?Replaces=a%3Bb>"},
    {again<SIP_Referred_By>, R"(b: sip:a@h;cid="1@h")", R"(<sip:a@h>;cid="1@h")"},
    {again<SIP_Replaces>, "Replaces: c;from-tag=f;early-only;to-tag=t", "c;to-tag=t;from-tag=f"},
    {again<SIP_Target_Dialog>, "Target-Dialog: c;remote-tag=b;local-tag=a",
     "c;local-tag=a;remote-tag=b"},
    {again<SIP_Session_Expires>, "x: 1800 ;Refresher=uac", "1800;refresher=uac"},
    {again<SIP_P_Asserted_Identity, 1>, "P-Asserted-Identity: a\nP-Asserted-Identity: b,c", "b,c"},
    {again<SIP_Remote_Party_ID>, "Remote-Party-ID: <sip:a>;privacy=full;screen=no;party=calling",
     "<sip:a>;party=calling;screen=no;privacy=full"},
    {again<SIP_Privacy>, "Subject: x", "none"},
    {again<SIP_Diversion>, "Diversion: <sip:a>;reason=away;reason=User-Busy;counter=1",
     "<sip:a>;reason=user-busy"},
    {again<SIP_Diversion>, "Diversion: <sip:a>;reason=lunch", "<sip:a>;reason=unknown"},
    {again<SIP_Diversion>, "Diversion: <sip:b>;reason=user-busy, <sip:a>;reason=no-answer",
     "<sip:b>;reason=user-busy"},
    {again<SIP_History_Info>, "History-Info: <sip:b>;index=2,<sip:a>;index=1.2",
     "<sip:a>;index=1.2"},
    {again<SIP_Private_Alias>, "P-Alias: 2, 5,Alice", "2,5,Alice"},
    {again<SIP_Private_Alias>, "P-Alias: 2,10,Doe, Alice", "2,10,Doe, Alice"},
    {again<SIP_Reason>, "Reason: SIP;cause=200, Q.850;cause=16, Q.850;cause=17",
     R"(Q.850;cause=16;text="Normal call clearing")"},
    {again<SIP_Reason>, "Reason: sip;cause=1,preemption;cause=2,other;cause=9,Q.850;text=x",
     "Preemption;cause=9"},
    {again<SIP_Priority>, "Priority: URGENT", "urgent"},
    {again<SIP_Priority>, "Priority: soon", ""},
    {again<SIP_Alert_Info>, "Alert-Info: <a>;info=i;x=y, <b>;call-type=t",
     "<a>;call-type=t;info=i"},
    {again<SIP_Call_Info>, "Call-Info: <a;b>; 2;3;4;5;6;7;8;9", "<a;b>;2;3;4;5;6;7;8"},
    {again<SIP_Answer_Mode>, "Answer-Mode: auto;require", "Auto"},
    {again<SIP_Answer_Mode>, "Answer-Mode: automatic", "Manual"},
    {again<SIP_User_To_User>, "User-to-User: 0aFf;encoding=hex", "0aFf"},
    {again<SIP_Sig_Options>, "P-Sig-Options: overlap-dialing, x", "Overlap-Dialing"},
    {again<SIP_Sig_Options>, "P-Sig-Options: x", "Sending-Complete"},
    {again<SIP_Confidential_Access_Level>, "Confidential-Access-Level: 4;mode=F;ref=2;rmode=v;x",
     "4;mode=fixed;ref=2;rmode=variable;x"},
    {again<SIP_Confidential_Access_Level>, "Confidential-Access-Level: 4;ref=2;mode=f;rmode=f",
     "4;mode=variable;ref=0;rmode=fixed"},
    {again<SIP_Security_Client>, "Security-Client: tls;q=0.2, digest;q=0.1", "digest;q=0.1"},
    {again<SIP_Security_Client>, "Security-Client: digest;q=0.500", "digest;q=0.500"},
    {again<SIP_Security_Client>, "Security-Client: digest;d-alg=md5", "digest;q=1.0"},
    {again<SIP_Security_Client>, "Security-Client: digest;q=2.0", ""},
    {again<SIP_Security_Client>, "Security-Client: digest;q=4294968.0", ""}, // overflows to 0.704
    {again<SIP_Authorization, sip_challenger::server>,
     R"(Authorization: digest Username = "a,b", uri="sip:h", nonce="n=", response=r, cnonce=c)",
     R"(Digest username="a,b",realm="",nonce="n=",response="r",uri="sip:h",algorithm=MD5)"},
    {again<SIP_Authorization, sip_challenger::server>, "Authorization: Basic username=a",
     R"(Digest username="",realm="",nonce="",response="",uri="",algorithm=MD5)"},
    {again<SIP_Authorization, sip_challenger::proxy>,
     "Proxy-Authorization: NTLM qop=auth,realm=r,opaque=o",
     R"(NTLM qop=auth,realm="r",targetname="",version="",opaque="o")"},
    {again<SIP_Authorization, sip_challenger::server>, "Authorization: Kerberos qop=auth",
     R"(Kerberos qop=auth,realm="",targetname="",gssapi-data="",version="")"},
    {again<SIP_Digest_Authenticate>,
     R"(WWW-Authenticate: Digest stale=TRUE,qop="auth,auth-int",opaque=o,nonce=n,realm=r)",
     R"(Digest realm="r",nonce="n",opaque="o",qop="auth,auth-int",stale=true,algorithm=MD5)"},
    {again<SIP_Digest_Authenticate>,
     "WWW-Authenticate: Digest realm=r,nonce=a,algorithm=SHA-256\n"
     "WWW-Authenticate: Digest realm=r,nonce=b,algorithm=md5",
     R"(Digest realm="r",nonce="b",algorithm=MD5)"},
    {again<SIP_NTLM_Authenticate>, R"(WWW-Authenticate: NTLM realm="r", targetname="t", version=3)",
     R"(NTLM realm="r",targetname="t",version=3)"},
};

TEST(sip_headers, are_read_and_written_again) {
    for (const reading& r : readings)
        EXPECT_EQ(r.read_and_write(with_headers(r.lines)), r.written) << r.lines;
}

// If a value is incomplete, the missing part must not come from other memory, and no additional
// line may appear.
TEST(sip_headers, survive_values_truncated_at_every_byte) {
    for (const reading& r : readings) {
        const std::string_view lines = r.lines;
        for (size_t length = 1; length < lines.size(); ++length) {
            const std::string written = r.read_and_write(with_headers(lines.substr(0, length)));
            EXPECT_EQ(written.find_first_of("\r\n\0"s), written.npos) << lines.substr(0, length);
        }
    }
}

TEST(sip_headers, limit_hostile_values) {
    for (const char* piece : {"\"", "<", ">", "(", "[", ";", ",", "=", "\\", "a;", "a,", "9 "}) {
        std::string value;
        while (value.size() < 3000)
            value += piece;
        for (const reading& r : readings) {
            const std::string line = std::string(sip_first_token(r.lines, ":")) + ": " + value;
            const size_t limit = line.starts_with("i:") ? value.size() : sip_header_limit;
            EXPECT_LE(r.read_and_write(with_headers(line + "\n" + line)).size(), limit)
                << r.lines << " " << piece;
        }
    }
}

TEST(sip_headers, are_built_from_values) {
    using enum sip_option_tag;
    const auto expect = [](const SIP_Generic_Parameter& header, std::string_view line) {
        EXPECT_EQ(sip_header_name(header.get_header_index()) + ": "s + header.encode(), line);
    };
    expect(SIP_Expires(0), "Expires: 0");
    expect(SIP_CSeq(7, sip_method::bye), "CSeq: 7 BYE");
    expect(SIP_RAck(1, 2, sip_method::invite), "RAck: 1 2 INVITE");
    expect(SIP_Via({.transport = "UDP", .host = "h", .port = 5060, .branch = "b"}),
           "Via: SIP/2.0/UDP h:5060;branch=b;rport");
    expect(SIP_Via({.transport = "TLS", .host = "h", .alias = true}),
           "Via: SIP/2.0/TLS h:0;rport;alias");
    expect(SIP_Contact("<sip:a>", {.tag = "t", .transport = "tcp", .methods = "BYE", .q = "0.5"}),
           "Contact: <sip:a>;tag=t;transport=tcp;methods=BYE;q=0.5");
    expect(SIP_Contact("sip:a", {.expires = 60, .instance = "<urn:x>", .fax = "f", .model = "7"}),
           R"(Contact: <sip:a>;expires=60;+sip.instance="<urn:x>";+sip.fax="f")"
           R"(;+u.sip!model.ccm.cisco.com="7")");
    expect(SIP_Accept({sip_content_type::multipart_alternative, sip_content_type::sdp}),
           "Accept: application/sdp, multipart/alternative");
    expect(SIP_Require({com_microsoft_autoextend, timer, rel100}),
           "Require: 100rel,timer,com.microsoft.autoextend");
    expect(SIP_Event(sip_event_package::refer, "3"), "Event: refer;id=3");
    expect(SIP_Subscription_State("terminated", "timeout"),
           "Subscription-State: terminated;reason=timeout");
    expect(SIP_Refer_To("\"C\" <sip:c@h>", SIP_Replaces("c@h", "t", "f").encode()),
           lib_string("Refer-To: <sip:c@h?Replaces=%E>", "c@h;to-tag=t;from-tag=f"));
    expect(SIP_Referred_By("A <sip:a@h>"), "Referred-By: A <sip:a@h>");
    expect(SIP_Session_Expires(90, {}), "Session-Expires: 90");
    expect(SIP_Diversion("<sip:a>", sip_diversion_reason::no_answer),
           "Diversion: <sip:a>;reason=no-answer");
    expect(SIP_History_Info("<sip:a>", 0, "1"), "History-Info: <sip:a>;index=1");
    for (const auto& [reason, cause] : {std::pair{1, 302}, {2, 486}, {3, 480}, {9, 302}})
        expect(SIP_History_Info("\">\" <sip:a>", reason, "2"),
               lib_string("History-Info: \">\" <sip:a?Reason=%E%u>;index=2", "SIP;cause=", cause));
    expect(SIP_Reason(sip_reason_protocol::sip, 200, "a=b"),
           R"(Reason: SIP;cause=200;text="Call completed elsewhere";a=b)");
    expect(SIP_User_To_User("\x04\xab"), "User-to-User: 04ab;encoding=hex");
    expect(SIP_Call_Source(SIP_Call_Source::ms_rtc), "Ms-Call-Source: ms-rtc");
    expect(SIP_Security_Server({.digest = 2000, .tls = 5}), "Security-Server: digest;q=1.0");
    expect(SIP_Digest_Authenticate(sip_challenger::proxy,
                                   {.realm = "r", .domain = "d", .nonce = "n", .qop = "auth"}),
           R"(Proxy-Authenticate: Digest realm="r",nonce="n",domain="sip:d",qop="auth")"
           ",algorithm=MD5");
    expect(SIP_Authorization(sip_challenger::proxy, {.username = "u",
                                                     .cnonce = "c",
                                                     .response = "x",
                                                     .uri = "sip:h",
                                                     .qop = "auth",
                                                     .nc = "00000001",
                                                     .realm = "r",
                                                     .nonce = "n",
                                                     .opaque = "o"}),
           R"(Proxy-Authorization: Digest username="u",realm="r",nonce="n",response="x")"
           R"(,uri="sip:h",qop=auth,cnonce="c",nc=00000001,opaque="o",algorithm=MD5)");
}

TEST(sip_headers, truncate_long_texts_and_lists) {
    const std::string long_text(600, 'a');
    EXPECT_EQ(SIP_From(with_headers("f: " + long_text + ";tag=1")).encode().size(), 511u);
    EXPECT_EQ(SIP_Call_ID(with_headers("i: " + long_text)).text, long_text);
    EXPECT_EQ(SIP_CSeq(with_headers("CSeq: 1 " + long_text)).encode().size(), 63u);

    const SIP_Replaces replaces(long_text.substr(0, 500), long_text, "f");
    EXPECT_EQ(replaces.to_tag.size(), 10u);
    EXPECT_EQ(replaces.from_tag, "");

    EXPECT_EQ(SIP_Accept(sip_content_type_set::from_mask(~0ull)).types.size(), 8u);
    EXPECT_EQ(SIP_Supported(sip_option_tag_set::from_mask(~0ull)).list.size(), 16u);
    EXPECT_TRUE(SIP_User_To_User(long_text).text.ends_with("61;encoding=hex"));
    EXPECT_EQ(SIP_User_To_User(long_text).get_data().size(), 249u);
}

TEST(sip_headers, request_line_and_sequence_numbers) {
    const with_headers prack("CSeq: 8\tPRACK\nRAck: 5 7 INVITE\nExpires: 0", "PRACK TEL:1 SIP/2.0");
    EXPECT_EQ(SIP_Request_Method(prack).method, sip_method::prack);
    EXPECT_EQ(SIP_Request_URI(prack.message).scheme(), sip_scheme::tel);
    EXPECT_EQ(SIP_Request_URI("sips:a").scheme(), sip_scheme::sips);
    EXPECT_EQ(SIP_Request_URI("http:a").scheme(), sip_scheme::sip);
    const SIP_CSeq cseq(prack);
    EXPECT_EQ(std::tuple(cseq.number, cseq.method), std::tuple(8u, sip_method::prack));
    const SIP_RAck rack(prack);
    EXPECT_EQ(std::tuple(rack.rseq, rack.cseq, rack.method),
              std::tuple(5u, 7u, sip_method::invite));
    EXPECT_EQ(SIP_Expires(prack).value_or(9), 0u);
    EXPECT_EQ(SIP_Min_Expires(prack).value_or(9), 9u);
}

TEST(sip_headers, to_reads_the_added_tag) {
    with_headers request("To: sip:b@h");
    request.message.add_to_tag(7);
    EXPECT_EQ(SIP_To(request).tag, "7");
}

TEST(sip_headers, via_has_the_fields_of_the_first_hop) {
    const with_headers request("v: SIP/2.0/TLS host:5061;branch=z1;rport=5062;received=192.0.2.1,"
                               " SIP/2.0/UDP b;branch=z2;alias\n"
                               "v: SIP/2.0/UDP [2001:db8::1];rport;alias\n"
                               "v: SIP/2.0/UDP h:70596;rport=70596");
    const SIP_Via first(request), second(request, 1), third(request, 2);
    EXPECT_EQ(first.transport + " " + first.host + " " + first.branch, "TLS host z1");
    EXPECT_EQ(first.port_or(5060), 5061);
    EXPECT_EQ(first.rport, 5062);
    EXPECT_EQ(first.received, ip_addr::v4(192, 0, 2, 1));
    EXPECT_FALSE(first.alias);

    EXPECT_EQ(second.host, "[2001:db8::1]");
    EXPECT_EQ(second.port_or(5060), 5060);
    EXPECT_EQ(second.received, ip_addr());
    EXPECT_TRUE(second.alias);

    EXPECT_EQ(third.port_or(1), 1);
    EXPECT_EQ(third.rport, 0);
}

TEST(sip_headers, contacts_and_their_parameters) {
    const with_headers request(R"(m: "A, B" <sip:a@h;x=1>;Expires=60;ob, <sip:b@h>;q=0.5)"
                               "\nm: *");
    const SIP_Contact second(request, 0, 1);
    EXPECT_EQ(second.address, "<sip:b@h>");
    EXPECT_EQ(second.get_expires(9), 9u);
    EXPECT_EQ(SIP_Contact(request, 0, 2).address, "");

    const std::vector<SIP_Contact> all = SIP_Contact::all(request);
    ASSERT_EQ(all.size(), 3u);
    EXPECT_EQ(all[0].get_expires(9), 60u);
    EXPECT_TRUE(all[0].has_param("ob"));
    EXPECT_FALSE(all[0].has_param("x"));
    EXPECT_EQ(all[1].get_q(), 500u);
    EXPECT_EQ(all[2].address, "*");

    const with_headers many("m: <sip:a@h>;x=" + std::string(600, 'x') + ", <sip:b@h>;expires=60");
    EXPECT_EQ(SIP_Contact::all(many).back().get_expires(9), 60u);

    const std::pair<const char*, unsigned> values[] = {
        {"1", 1000}, {"1.000", 1000}, {"0.1239", 123}, {"0.", 0}, {"0", 0},
        {"10", 0},   {"x.5", 0},      {"0.5x5", 500},  {"", 0}};
    for (const auto& [q, thousandths] : values)
        EXPECT_EQ(SIP_Contact("sip:a", {.q = q}).get_q(), thousandths) << q;
}

TEST(sip_headers, state_the_capabilities_of_a_peer) {
    const with_headers request("Supported: 100rel, timer,foo\nk: replaces\nAllow: notify, INFO\n"
                               "u: Registration,x\nAccept: text/plain\nUser-Agent: a/1/2 b");
    EXPECT_EQ(SIP_Supported(request).tags.mask(), 0x45u);
    EXPECT_TRUE(SIP_Require(request).tags.empty());
    EXPECT_TRUE(SIP_Allow(request).has_method(sip_method::info));
    EXPECT_FALSE(SIP_Allow(request).has_method(sip_method::notify));
    EXPECT_TRUE(SIP_Allow_Events(request).contains("reg"));
    EXPECT_EQ(SIP_Allow_Events(request).get_mask().mask(), 1u << 11 | 1u << 24);
    EXPECT_TRUE(SIP_Accept(request).has_type(sip_content_type::text_plain));
    EXPECT_FALSE(SIP_Accept(request).has_type(sip_content_type::sdp));
    EXPECT_EQ(SIP_User_Agent(request).products.at(0).version, "1/2");
}

TEST(sip_headers, can_have_fields_that_are_never_written) {
    const with_headers request(R"(o: kpml;call-id="c@h";local-tag=l;remote-tag=r;purpose=p)"
                               "\nReplaces: c;early-only\n"
                               "Alert-Info: <urn:alert:service:call-waiting>\n"
                               R"(Reason: SIP;cause=200;ms-acceptedby="sip:c@h")");
    const SIP_Event kpml(request);
    EXPECT_EQ(kpml.call_id + kpml.local_tag + kpml.remote_tag + kpml.purpose + kpml.id, "c@hlrp");
    EXPECT_TRUE(SIP_Replaces(request).early_only);
    EXPECT_FALSE(SIP_Replaces("early-only;to-tag=1").early_only);
    EXPECT_EQ(SIP_Alert_Info(request).service, "call-waiting>");
    const SIP_Reason reason(request);
    EXPECT_EQ(reason.accepted_by, "sip:c@h");
    EXPECT_EQ(reason.get_sip_cause(), 200u);
    EXPECT_EQ(reason.get_q850_cause(), 0u);
}

TEST(sip_headers, privacy_can_be_requested) {
    const std::pair<const char*, bool> cases[] = {
        {"Subject: x", false},
        {"Privacy: id", true},
        {"Privacy: NONE", false},
        {"Privacy: off", false},
        {"Remote-Party-ID: <sip:a>", false},
        {"Remote-Party-ID: <sip:a>;privacy=Off", false},
        {"Remote-Party-ID: <sip:a>;privacy=name", true},
    };
    for (const auto& [line, expected] : cases) {
        const with_headers request(line);
        EXPECT_EQ(SIP_Privacy(request).is_private() || SIP_Remote_Party_ID(request).is_private(),
                  expected)
            << line;
    }
}

TEST(sip_headers, history_is_sorted_in_one_pass) {
    const SIP_History_Info history(
        with_headers("History-Info: <c>;index=3,<b>;index=2\n"
                     "History-Info: <a>;index=1,<d>;index=3.1,<e>;index=0"));
    std::string order;
    for (const auto& entry : history.entries)
        order += entry.address;
    EXPECT_EQ(order, "<b><a><c><d>");
}

TEST(sip_headers, user_data_ends_at_the_first_invalid_pair) {
    const SIP_User_To_User header(with_headers("User-to-User: 4a4B4c4;encoding=hex").message);
    EXPECT_EQ(header.get_data(), octets("JKL", 3));
    EXPECT_EQ(header.get_data(2), octets("JK", 2));
    EXPECT_FALSE(SIP_User_To_User(with_headers("Subject: x").message).get_data());
}

TEST(sip_headers, aliases_become_a_list_and_can_be_restored) {
    const packet list = SIP_Private_Alias::get_alias_list(
        with_headers("P-Alias: 0,60000,12\nP-Alias: 7,2,345\nP-Alias: 0,0,6\nP-Alias: 0,4\n"
                     "P-Alias: 1,1,J%C3%B6+K\nP-Alias: 2,1,Zoë"));
    EXPECT_EQ(alias_list_get(list, 3)->value, "Z\0o\0\xeb\0"s);
    std::string written;
    for (const SIP_Private_Alias& alias : SIP_Private_Alias::from_alias_list(list))
        written += alias.encode() + "|";
    EXPECT_EQ(written, "0,2,12|0,2,34|2,5,Jö K|2,4,Zoë|");
    EXPECT_FALSE(SIP_Private_Alias::get_alias_list(with_headers("P-Alias: 0,0,6")));
}

TEST(sip_headers, each_scheme_gets_only_its_own_challenge) {
    const std::string nonce(700, 'n');
    const with_headers response("WWW-Authenticate: Digest realm=server\n"
                                "Proxy-Authenticate: NTLM realm=one,gssapi-data=\"TlRMTQA=\"\n"
                                "Proxy-Authenticate: Digest realm=two,nonce=" +
                                    nonce,
                                "SIP/2.0 407 Who");
    const SIP_Digest_Authenticate digest(response);
    EXPECT_EQ(digest.realm, "two");
    EXPECT_EQ(digest.nonce, nonce);
    EXPECT_HAS(SIP_Authorization(digest.challenger, {.nonce = digest.nonce}).encode(), nonce);

    const SIP_NTLM_Authenticate ntlm(response);
    EXPECT_TRUE(ntlm.present);
    EXPECT_EQ(ntlm.decoded_data, "NTLM\0"s);
    EXPECT_EQ(ntlm.version, 0u);
    EXPECT_FALSE(SIP_NTLM_Authenticate(response, sip_challenger::server).present);
}

} // namespace
