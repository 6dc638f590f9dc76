// The providers of application sharing. The test plays the service on the Internet.
#include "common/os/debug.h"
#include "common/pbx/appshare/livemeeting_client.h"
#include "common/pbx/appshare/static_meeting_client.h"
#include "common/pbx/appshare/webex_client.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/http/web_rig.h"
#include "test/unit/rig/call_layer.h"
#include "test/unit/rig/stack_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

std::string meeting_outcome(const appshare_event_create_result& result) {
    const auto& [meeting, code, value] = result;
    return meeting ? lib_string("%s %s", meeting->presenter_url().view(),
                                meeting->attendee_url().view())
                   : appshare_error_text(code, value).c_str();
}

struct meeting_service final : httpclient_provider {
    meeting_service() : httpclient_provider("HTTP") { the_httpclient_provider = this; }
    ~meeting_service() override {
        client.reset();
        EXPECT_FALSE(session);
    }

    httpclient_ptr create_httpclient(httpclient&, const char*) override { return nullptr; }
    serial* create_httpclient_session(serial& of, const char* name) override {
        if (!sessions_left--)
            return nullptr;
        session = std::make_unique<event_recorder<>>(name);
        session->partner = &of;
        return session.get();
    }
    void delete_httpclient_session(serial* ended) override {
        EXPECT_EQ(ended, session.get());
        session.reset();
    }

    template <class Client, class... Values>
    void start(Values... values) {
        client = std::make_unique<Client>(user, values...);
        user.partner = client.get();
    }
    void create() { user.send(appshare_event_create{.name = "m 1", .title = "A & B"}); }
    // Answers the waiting HTTP request in two pieces. Returns the request as "METHOD URL BODY".
    std::string reply(const std::string& body, int status = 200) {
        if (!session)
            return "no request";
        const httpclient_event_request asked = session->last<httpclient_event_request>();
        EXPECT_EQ(asked.content_length, asked.body.length());
        session->send(httpclient_event_status{.status = status, .header_complete = true});
        for (const std::string& piece :
             {body.substr(0, body.size() / 2), body.substr(body.size() / 2)})
            session->send(httpclient_event_recv_result{packet(piece)});
        session->send(httpclient_event_recv_result{});
        EXPECT_EQ(session->received(),
                  "HTTPCLIENT_REQUEST HTTPCLIENT_RECV HTTPCLIENT_RECV HTTPCLIENT_CLOSE");
        session->send(httpclient_event_close_result{});
        return lib_string("%s %s %s", httpclient_method_name(asked.method), asked.url.view(),
                          asked.body.str());
    }
    const appshare_event_create_result& result() {
        return user.last<appshare_event_create_result>();
    }
    std::string outcome() { return meeting_outcome(result()); }

    stack_kernel kernel;
    event_recorder<> user;
    std::unique_ptr<event_recorder<>> session;
    std::unique_ptr<serial> client;
    int sessions_left = 99;
};

const std::string posting_reply = "<PlaceWareConfCenter><GetPostingURLReply "
                                  "url='http://post.example/'/></PlaceWareConfCenter>";

std::string centre_reply(const char* audience = "audiencePassword") {
    return lib_string("<PlaceWareConfCenter><CreateMeetingReply><MeetingReply><OptionList>"
                      "<StringOption name='mid' value='77'/><StringOption name='%s' value='a b'/>"
                      "<StringOption name='presenterPassword' value='p&amp;'/></OptionList>"
                      "</MeetingReply></CreateMeetingReply></PlaceWareConfCenter>",
                      audience);
}

std::string service_reply(std::initializer_list<const char*> results, const char* contents = "") {
    std::string reply = "<serv:message><serv:header>";
    for (const char* result : results)
        reply += lib_string("<serv:response><serv:result>%s</serv:result></serv:response>", result);
    return reply + "</serv:header><serv:body>" + contents + "</serv:body></serv:message>";
}

constexpr const char* key_content =
    "<serv:bodyContent><meet:meetingKey>77</meet:meetingKey></serv:bodyContent>";
constexpr const char* url_contents =
    "<serv:bodyContent xsi:type='meet:getjoinurlMeetingResponse'><meet:joinMeetingURL>"
    "http://j.example/?a&amp;b</meet:joinMeetingURL></serv:bodyContent>"
    "<serv:bodyContent xsi:type='meet:GethosturlMeetingResponse'><meet:hostMeetingURL>"
    "http://h.example/</meet:hostMeetingURL></serv:bodyContent>";

} // namespace

TEST(appshare, static_meetings_share_only_their_urls) {
    meeting_service rig;
    rig.start<static_meeting_client>("http://p.example/", "http://a.example/");
    rig.create();
    rig.create();
    EXPECT_TRUE(mem_client_count_is("static_meeting", 2));
    EXPECT_EQ(rig.outcome(), "http://p.example/ http://a.example/");
    appshare_event_delete done{rig.result().meeting};
    rig.user.forget();
    rig.user.send(std::move(done));
    rig.user.send(appshare_event_close{});
    EXPECT_EQ(rig.user.received(), "APPSHARE_DELETE_RESULT APPSHARE_CLOSE_RESULT");
    EXPECT_TRUE(mem_client_count_is("static_meeting", 0));
}

TEST(appshare, a_conference_centre_creates_and_deletes_a_meeting) {
    meeting_service rig;
    rig.start<livemeeting_client>("http://c.example", "anna", "s\"t");
    const std::string asks_where = "GET http://c.example/xml/4.0/GetPostingURLRequest ";
    const std::string posts = R"(POST http://post.example/ <PlaceWareConfCenter authUser="anna" )"
                              R"(authPassword="s&quot;t">)";
    rig.create();
    EXPECT_EQ(rig.reply(posting_reply), asks_where);
    EXPECT_EQ(rig.reply(centre_reply()),
              posts + R"(<CreateMeetingRequest maxUsers="50" name="m 1" title="A &amp; B">)"
                      R"(<OptionList><DecimalOption name="duration" value="300"/><BooleanOption )"
                      R"(name="deleteContentAfterMeetingEnds" value="True"/></OptionList>)"
                      "<FieldList><Name>mid</Name><Name>audiencePassword</Name><Name>"
                      "presenterPassword</Name></FieldList></CreateMeetingRequest>"
                      "</PlaceWareConfCenter>");
    EXPECT_EQ(rig.outcome(), "http://c.example/join?id=m+1&role=present&pw=p%26 "
                             "http://c.example/join?id=m+1&role=attend&pw=a+b");

    rig.user.send(appshare_event_delete{rig.result().meeting});
    rig.create();
    EXPECT_EQ(rig.outcome(), "Busy");
    rig.user.forget();
    EXPECT_EQ(rig.reply(posting_reply), asks_where);
    EXPECT_EQ(rig.reply("", 500),
              posts + R"(<DeleteMeetingRequest><StringQuery fieldName="mid" operator="=" )"
                      R"(value="77"/></DeleteMeetingRequest></PlaceWareConfCenter>)");
    rig.user.send(appshare_event_close{});
    EXPECT_EQ(rig.user.received(), "APPSHARE_DELETE_RESULT APPSHARE_CLOSE_RESULT");
    EXPECT_TRUE(mem_client_count_is("livemeeting", 0));
}

TEST(appshare, a_meeting_service_creates_and_deletes_a_meeting) {
    meeting_service rig;
    rig.start<webex_client>("http://s.example", "5", "anna", "a<b", "c&d");
    const auto posts = [](const std::string& calls) {
        return "POST http://s.example/WBXService/XMLService <serv:message xmlns:xsi="
               R"("http://www.w3.org/2001/XMLSchema-instance"><header><securityContext><webExID>)"
               "anna</webExID><password>a&lt;b</password><siteID>5</siteID></securityContext>"
               "</header><body>" +
               calls + "</body></serv:message>";
    };
    const auto call = [](const char* type, const char* inner = "<meetingKey>77</meetingKey>") {
        return lib_string(
            R"(<bodyContent xsi:type="java:com.webex.service.binding.meeting.%s">%s</bodyContent>)",
            type, inner);
    };
    rig.create();
    EXPECT_EQ(rig.reply(service_reply({"success"}, key_content)),
              posts(call("CreateMeeting",
                         "<accessControl><meetingPassword>c&amp;d</meetingPassword></accessControl>"
                         "<metaData><confName>A &amp; B</confName></metaData>"
                         "<schedule><startDate/></schedule>")));
    EXPECT_EQ(rig.reply(service_reply({"SUCCESS", "SUCCESS"}, url_contents)),
              posts(call("GethosturlMeeting") + call("GetjoinurlMeeting")));
    EXPECT_EQ(rig.outcome(), "http://h.example/ http://j.example/?a&b");

    rig.user.send(appshare_event_delete{rig.result().meeting});
    rig.user.forget();
    EXPECT_EQ(rig.reply(service_reply({"SUCCESS"})), posts(call("DelMeeting")));
    EXPECT_EQ(rig.user.received(), "APPSHARE_DELETE_RESULT");

    rig.start<webex_client>("http://s.example", "5", "anna", "secret");
    rig.create();
    EXPECT_LACKS(rig.reply(service_reply({"SUCCESS"}, key_content)), "accessControl");
    rig.client.reset();
    EXPECT_TRUE(mem_client_count_is("webex_meeting", 0));
}

TEST(appshare, each_failure_gives_one_result) {
    const char* const unexpected = "Unexpected response from server";
    const std::string key = service_reply({"SUCCESS"}, key_content);
    const struct {
        bool centre;
        std::vector<std::string> replies;
        const char* error;
        int last_status = 200;
        int sessions = 2;
    } cases[] = {
        {true, {"<PlaceWareConfCenter><GetPostingURLReply/></PlaceWareConfCenter>"}, unexpected},
        {true, {posting_reply.substr(0, 60)}, unexpected},
        {true, {std::string(4000, ' ') + posting_reply}, unexpected},
        {true, {posting_reply, centre_reply("AudiencePassword")}, unexpected},
        {true, {posting_reply, centre_reply()}, "HTTP 401", 401},
        {true, {}, "Could not create HTTP client", 200, 0},
        {true, {posting_reply}, "Could not create HTTP client", 200, 1},
        {false, {""}, unexpected},
        {false, {service_reply({"FAILURE"}, key_content)}, unexpected},
        {false, {service_reply({"SUCCESS"})}, unexpected},
        {false, {key, service_reply({"SUCCESS"}, url_contents)}, unexpected},
        {false, {key, service_reply({"SUCCESS", "SUCCESS"})}, unexpected},
        {false, {key, ""}, "HTTP 500", 500},
    };
    for (const auto& [centre, replies, error, last_status, sessions] : cases) {
        SCOPED_TRACE(replies.empty() ? "" : replies.back());
        meeting_service rig;
        rig.sessions_left = sessions;
        if (centre)
            rig.start<livemeeting_client>("http://c.example", "anna", "secret");
        else
            rig.start<webex_client>("http://s.example", "5", "anna", "secret");
        rig.create();
        for (const std::string& body : replies)
            rig.reply(body, &body == &replies.back() ? last_status : 200);
        ASSERT_EQ(rig.user.received(), "APPSHARE_CREATE_RESULT");
        EXPECT_EQ(rig.outcome(), error);
        EXPECT_FALSE(rig.session);
        rig.user.send(appshare_event_create{.name = "no title"});
        EXPECT_EQ(rig.outcome(), "Invalid parameters");
    }
}

TEST(appshare, meetings_are_created_through_the_real_http_client) {
    web_test::web_rig rig;
    rig.net.largest_piece = 50;
    const auto http = start_module<module_entity>("httpclient_cfg", "CLIENT", "0 PC");
    memory_peer service(rig.box);
    service.listen(81);
    // Answers a request and returns it.
    const auto serve = [&](const std::string& body, int status = 200) {
        const std::string asked = service.read();
        service.write(
            lib_string("HTTP/1.1 %i X\r\nContent-Length: %u\r\n\r\n", status, body.size()) + body);
        return asked;
    };
    event_recorder<> user;
    const auto create_at = [&](serial& client) {
        user.partner = &client;
        user.send(appshare_event_create{.name = "m", .title = "T"});
    };
    const auto outcome = [&] { return meeting_outcome(user.last<appshare_event_create_result>()); };
    const std::string post_elsewhere = "<PlaceWareConfCenter><GetPostingURLReply "
                                       "url='http://192.0.2.1:82/p'/></PlaceWareConfCenter>";

    auto centre =
        std::make_unique<livemeeting_client>(user, "http://192.0.2.1:81", "anna", "s3cret");
    create_at(*centre);
    EXPECT_TRUE(serve(post_elsewhere).starts_with("GET /xml/4.0/GetPostingURLRequest "));
    EXPECT_EQ(outcome(), "HTTP 502"); // no server listens at that port
    service.reset();

    memory_peer posting(rig.box);
    posting.listen(82);
    create_at(*centre);
    serve(post_elsewhere);
    const std::string posted = posting.read();
    EXPECT_TRUE(posted.starts_with("POST /p ") && posted.ends_with("</PlaceWareConfCenter>"))
        << posted;
    posting.write("HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + centre_reply());
    posting.close();
    EXPECT_EQ(outcome(), "http://192.0.2.1:81/join?id=m&role=present&pw=p%26 "
                         "http://192.0.2.1:81/join?id=m&role=attend&pw=a+b");
    service.reset();

    auto site = std::make_unique<webex_client>(user, "http://192.0.2.1:81", "5", "anna", "s3cret");
    create_at(*site);
    EXPECT_TRUE(serve("no such account", 403).starts_with("POST /WBXService/XMLService "));
    EXPECT_EQ(outcome(), "HTTP 403");
    service.reset();

    create_at(*site);
    site.reset(); // the meeting ends while the PBX waits for the reply
    centre.reset();
    service.reset();
    posting.reset();
    user.forget();
    run_for(600);
    EXPECT_EQ(web_test::living({"httpclient_session", "httpclient_i", "http_get", "livemeeting",
                                "webex_meeting"}),
              "");
    EXPECT_LACKS(rig.kernel.debug, "s3cret");
}
