#include "common/protocol/soap/soap_appl.h"

#include "test/unit/kernel_answers.h"
#include "test/unit/protocol/soap_client.h"
#include "test/unit/rig/running_time.h"

using namespace tarv_os;

namespace {

// Keeps texts for a polling client, which gets a welcome and then at most two texts per answer.
struct inbox final : soap_handle_session {
    using soap_handle_session::soap_handle_session;
    void put(const text& t) {
        if (check_poll())
            texts.push_back(t);
        poll_response();
    }
    bool has_events() const override { return !texts.empty(); }
    void write_events(soap_writer& out) override {
        for (int n = 0; n < 2 && !texts.empty(); ++n) {
            out.put_string("text", texts.front());
            texts.pop_front();
        }
    }
    void poll_resumed() override { texts.push_back("welcome"); }
    void poll_timeout() override { texts.clear(); }
    void status(packet& into) const override {
        xml_io document;
        const auto soap = document.add_tag(xml_io::none, "soap");
        for (const soap_http_session& connection : connections())
            connection.write_status(document, soap);
        document.encode(into);
    }
    std::list<text> texts;
};

struct post_office final : modular, soap_appl {
    static inline constinit soap_methods methods;

    post_office() : modular("POST", "POST"), soap_appl(*this, "urn:x", methods) {}
    ~post_office() override { delete_sessions(); }
    bool configure(bool, arguments) override { return false; }
    packet xml_cmd(serial&, arguments, const char*, const ip_addr&) override { return {}; }
    modular_account lookup(const char* user, bool, uint8_t) override {
        return {.name = user, .open = true};
    }
    modular_session* login(modular_login& e) override { return get_http_session(e); }

    const char* admin(soap_http_session& session, xml_io& command, packet text) override {
        commands += text.str();
        waiting = serial_ref(&session);
        return command.get_tag(0, "later") == xml_io::none ? "<ok/>\r\n" : nullptr;
    }
    std::unique_ptr<soap_handle_session> create_session(soap_message& request) override {
        if (request.get_bool("refused"))
            return nullptr;
        return std::make_unique<inbox>(*this);
    }
    void tell(const text& t) {
        for (soap_handle_session& session : sessions())
            static_cast<inbox&>(session).put(t);
    }
    std::string commands;
    serial_ref waiting; // the client that waits for a delayed answer
};

const soap_method admin_method(post_office::methods, "Admin", soap_admin);
const soap_method tell_method(post_office::methods, "Tell", [](soap_request& request) {
    static_cast<post_office&>(request.session.appl()).tell(request.get_string("text"));
    request.answer();
});

class soap_over_http : public testing::Test {
protected:
    std::string status() const {
        packet all;
        module.status(all);
        return all.str();
    }

    kernel_answers kernel{};
    running_time time;
    post_office module;
    soap_client anna{module};
    soap_client bert{module,
                     {.user = "anna", .addr = ip_addr::v4(10, 0, 0, 1)}}; // shares Anna's account
};

} // namespace

TEST_F(soap_over_http, clients_poll_for_events) {
    const auto polled = [](const std::string& texts) {
        return "<PollResponse><return>" + texts + "</return></PollResponse>";
    };
    const std::string nothing = "<PollResponse><return/></PollResponse>";
    const std::string session = "<session>1</session>";
    kernel.random = 0xfffffffe;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(anna.call("Initialize"),
                  "<InitializeResponse><return>1</return><key>-2</key></InitializeResponse>");
    EXPECT_EQ(anna.call("Poll", session), polled("<text>welcome</text>"));
    EXPECT_EQ(anna.call("Poll", session), "");
    EXPECT_EQ(bert.call("Poll", session), ""); // another request is already waiting
    EXPECT_EQ(bert.call("Tell", "<text>a</text>"), "<TellResponse/>");
    EXPECT_EQ(anna.answers(), polled("<text>a</text>"));

    for (const char* text : {"<text>b</text>", "<text>c</text>", "<text>d</text>"})
        bert.call("Tell", text);
    EXPECT_EQ(anna.call("Poll", session), polled("<text>b</text><text>c</text>"));
    EXPECT_EQ(anna.call("Poll", session), polled("<text>d</text>"));
    EXPECT_EQ(anna.call("Poll", session), "");
    EXPECT_EQ(time.next_timer(), 3000u);
    EXPECT_EQ(anna.answers(), nothing);

    bert.call("Tell", "<text>e</text>");
    EXPECT_EQ(time.next_timer(), 6000u); // no client has polled for too long
    bert.call("Tell", "<text>f</text>");
    bert.call("Tell", "<text>g</text>");
    EXPECT_EQ(anna.call("Poll", session), polled("<text>g</text>"));
    EXPECT_EQ(anna.call("Poll", session), "");
    EXPECT_EQ(anna.call("End", session), nothing + "<EndResponse/>");
    EXPECT_EQ(anna.call("Poll", session), "");
}

TEST_F(soap_over_http, answers_use_the_style_of_their_request) {
    anna.call("Initialize");
    EXPECT_EQ(body_of(anna.request("<s:Envelope><s:Body><Poll xmlns='urn:x'><session>1</session>"
                                   "</Poll></s:Body></s:Envelope>")),
              "<PollResponse xmlns=\"urn:x\"><return><text>welcome</text></return></PollResponse>");
    EXPECT_EQ(
        body_of(anna.request("<s:Envelope><s:Body><End xmlns='urn:x'/></s:Body></s:Envelope>")),
        "<EndResponse xmlns=\"urn:x\"/>");
}

TEST_F(soap_over_http, sessions_outlive_connections) {
    kernel.random = 77;
    const std::string right = "<session>1</session><key>77</key>";
    const char* const known = "<EchoResponse><return>1</return></EchoResponse>";
    const char* const unknown = "<EchoResponse><return>0</return></EchoResponse>";
    anna.call("Initialize");
    EXPECT_EQ(bert.call("Echo", "<session>1</session><key>78</key>"), unknown);
    EXPECT_EQ(status(), "<soap><session addr=\"::\" account=\"anna\"/>"
                        "<session addr=\"10.0.0.1\" account=\"anna\"/></soap>");
    // Another account can't use the session, even with the right key.
    EXPECT_EQ(soap_client(module, {.user = "dora"}).call("Echo", right), unknown);
    for (int i = 0; i < 2; ++i) // the first poll gets the welcome, the second one waits
        anna.call("Poll", "<session>1</session>");
    EXPECT_EQ(anna.log_out(), "<PollResponse><return/></PollResponse>bye");
    bert.log_out();
    {
        soap_client carl(module), second(module);
        EXPECT_EQ(carl.call("Echo", right), known);
        second.call("Echo", right);
        second.log_out(); // the session still has the other connection
        EXPECT_EQ(time.next_timer(), 6000u);
        carl.log_out();
    }
    EXPECT_EQ(time.next_timer(), 1000u);
    EXPECT_EQ(soap_client(module).call("Echo", right), unknown);
}

TEST_F(soap_over_http, connections_outlive_sessions) {
    kernel.random = 77;
    anna.call("Initialize");
    bert.call("Echo", "<session>1</session>");
    for (int i = 0; i < 2; ++i)
        bert.call("Poll", "<session>1</session>");
    anna.log_in({.admin = true});
    EXPECT_EQ(anna.call("End", "<session>1</session>"), "<EndResponse/>");
    EXPECT_EQ(bert.answers(), "<PollResponse><return/></PollResponse>");
    EXPECT_EQ(status(), "<cmd><session addr=\"::\" account=\"ADMIN\"/>"
                        "<session addr=\"10.0.0.1\" account=\"anna\"/></cmd>");
}

TEST_F(soap_over_http, a_new_client_never_inherits_a_connection) {
    std::optional<soap_client> carl(std::in_place, module);
    carl->call("Initialize");
    // The new client has the same address in memory as the previous one.
    carl.emplace(module, module_event_login{.user = "dora"});
    EXPECT_EQ(status(), "<cmd><session addr=\"::\" account=\"anna\"/>"
                        "<session addr=\"10.0.0.1\" account=\"anna\"/>"
                        "<session addr=\"::\" account=\"dora\"/></cmd><soap/>");
}

TEST_F(soap_over_http, administration) {
    EXPECT_EQ(anna.request("<now/>"), "<ok/>\r\n");
    EXPECT_EQ(anna.call("Admin", "<xml>&lt;now/&gt;</xml>"),
              "<AdminResponse><return>&lt;ok/&gt;&#xD;&#xA;</return></AdminResponse>");
    EXPECT_EQ(anna.call("Admin", "<xml>&lt;now</xml>"),
              "<AdminResponse><return>&lt;error/&gt;</return></AdminResponse>");

    const auto answer_late = [&] {
        soap_http_session::send_response(module.waiting, packet("<done/>"));
        return anna.answers();
    };
    EXPECT_EQ(anna.request("<a><later/></a>"), "");
    EXPECT_EQ(answer_late(), "<done/>");
    EXPECT_EQ(anna.call("Admin", "<xml>&lt;b>&lt;later/>&lt;/b></xml>"), "");
    EXPECT_EQ(answer_late(), "<AdminResponse><return>&lt;done/&gt;</return></AdminResponse>");
    EXPECT_EQ(answer_late(), "<done/>");
    anna.log_out();
    EXPECT_EQ(answer_late(), "");
    EXPECT_EQ(module.commands, "<now/><now/><a><later/></a><b><later/></b>");
}

TEST_F(soap_over_http, other_requests) {
    EXPECT_EQ(anna.call("Version"), "<VersionResponse/>");
    EXPECT_EQ(anna.call("version"), "");
    EXPECT_EQ(anna.call("Initialize", "<refused>true</refused>"),
              "<InitializeResponse><return>0</return><key>0</key></InitializeResponse>");
    EXPECT_EQ(anna.request(""), "(empty)");
    EXPECT_EQ(anna.request("<a>" + std::string(9999, 'x') + "</a>"), "<error/>\r\n");
    EXPECT_EQ(anna.request("<a>"), "<error/>\r\n");
    EXPECT_TRUE(kernel.debug.ends_with("XML error <a>")) << kernel.debug;
    EXPECT_EQ(anna.request("<user pwd='secret'"), "<error/>\r\n");
    EXPECT_TRUE(kernel.debug.ends_with("XML error <user ")) << kernel.debug;
}

TEST_F(soap_over_http, log_shows_no_administration_commands) {
    module.log_to(&bert);
    anna.call("Admin", "<xml>&lt;user pwd='secret'/></xml>");
    EXPECT_EQ(bert.answers(),
              "<Admin/>|<AdminResponse><return>&lt;ok/&gt;&#xD;&#xA;</return></AdminResponse>|");
    anna.call("Initialize");
    std::ignore = bert.answers();
    anna.call("Poll", "<session>1</session>");
    EXPECT_EQ(bert.answers(),
              "<s:Envelope><s:Body><m:Poll><session>1</session></m:Poll></s:Body></s:Envelope>|"
              "<PollResponse><return><text>welcome</text></return></PollResponse>|");
}

TEST_F(soap_over_http, handles_are_reused) {
    std::list<soap_handle> objects;
    for (int i = 1; i <= 65534; ++i)
        EXPECT_EQ(objects.emplace_back(module).handle(), i);
    EXPECT_EQ(anna.call("Initialize"),
              "<InitializeResponse><return>0</return><key>0</key></InitializeResponse>");
    objects.erase(std::next(objects.begin(), 6));
    EXPECT_EQ(module.find_handle<soap_handle>(7), nullptr);
    EXPECT_EQ(soap_handle(module).handle(), 7);
    EXPECT_EQ(module.find_handle<soap_handle>(8), &*std::next(objects.begin(), 6));
    EXPECT_EQ(module.find_handle<inbox>(8), nullptr);
}
