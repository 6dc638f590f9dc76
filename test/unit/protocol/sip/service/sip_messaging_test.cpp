// Requests without media: MESSAGE, OPTIONS and remote call control.
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_registrar_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

std::string shown(const sig_party& party) {
    return std::string(party.number.digits()) + party.name.utf8();
}

const sip_extra typing =
    typed("application/im-iscomposing+xml", "<isComposing><state>Active</state></isComposing>");

TEST(sip_instant_message, a_text_is_offered_as_a_control_call) {
    const struct {
        sip_extra message;
        std::string offered; // from, to, priority, kind and text
    } cases[] = {
        {typed("text/plain", "hi", "Priority: urgent\r\n"), "100 200 3 0 hi"},
        {typed("text/html;charset=iso-8859-1", "\xe9"), "100 200 0 1 \xc3\xa9"},
        {typed("text/xml", "<a/>", "P-Asserted-Identity: <sip:ben@h>\r\n"), "ben 200 0 2 <a/>"},
        {typed("text/plain", std::string(1000, 'x')), "100 200 0 0 " + std::string(1000, 'x')},
        {typed("message/cpim", "from: <sip:anna@h>\r\nno colon\r\nTo:<sip:7@h>\r\n"
                               "Content-Type: text/html;charset=ISO-8859-1\r\n\r\n\xe9"),
         "anna 7 0 1 \xc3\xa9"},
        {typed("message/cpim", "Subject: s\r\n\r\nhi"), "100 200 0 0 hi"},
    };
    for (const auto& c : cases) {
        sip_gateway_rig rig;
        rig.request("MESSAGE", c.message);
        EXPECT_EQ(rig.sent(), "100");
        ASSERT_EQ(rig.listener.received(), "SIG_SETUP(FTY_TARVELONICS_MESSAGE)") << c.offered;
        const auto& m = rig.listener.last<fty_event_tarvelonics_message>();
        EXPECT_EQ(lib_string("%s %s %u %u ", shown(m.from), shown(m.to), m.priority, m.kind) +
                      m.data.str(),
                  c.offered);
    }
}

TEST(sip_instant_message, is_answered_after_the_call_layer_has_accepted_or_refused_it) {
    sip_gateway_rig rig;
    rig.peer.own = "\"Anna\" " + rig.peer.own;
    rig.request("MESSAGE", typed("text/plain", "hi", "Privacy: id\r\n"));
    EXPECT_EQ(rig.listener.last<fty_event_name_identification>().name, "Anna");
    EXPECT_TRUE(rig.listener.last<sig_event_setup>().cgpn.is_restricted());
    app_call& app = rig.accept();
    app.send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    EXPECT_EQ(rig.sent(), "100 200");

    rig.request("MESSAGE", typed("text/plain", "hi"));
    rig.accept().send(sig_event_disc{.cause = cause_ie::of(cause_user_busy)});
    EXPECT_EQ(rig.sent(), "100 486");
}

TEST(sip_instant_message, without_a_text_is_answered_immediately) {
    const std::pair<sip_extra, const char*> cases[] = {
        {{}, "200"},
        {typing, "200"},
        {typed("message/cpim", "From: <sip:anna@h>\r"), "200"},
        {typed("image/png", "x"), "415"},
        {typed("message/cpim", "Content-Type: image/png\r\n\r\nx"), "415"},
    };
    sip_gateway_rig rig;
    for (const auto& [message, answer] : cases) {
        rig.request("MESSAGE", message);
        EXPECT_EQ(rig.sent() + rig.listener.received(), answer) << message.body;
        EXPECT_EQ(sip_registrar_rig::endpoints(), 0u);
    }
}

TEST(sip_instant_message, within_a_call_is_a_facility_of_that_call) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    const auto received = [&](const sip_extra& message) {
        rig.request("MESSAGE", message);
        const auto& m = app.last<fty_event_im_message>();
        return lib_string("%s %s/%s/%s/%s/%u", rig.sent(), m.sender, m.subject.view(),
                          m.participants.view(), m.message.view(), m.typing);
    };
    EXPECT_EQ(received(typing), "200 100////1");
    EXPECT_EQ(
        received(typed("message/cpim", "From: <sip:al@h>\r\nSubject:  s\r\nParticipants: p\r\n"
                                       "\r\nhi")),
        "200 al/s/p/hi/0");
    EXPECT_EQ(received(typed("message/cpim", "From: <sip:al@h>\r\n\r\n"
                                             "Content-Type: text/plain; charset=utf-8\r\n\r\nhi")),
              "200 al///hi/0");
}

TEST(sip_instant_message, from_an_unknown_sender_is_refused_depending_on_the_port) {
    const auto answer = [](sip_rig& rig, const std::string& headers) {
        rig.peer = phone_of("100", ip_addr::v4(192, 0, 2, 1));
        rig.request("MESSAGE", typed("text/plain", "hi", headers));
        EXPECT_EQ(sip_registrar_rig::endpoints(), 0u);
        return rig.sent();
    };
    for (const std::string headers : {"", "Proxy-Authorization: Digest username=\"100\"\r\n"}) {
        sip_registrar_rig rig;
        EXPECT_EQ(answer(rig, headers), headers.empty() ? "407" : "403");
    }
    sip_rig rig;
    rig.add_interface({.addr = rig.peer.addr.addr, .mask = rig.net.mask});
    EXPECT_EQ(answer(rig, ""), "404");
}

TEST(sip_options, a_phone_queries_media_and_exchanges_data_with_the_call_layer) {
    sip_registrar_rig rig;
    rig.admit_with_password(7); // the phone needs no password at its registered address
    std::ignore = rig.user.received();
    const std::string accept = "Accept: application/sdp\r\n";
    const struct {
        sip_extra request;
        std::string body, received;
    } cases[] = {
        {{}, "", ""},
        {{accept}, "v=0\r\nm=audio 0 RTP/AVP 8 0\r\n", ""},
        {typed("tarvelonics/data", "up"), "", ""},
        {typed("tarvelonics/data;cmd=12", "up", accept), "", "RAS_TARVELONICS_DATA"},
    };
    for (const auto& c : cases) {
        rig.request("OPTIONS", c.request);
        ASSERT_EQ(rig.sent(), "200");
        EXPECT_EQ(rig.last("200").body(), c.body);
        ASSERT_EQ(rig.user.received(), c.received);
    }
    const auto& data = rig.user.last<ras_event_tarvelonics_data>();
    EXPECT_EQ(lib_string("%u %u %s", data.reference, data.cmd, data.data.str()), "7 12 up");

    for (const context_t handle : {8, 7})
        rig.gatekeeper.send(ras_event_tarvelonics_data{handle, packet("down"), 13});
    ASSERT_EQ(rig.sent(), "OPTIONS");
    const sip_sent options = rig.last("OPTIONS");
    EXPECT_EQ(options.line(), "OPTIONS sip:100@10.0.0.9 SIP/2.0");
    EXPECT_EQ(options.header("Content-Type") + " " + options.body(),
              "tarvelonics/data;cmd=\"13\" down");

    std::ignore = rig.gatekeeper.received();
    // SIP has no such message, so the event is ignored.
    rig.gatekeeper.send(ras_event_non_standard_info{7, octets("?")});
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_NON_STANDARD_INFO");
}

std::string remote_control(const std::string& kind, const std::string& inside) {
    sip_peer call_manager{.call_id =
                              "cc" + kind + std::to_string(std::hash<std::string>()(inside))};
    return call_manager.request("REFER", typed("application/x-cisco-remotecc-request+xml",
                                               "<x-cisco-remotecc-request><" + kind + ">" + inside +
                                                   "</" + kind + "></x-cisco-remotecc-request>",
                                               "Refer-To: cid:1@h\r\nContent-ID: <1@h>\r\n"));
}

TEST(sip_remote_control, each_request_becomes_its_facility) {
    const struct {
        std::string kind, inside, facility;
    } cases[] = {
        {"playtonereq", "<tonetype>t</tonetype><direction>d</direction>", "0 t d 0 0"},
        {"initiatecallreq",
         "<dialstring>1</dialstring><globalcallid>g</globalcallid><linenumber>2</linenumber>",
         "1 1 g 2 0"},
        {"softkeyeventmsg",
         "<softkeyevent>e</softkeyevent><linenumber>2</linenumber>"
         "<userdata>u</userdata><softkeyid>3</softkeyid>",
         "2 e u 2 3"},
        {"holdretrievereq", "", "3   0 0"},
        {"holdreversionreq", "<revertinterval>5</revertinterval>", "4   5 0"},
        {"datapassthroughreq", "", "5   0 0"},
        {"statuslineupdatereq",
         "<action>a</action><statustext>s</statustext><displaytimeout>3</displaytimeout>"
         "<priority>4</priority>",
         "6 a s 3 4"},
        {"cfwdallupdate",
         "<linenumber>2</linenumber><fwdaddress>9</fwdaddress><tovoicemail>on</tovoicemail>",
         "7  9 2 1"},
        {"hlogupdate", "<status>on</status>", "8   1 0"},
        {"dndupdate", "", ""},
    };
    for (const auto& c : cases) {
        sip_gateway_rig rig;
        rig.receive(remote_control(c.kind, c.inside));
        EXPECT_EQ(rig.sent(), "200");
        std::string offered;
        if (!rig.listener.received().empty()) {
            const auto& f = rig.listener.last<fty_event_cisco_remotecc_request>();
            offered = lib_string("%u %s %s %u %u", f.kind, f.text1.view(), f.text2.view(),
                                 f.number1, f.number2);
        }
        EXPECT_EQ(offered, c.facility) << c.kind;
        EXPECT_EQ(sip_registrar_rig::endpoints(), !offered.empty());
    }
}

TEST(sip_remote_control, a_request_finds_its_call_by_the_tags_in_either_role) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    const std::string own_tag = rig.last("200").tag("To");
    const auto retrieve = [&](const std::string& local, const std::string& remote) {
        rig.receive(remote_control("holdretrievereq", "<dialogid><callid>c1</callid><localtag>" +
                                                          local + "</localtag><remotetag>" +
                                                          remote + "</remotetag></dialogid>"));
        return app.received();
    };
    EXPECT_EQ(retrieve(own_tag, "p"), "SIG_FACILITY(FTY_CISCO_REMOTECC_REQUEST)");
    EXPECT_EQ(retrieve("x", "y"), "");
    app.send_facility(fty_event_remote_hold{});
    std::ignore = app.received();
    EXPECT_EQ(retrieve("p", own_tag), "SIG_FACILITY(FTY_TARVELONICS_REMOTE_CONTROL)");
}

TEST(sip_remote_control, some_soft_keys_go_to_the_call_manager) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    for (const char* key : {"Conference", "park", "Redial", "Park"})
        app.send_facility(fty_event_cisco_remotecc_request{2, key, "u", 1, 4});
    ASSERT_EQ(rig.sent(), "REFER");
    const sip_sent refer = rig.last("REFER");
    EXPECT_EQ(refer.line(), "REFER sip:10.0.0.9 SIP/2.0");
    EXPECT_EQ(refer.header("From"), "<sip:10.0.0.1>;tag=12345");
    EXPECT_EQ(refer.header("Require"), "norefersub");
    EXPECT_EQ(refer.header("Content-ID"), "<1234567890@10.0.0.1>");
    for (const char* part : {"<softkeyevent>Park<", "<callid>c1<", "<remotetag>p<", "<userdata>u<"})
        EXPECT_HAS(refer.body(), part);
}

} // namespace
} // namespace tarv_os
