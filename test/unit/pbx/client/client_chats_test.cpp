// Chats of clients, with their conferences and meetings.
#include "common/os/log_events.h"
#include "common/os/vars.h"
#include "common/pbx/client/calls/client_calls.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_im.h"
#include "common/pbx/watch/pbx_im_session.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/client/client_exchange.h"
#include "test/unit/rig/memory/memory_network.h"

namespace tarv_os {
namespace {

class pbx_client_chatting : public testing::Test, public client_rig {
protected:
    explicit pbx_client_chatting(const std::string& meetings =
                                     "/appshare-type static /appshare-url http://p.example/?a&b "
                                     "/appshare-audience-url http://a.example")
        : client_rig("/audioconf 7%r " + meetings) {}

    // Starts Anna's first chat, with Bob.
    void begin_chat() {
        anna.ask("im-add", {{"pseudo", ""}});
        invite("20");
        bob.ask("im-call-connect", {{"im", "0"}, {"id", "0"}});
        anna.updates(), bob.updates();
    }
    void invite(const char* number, const char* chat = "0") {
        anna.ask("im-call-initiate", {{"im", chat}, {"number", number}, {"name", ""}});
    }

    const pbx_phone annas_phone = add_account("anna", "10"), bobs_phone = add_account("bob", "20"),
                    carols_phone = add_account("carol", "30");
    pbx_client_app anna{*this, "anna"}, bob{*this, "bob"}, carol{*this, "carol"};
    const std::string at_login = anna.updates() + bob.updates() + carol.updates();
};

TEST_F(pbx_client_chatting, three_users_chat_through_one_of_them) {
    const struct {
        pbx_client_app& by;
        const char* message;
        pbx_client_app::argument_list arguments;
        const char *at_anna, *at_bob, *at_carol = "";
    } steps[] = {
        {anna,
         "im-add",
         {{"pseudo", "x"}},
         "<add-im id='0' pseudo='x' meeting-support='true' audioconf-support='true'/>",
         ""},
        {anna,
         "im-subject",
         {{"id", "0"}, {"text", "\"<&"}},
         "<update-im-subject id='0' sender='anna' subject='&quot;&lt;&amp;'/>",
         ""},
        {anna,
         "im-call-initiate",
         {{"im", "0"}, {"number", "20"}, {"name", ""}},
         "<add-im-call im='0' id='0' number='20' direction='outgoing'/>"
         "<update-im-call im='0' id='0' state='alerting' number='20' name='bob'/>",
         "<add-im id='0' meeting-support='true' audioconf-support='true'/>"
         "<add-im-call im='0' id='0' direction='incoming'/>"
         "<update-im-call im='0' id='0' state='alerting' number='10' name='anna'/>"
         "<update-im-subject id='0' sender='anna' subject='&quot;&lt;&amp;'/>"},
        {bob,
         "im-call-connect",
         {{"im", "0"}, {"id", "0"}},
         "<update-im-call im='0' id='0' state='connected' number='20' name='bob'/>"
         "<update-im id='0' state='up'/>",
         "<update-im-call im='0' id='0' state='connected' number='10' name='anna'/>"
         "<update-im id='0' state='up'/>"},
        {anna,
         "im-call-initiate",
         {{"im", "0"}, {"number", ""}, {"name", "carol"}},
         "<add-im-call im='0' id='1' name='carol' direction='outgoing'/>"
         "<update-im-call im='0' id='1' state='alerting' name='carol'/>",
         "",
         "<add-im id='0' meeting-support='true' audioconf-support='true'/>"
         "<add-im-call im='0' id='0' direction='incoming'/>"
         "<update-im-call im='0' id='0' state='alerting' number='10' name='anna'/>"
         "<update-im-subject id='0' sender='anna' subject='&quot;&lt;&amp;'/>"
         "<notify-im-typing-stopped id='0' sender='anna'/>"
         "<update-im-call-participants im='0' id='0'><participants>"
         "<ep display='bob' name='bob' number='20'/></participants></update-im-call-participants>"},
        {carol,
         "im-call-connect",
         {{"im", "0"}, {"id", "0"}},
         "<update-im-call im='0' id='1' state='connected' number='30' name='carol'/>",
         "<notify-im-typing-stopped id='0' sender='anna'/>"
         "<update-im-call-participants im='0' id='0'><participants>"
         "<ep display='carol' name='carol' number='30'/></participants>"
         "</update-im-call-participants>",
         "<update-im-call im='0' id='0' state='connected' number='10' name='anna'/>"
         "<update-im id='0' state='up'/>"},
        {bob,
         "im-send",
         {{"id", "0"}, {"text", "'/><remove-im id='0'/>"}},
         "<recv-im id='0' sender='bob' text='&apos;/&gt;&lt;remove-im id=&apos;0&apos;/&gt;'"
         " direction='incoming'/>",
         "<recv-im id='0' sender='bob' text='&apos;/&gt;&lt;remove-im id=&apos;0&apos;/&gt;'"
         " direction='outgoing'/>",
         "<recv-im id='0' sender='bob' text='&apos;/&gt;&lt;remove-im id=&apos;0&apos;/&gt;'"
         " direction='incoming'/>"},
        {carol,
         "im-typing",
         {{"id", "0"}},
         "<notify-im-typing id='0' sender='carol'/>",
         "<notify-im-typing id='0' sender='carol'/>"},
        {anna,
         "im-meeting",
         {{"id", "0"}},
         "<update-im-uc id='0' meeting-presenter='http://p.example/?a&amp;b'"
         " meeting-audience='http://a.example'/>",
         "<recv-im id='0' sender='anna' text='http://a.example' direction='incoming'/>",
         "<recv-im id='0' sender='anna' text='http://a.example' direction='incoming'/>"},
        {anna,
         "im-meeting",
         {{"id", "0"}},
         "<recv-im id='0' sender='anna' text='http://p.example/?a&amp;b' direction='outgoing'/>",
         "<recv-im id='0' sender='anna' text='http://a.example' direction='incoming'/>",
         "<recv-im id='0' sender='anna' text='http://a.example' direction='incoming'/>"},
        {bob,
         "im-remove",
         {{"id", "0"}},
         "<remove-im-call im='0' id='0'/>",
         "<remove-im-call im='0' id='0'/><remove-im id='0'/>",
         "<notify-im-typing-stopped id='0' sender='anna'/>"
         "<update-im-call-participants im='0' id='0'><participants/>"
         "</update-im-call-participants>"},
        {carol,
         "im-call-clear",
         {{"im", "0"}, {"id", "0"}},
         "<update-im id='0' state='down'/><remove-im-call im='0' id='1'/><remove-im id='0'/>",
         "",
         "<update-im id='0' state='down'/><remove-im-call im='0' id='0'/><remove-im id='0'/>"},
    };
    for (const auto& step : steps) {
        EXPECT_EQ(step.by.ask(step.message, step.arguments), "ok") << step.message;
        EXPECT_EQ(anna.updates(), step.at_anna) << step.message;
        EXPECT_EQ(bob.updates(), step.at_bob) << step.message;
        EXPECT_EQ(carol.updates(), step.at_carol) << step.message;
    }
}

TEST_F(pbx_client_chatting, messages_of_a_sip_phone_reach_the_other_participants) {
    const fake_call_ptr phone = bobs_phone.request("10", fty_event_im_setup{});
    anna.ask("im-call-connect", {{"im", "0"}, {"id", "0"}});
    invite("30");
    carol.ask("im-call-connect", {{"im", "0"}, {"id", "0"}});
    std::ignore = carol.updates();
    phone->send_facility(fty_event_im_message{.sender = "20", .message = "hi"});
    EXPECT_EQ(carol.updates(), "<recv-im id='0' sender='20' text='hi' direction='incoming'/>");
    phone->send_facility(fty_event_im_message{.sender = "The Director", .message = "go home"});
    EXPECT_EQ(carol.updates(), "");
    EXPECT_TRUE(anna.updates().ends_with(
        "<recv-im id='0' sender='bob (The Director)' text='go home' direction='incoming'/>"));
    phone->hang_up();
}

TEST_F(pbx_client_chatting, a_participant_who_declines_or_is_unknown_is_removed) {
    play(anna, {{"im-add",
                 {{"pseudo", ""}},
                 "<add-im id='0' meeting-support='true' audioconf-support='true'/>"},
                {"im-call-initiate",
                 {{"im", "0"}, {"number", "99"}, {"name", ""}},
                 "<add-im-call im='0' id='0' number='99' direction='outgoing'/>"
                 "<remove-im-call im='0' id='0'/><update-im id='0' state='down'/>"}});
    pbx_client_app bobs_laptop{*this, "bob"};
    std::ignore = bobs_laptop.updates();
    invite("20");
    std::ignore = bobs_laptop.updates();
    bobs_laptop.ask("im-call-clear", {{"im", "0"}, {"id", "0"}});
    EXPECT_EQ(bobs_laptop.updates(),
              "<remove-im-call im='0' id='0' cause='21'/><remove-im id='0'/>");
    std::ignore = bob.updates();
    invite("99");
    EXPECT_EQ(bob.updates(), "");
    std::ignore = anna.updates();
    bob.ask("im-call-clear", {{"im", "0"}, {"id", "0"}});
    EXPECT_EQ(anna.updates(), "<remove-im-call im='0' id='1' cause='21'/><remove-im id='0'/>");
}

TEST_F(pbx_client_chatting, participants_move_to_another_chat) {
    begin_chat();
    anna.ask("im-add", {{"pseudo", ""}});
    std::ignore = anna.updates();
    const auto join = [](const char* im, const char* id, const char* target, const char* updates) {
        return client_exchange{
            "im-call-join", {{"im", im}, {"id", id}, {"target", target}}, updates};
    };
    play(anna, {join("0", "0", "0", ""), join("0", "7", "1", ""), join("0", "0", "7", ""),
                join("0", "0", "1",
                     "<update-im id='0' state='down'/><remove-im-call im='0' id='0'/>"
                     "<remove-im id='0'/><add-im-call im='1' id='0' direction='outgoing'/>"
                     "<update-im-call im='1' id='0' state='connected' number='20' name='bob'/>"
                     "<update-im id='1' state='up'/>")});
    anna.ask("im-send", {{"id", "1"}, {"text", "here"}});
    EXPECT_EQ(bob.updates(), "<recv-im id='0' sender='anna' text='here' direction='incoming'/>");
}

TEST_F(pbx_client_chatting, participants_get_numbers_that_they_can_dial) {
    put_user("north", "7", {"<pseudo type='loc' esc='0'/>"});
    put_entry("bob", {{"node", "north"}});
    anna.ask("im-add", {{"pseudo", ""}});
    invite("720");
    bob.ask("im-call-connect", {{"im", "0"}, {"id", "0"}});
    invite("30");
    carol.ask("im-call-connect", {{"im", "0"}, {"id", "0"}});
    EXPECT_HAS(bob.updates(), "name='carol' number='030'/>");
    EXPECT_HAS(carol.updates(), "name='bob' number='720'/>");
}

TEST_F(pbx_client_chatting, a_conference_gets_a_number) {
    const pbx_phone room = add_phone("room", "703");
    begin_chat();
    const auto dialled = [&](const char* room) {
        anna.ask("im-audioconf", {{"id", "0"}, {"hw", "anna"}, {"reserve", room}});
        const fake_call_ptr order = annas_phone.call();
        if (!order)
            return std::string();
        order->answer();
        return std::string(order->last<fty_event_ct_initiate>().rerouting.digits());
    };
    // The dialled number ends in the number of seats, at most 99.
    EXPECT_EQ(dialled("7"), "707");
    EXPECT_EQ(dialled(""), ""); // the chat already calls a conference
    phones().open_calls().front()->hang_up();
    anna.ask("im-audioconf", {{"id", "0"}, {"hw", "none"}, {"reserve", ""}});
    EXPECT_EQ(dialled("120"), "799");
    phones().open_calls().front()->hang_up();
    std::ignore = anna.updates();

    EXPECT_EQ(dialled("0"), "703");
    const fake_call_ptr out = annas_phone.dial("703");
    std::ignore = anna.updates();
    room.call()->answer();
    EXPECT_EQ(anna.updates(), "<update-im-uc id='0' audioconf='tel:703'/>"
                              "<update-call id='0' state='connected' number='703' name='room'/>");
    EXPECT_EQ(bob.updates(), "<recv-im id='0' sender='anna' text='tel:703' direction='incoming'/>");
    EXPECT_EQ(dialled("7"), "707"); // the first conference has answered
}

TEST_F(pbx_client_chatting, a_conference_called_by_a_mobile_gets_a_number) {
    put_user("mob", "8", {"<pseudo type='mobility'/>"});
    const pbx_phone line = add_phone("line", "0", {"<user type='gw'/>"}),
                    room = add_phone("room", "703");
    user("anna").rewrite([](user_record& record) {
        record.forks = {{.target = {"0171"}, .mobility = "mob", .hw = "cell"}};
        return true;
    });
    begin_chat();
    anna.ask("im-audioconf", {{"id", "0"}, {"hw", "cell"}, {"reserve", ""}});
    line.call()->answer();
    room.call()->answer();
    EXPECT_EQ(bob.updates(), "<recv-im id='0' sender='anna' text='tel:703' direction='incoming'/>");
}

TEST_F(pbx_client_chatting, messages_of_a_peer_cannot_forge_updates) {
    struct peer final : pbx_im_session_ep {
        void im_state_changed(pbx_im_session&, im_state) override {}
        void im_recv(const fty_event_im_message&) override {}
    } app;
    pbx_im_session* chat = im_call(user("bob"), app, sig_party::from_text("10"));
    anna.ask("im-call-connect", {{"im", "0"}, {"id", "0"}});
    std::ignore = anna.updates();
    const std::pair<const char*, const char*> cases[] = {
        {"<p a='1'><q/>&lt;</p>", "<p a='1'><q/>&lt;</p>"},
        {"<p/></update-im-call-participants><remove-im id='0'/>", "<p/>"},
        {"<p>", ""},
        {"text", ""},
        {"<p><![CDATA[</p><remove-im/>]]></p>", ""},
    };
    for (const auto& [sent, content] : cases) {
        chat->send(app, {.sender = "bob", .participants = sent, .typing = true});
        serial_queue_run();
        const std::string head =
            "<notify-im-typing id='0' sender='bob'/><update-im-call-participants im='0' id='0'";
        EXPECT_EQ(anna.updates(),
                  *content ? head + ">" + content + "</update-im-call-participants>" : head + "/>");
    }
    chat->send(app, {.sender = "bob\1",
                     // Some of these characters aren't allowed in XML.
                     .message = "a\v\xc0\x80\xed\xa0\x80 \xc3\xa4"});
    serial_queue_run();
    EXPECT_EQ(anna.updates(),
              "<recv-im id='0' sender='bob' text='a \xc3\xa4' direction='incoming'/>");
    chat->leave(app);
}

TEST_F(pbx_client_chatting, only_the_word_open_opens_a_status) {
    for (const auto& [status, open] :
         {std::pair{"open", true}, {"Open", false}, {"open", true}, {"", false}}) {
        anna.ask("im-status-update", {{"status", status}});
        EXPECT_EQ(user("anna").im().is_open(), open) << status;
    }
}

struct pbx_client_outside_meeting : pbx_client_chatting {
    pbx_client_outside_meeting()
        : pbx_client_chatting("/appshare-type livemeeting /appshare-url http://m.example "
                              "/appshare-user u") {
        vars.create("PBX0", appshare_password_variable, -1, byte_view("secret"));
    }
};

TEST_F(pbx_client_outside_meeting, reports_why_a_meeting_failed) {
    begin_chat();
    log().forget();
    anna.ask("im-meeting", {{"id", "0"}});
    const std::string told = "Could not create meeting: Could not create HTTP client";
    EXPECT_EQ(anna.updates(),
              "<recv-im id='0' sender='ERROR' text='" + told + "' direction='incoming'/>");
    EXPECT_EQ(log().last<log_event_error>().message.view(), told);
}

TEST(pbx_client_meeting, is_created_at_an_outside_service_and_deleted_with_its_chat) {
    const auto centre = [](const std::string& reply) {
        return "<PlaceWareConfCenter>" + reply + "</PlaceWareConfCenter>";
    };
    const auto service = [](const std::string& content) {
        const std::string done =
            "<serv:response><serv:result>SUCCESS</serv:result></serv:response>";
        return "<serv:message><serv:header>" + done + done + "</serv:header><serv:body>" + content +
               "</serv:body></serv:message>";
    };
    const std::pair<const char*, std::string> asks_where{
        "GET /xml/4.0/GetPostingURLRequest ",
        centre("<GetPostingURLReply url='http://192.0.2.1:81/p'/>")};
    const struct {
        const char* options;
        // Each pair is a text that a request to the provider must contain, and the reply to that
        // request.
        std::vector<std::pair<const char*, std::string>> creation, deletion;
        const char *presenter, *audience; // how the URLs for the presenter and the audience end
    } cases[] = {
        {"/appshare-type livemeeting",
         {asks_where,
          {"<CreateMeetingRequest ", centre("<CreateMeetingReply><MeetingReply><OptionList>"
                                            "<StringOption name='mid' value='77'/>"
                                            "<StringOption name='audiencePassword' value='a'/>"
                                            "<StringOption name='presenterPassword' value='p'/>"
                                            "</OptionList></MeetingReply></CreateMeetingReply>")}},
         {asks_where, {"<DeleteMeetingRequest>", centre("<DeleteMeetingReply/>")}},
         "&amp;role=present&amp;pw=p",
         "&amp;role=attend&amp;pw=a"},
        {"/appshare-type webex /appshare-siteid 5",
         {{"<meetingPassword>m</meetingPassword>",
           service("<serv:bodyContent><meet:meetingKey>77</meet:meetingKey></serv:bodyContent>")},
          {".GethosturlMeeting\"><meetingKey>77<",
           service("<serv:bodyContent xsi:type='meet:getjoinurlMeetingResponse'>"
                   "<meet:joinMeetingURL>http://a.example/</meet:joinMeetingURL>"
                   "</serv:bodyContent>"
                   "<serv:bodyContent xsi:type='meet:gethosturlMeetingResponse'>"
                   "<meet:hostMeetingURL>http://p.example/</meet:hostMeetingURL>"
                   "</serv:bodyContent>")}},
         {{".DelMeeting\"><meetingKey>77<", service("")}},
         "http://p.example/",
         "http://a.example/"},
    };
    for (const auto& [options, creation, deletion, presenter, audience] : cases) {
        client_rig rig(lib_string(
            "%s /appshare-url http://192.0.2.1:81 /appshare-user u /appshare-pwd secret", options));
        rig.vars.create("PBX0", appshare_meeting_password_variable, -1, std::string_view("m"));
        memory_network net;
        memory_host& outside = net.add_host("OUTSIDE", ip_addr::v4(192, 0, 2, 1));
        net.add_host("BOX", ip_addr::v4(192, 0, 2, 2));
        const auto http = start_module<module_entity>("httpclient_cfg", "HTTP", "0 BOX");
        memory_peer provider(outside);
        provider.listen(81);
        const auto serve = [&](const auto& requests) {
            for (const auto& [part, reply] : requests) {
                EXPECT_HAS(provider.read(), part);
                provider.write(
                    lib_string("HTTP/1.1 200 OK\r\nContent-Length: %u\r\n\r\n", reply.size()) +
                    reply);
            }
        };

        rig.add_account("anna", "10"), rig.add_account("bob", "20");
        pbx_client_app anna(rig, "anna"), bob(rig, "bob");
        anna.ask("im-add", {{"pseudo", ""}});
        anna.ask("im-call-initiate", {{"im", "0"}, {"number", "20"}, {"name", ""}});
        bob.ask("im-call-connect", {{"im", "0"}, {"id", "0"}});
        anna.updates(), bob.updates();
        anna.ask("im-meeting", {{"id", "0"}});
        serve(creation);
        EXPECT_HAS(anna.updates(), lib_string("%s' meeting-audience='", presenter));
        EXPECT_HAS(bob.updates(), lib_string("%s' direction='incoming'/>", audience));
        anna.ask("im-remove", {{"id", "0"}});
        serve(deletion);
        EXPECT_TRUE(mem_client_count_is("pbx_client_im_meeting", 0));

        anna.ask("im-add", {{"pseudo", ""}}); // the chat ends before its meeting exists
        anna.ask("im-meeting", {{"id", "1"}});
        anna.ask("im-remove", {{"id", "1"}});
        serve(creation), serve(deletion);
        EXPECT_TRUE(mem_client_count_is("pbx_client_im_meeting", 0));
    }
}

} // namespace
} // namespace tarv_os
