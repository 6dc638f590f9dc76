#include "common/os/modular.h"

#include "common/lib/crypto/digest_auth.h"
#include "common/lib/format.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

std::string joined(arguments words) {
    std::string all;
    for (const char* word : words)
        all.append(all.empty() ? "" : " ").append(word);
    return all;
}

struct session : modular_session {
    packet cmd(packet command) override {
        command.put_head("session ");
        return command;
    }
    void message(packet data, bool close) override {
        owner.send(client(), module_event_message{.data = data, .close = close});
    }
    explicit session(serial& owner) : owner(owner) {}
    serial& owner;
};

struct admin : modular_entity {
    using modular_entity::modular_entity;
    bool cmd(bool is_new, arguments args) override {
        lines += lib_string("%s %s;", is_new ? "new" : "old", joined(args));
        return true;
    }
    packet path_cmd(serial&, arguments words, const char* path) override {
        return packet(lib_string("%s [%s] %s", full_name(), path, joined(words)));
    }
    packet cmd_text(serial&, packet text, const char* path) override {
        return packet(lib_string("%s [%s] %s", name(), path, text.str()));
    }
    std::string lines;
};
modular_handler_of<admin> admin_handler("test_admin");

struct sample final : modular {
    explicit sample(arguments args) : modular(args[0], "SAMPLE") {}
    bool configure(bool is_new, arguments args) override {
        lines += lib_string("%s %s;", is_new ? "new" : "old", joined(args));
        return !args.empty();
    }
    packet xml_cmd(serial&, arguments words, const char* path, const ip_addr&) override {
        return packet(lib_string("module [%s] %s", path, joined(words)));
    }
    packet cmd_text(serial&, packet text, const char* path) override {
        return packet(lib_string("module [%s] %s", path, text.str()));
    }
    modular_account lookup(const char* user, bool, uint8_t) override {
        if (std::string_view(user) == "j\xc3\xb6rg")
            return {.name = "joerg", .password = "gr\xc3\xbcn"};
        if (std::string_view(user) == "guest")
            return {.name = "ANONYMOUS", .open = true};
        if (std::string_view(user) == "nopwd")
            return {.name = "nopwd"};
        if (std::string_view(user) == "smile")
            return {.name = "smile", .password = "\xf0\x9f\x98\x80"};
        return {};
    }
    modular_session* login(modular_login& login) override {
        account = login.account ? login.account : "";
        return &add_session(std::make_unique<session>(*this));
    }
    std::string lines;
    std::string account;
};
modular_of<sample> sample_kind("test_sample");

struct client : serial {
    client() : serial("client") {}
    void serial_event(serial*, event& e) override {
        trace_text name(100);
        e.trace(name);
        events += name.str() + ";";
        last = std::move(e);
    }
    template <class Answer, class Event>
    Answer request(serial& module, Event e) {
        last = {};
        send(module, std::move(e));
        serial_queue_run();
        return last.is<Answer>() ? std::move(*last.as<Answer>()) : Answer{};
    }
    std::string events;
    event last;
};

class modular_module : public testing::Test {
protected:
    static std::unique_ptr<sample> start() {
        const char* const line[] = {"S0", "3", "a", "/b"};
        return std::unique_ptr<sample>(static_cast<sample*>(sample_kind.create(line)));
    }
    std::string command(const char* text, bool line_mode = false) {
        return user
            .request<module_event_cmd_result>(
                *module, module_event_cmd{.data = packet(text), .line_mode = line_mode})
            .data.str();
    }
    module_event_login_result log_in(const char* name, const char* password) {
        return user.request<module_event_login_result>(
            *module,
            module_event_login{.user = name, .password = password, .create_session = true});
    }

    std::unique_ptr<sample> module = start();
    client user;
};

} // namespace

TEST_F(modular_module, is_configured_by_the_words_after_its_name_and_number) {
    const char* const name_only[] = {"S0"};
    EXPECT_EQ(sample_kind.update(name_only, *module), nullptr);
    EXPECT_EQ(module->lines, "new a /b;old ;");
}

TEST_F(modular_module, makes_each_sub_object_once) {
    const char* const line[] = {"test_admin", "ADMIN", "x", "/y"};
    EXPECT_TRUE(module->cmd(line));
    EXPECT_TRUE(module->cmd(arguments(line).first(3)));
    EXPECT_FALSE(module->cmd(arguments(line).first(1)));
    EXPECT_FALSE(module->cmd(arguments(line).subspan(1)));
    EXPECT_EQ(static_cast<admin*>(module->find_entity("admin"))->lines, "new x /y;old x;");
}

TEST_F(modular_module, passes_commands_to_the_sub_object_named_by_their_path) {
    const char* const line[] = {"test_admin", "ADMIN"};
    module->cmd(line);
    const struct {
        std::string text;
        bool line_mode;
        std::string answer;
    } cases[] = {
        {"ADMIN/show/all a \"b c\"\r\nnext", false, "S0 ADMIN [show/all] a \"b c\""},
        {"admin a", false, "S0 ADMIN [] a"},
        {"!/x/y a b", false, "module [x/y] a b"},
        {"OTHER/x a", false, "module [OTHER/x] a"},
        {" ADMIN a", false, "module [] ADMIN a"},
        {"", false, "module [] "},
        {std::string(8191, 'x'), false, "module [" + std::string(8191, 'x') + "] "},
        {std::string(8192, 'x'), false, "<error text=\"Line too long\"/>"},
        {std::string(2046, ' ') + "x", false, "module [] x"},
        {joined(std::vector<const char*>(1024, "x")), false,
         "<error text=\"Too many Arguments\"/>"},
        {"  ADMIN/a b c", true, "ADMIN [a] b c"},
        {"ADMIN\nb", true, "ADMIN [] \nb"},
        {"!/a b", true, "module [a] b"},
        {"OTHER/a b", true, "module [] OTHER/a b"},
        {" \t ", true, ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(command(c.text.c_str(), c.line_mode), c.answer) << c.text.substr(0, 40);
}

TEST_F(modular_module, accepts_logins_with_the_right_password) {
    const struct {
        const char* user;
        const char* password;
        const char* account; // null if the login is refused
    } cases[] = {
        {"j\xc3\xb6rg", "gr\xc3\xbcn", "joerg"},
        {"j\xf6rg", "gr\xfcn", "joerg"},
        {"j\xf6rg", "gruen", nullptr},
        {"j\xf6rg", nullptr, nullptr},
        {"nopwd", nullptr, nullptr},
        {"nopwd", "", nullptr},
        {"smile", "", nullptr}, // this password can't be written in Latin-1
        {"smile", "\xf0\x9f\x98\x80", "smile"},
        {"guest", nullptr, "ANONYMOUS"},
        {"nobody", "", nullptr},
    };
    for (const auto& c : cases) {
        const module_event_login_result result = log_in(c.user, c.password);
        EXPECT_EQ(result.ok, c.account != nullptr) << c.user;
        EXPECT_EQ(result.context != 0, result.ok);
        EXPECT_EQ(result.level, !result.ok);
        EXPECT_EQ(result.name, c.account);
    }
}

TEST_F(modular_module, opens_no_session_for_a_client_that_has_left) {
    std::make_unique<client>()->send(*module,
                                     module_event_login{.user = "guest", .create_session = true});
    serial_queue_run();
    EXPECT_EQ(module->account, "");
}

TEST_F(modular_module, checks_digests) {
    const module_event_login_digest without_texts{.user = "j\xc3\xb6rg"};
    EXPECT_FALSE(user.request<module_event_login_result>(*module, without_texts).ok);

    module_event_login_digest e{.response = "0",
                                .method = "GET",
                                .uri = "/",
                                .user = "j\xc3\xb6rg",
                                .realm = "r",
                                .nonce = "n"};
    EXPECT_FALSE(user.request<module_event_login_result>(*module, e).ok);
    for (const char* password : {"gr\xc3\xbcn", "gr\xfcn"}) {
        e.response = digest_response({.user = e.user,
                                      .realm = "r",
                                      .password = password,
                                      .method = "GET",
                                      .uri = "/",
                                      .nonce = "n"});
        const auto result = user.request<module_event_login_result>(*module, e);
        EXPECT_TRUE(result.ok && !result.context);
    }
}

TEST_F(modular_module, a_session_answers_until_it_ends) {
    const context_t context = log_in("guest", nullptr).context;
    const module_event_cmd hello{.data = packet("hello"), .context = context};
    EXPECT_EQ(user.request<module_event_cmd_result>(*module, hello).data.str(), "session hello");
    const auto upload = user.request<module_event_upload_result>(
        *module, module_event_upload{.context = context, .data = packet("x")});
    EXPECT_TRUE(upload.complete);
    EXPECT_EQ(upload.info.str(), "?");

    user.events.clear();
    for (int i = 0; i < 2; ++i)
        user.request<module_event_logout_result>(*module, module_event_logout{context});
    user.request<module_event_cmd_result>(*module, hello);
    user.request<module_event_upload_result>(*module, module_event_upload{.context = context});
    EXPECT_EQ(user.events, "MODULE_LOGOUT_RESULT;MODULE_LOGOUT_RESULT;");
}

TEST_F(modular_module, closes_when_the_last_session_has_ended) {
    client receiver;
    set_close_receiver(&receiver);
    const context_t first = log_in("guest", nullptr).context;
    const context_t second = log_in("guest", nullptr).context;
    user.events.clear();
    module->close();
    user.request<module_event_logout_result>(*module, module_event_logout{first});
    EXPECT_EQ(user.events, "MODULE_LOGOUT_REQUEST;MODULE_LOGOUT_REQUEST;MODULE_LOGOUT_RESULT;");
    EXPECT_EQ(receiver.events, "");
    for (int i = 0; i < 2; ++i)
        user.request<module_event_logout_result>(*module, module_event_logout{second});
    EXPECT_EQ(receiver.events, "SERIAL_CLOSE;");
    set_close_receiver(nullptr);
}

TEST(modular_script, logs_in_sends_messages_and_logs_out) {
    EXPECT_EQ("", error_of(R"(
<exe obj="modman">
  <start cmdline="test_sample S 3"/>
  <cmd cmdline="S test_admin ADMIN"/>
</exe>
<exe obj="modman"><start cmdline="test_serial USER"/></exe>

<exe obj="USER"><ev dst="S"><module_login user="guest" create-session="true"/></ev></exe>
<chk obj="USER"><ev><module_login_result ok="true" context="$>session"/></ev></chk>
<exe obj="USER"><ev dst="S"><module_cmd context="$session"><data data="hi"/></module_cmd></ev></exe>
<chk obj="USER"><ev><module_cmd_result><data data="session hi"/></module_cmd_result></ev></chk>
<exe obj="USER">
  <ev dst="S"><module_message context="$session" close="true"><data data="m"/></module_message></ev>
</exe>
<chk obj="USER"><ev><module_message close="true"><data data="m"/></module_message></ev></chk>
<exe obj="USER"><ev dst="S"><module_logout context="$session"/></ev></exe>
<chk obj="USER"><ev><module_logout_result/></ev></chk>

<exe obj="USER"><ev dst="S"><module_cmd><data data="ADMIN/a b"/></module_cmd></ev></exe>
<chk obj="USER"><ev><module_cmd_result><data data="S ADMIN [a] b"/></module_cmd_result></ev></chk>
<exe obj="USER"><ev dst="S"><module_login_digest user="guest" module="ADMIN"/></ev></exe>
<chk obj="USER"><ev><module_login_result ok="false"/></ev></chk>
)"));
}
