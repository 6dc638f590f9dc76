#include "common/lib/crypto/cipher.h"
#include "common/os/log_events.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/client/client.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/user_login.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/ras_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/client_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

struct client_log_rig : client_rig {
    explicit client_log_rig(const std::string& options = {}) : client_rig(options, "/log") {
        add_account("anna", "10");
        logged();
    }

    std::string logged() { // log lines since the last call, without the session numbers
        std::string lines;
        for (const event& e : log().events)
            if (const auto* line = e.as<log_event_packet>())
                lines += line->data.str() + "\n";
        log().forget();
        for (size_t at = 0; (at = lines.find(":", at)) != lines.npos; at += 2)
            if (at >= 10 && lines[at - 1] >= '0' && lines[at - 1] <= '9')
                lines.erase(at -= 10, 10);
        return lines;
    }
};

class pbx_client_sessions : public testing::Test, public client_log_rig {};

constexpr char refused[] = "<error/>";
constexpr char bad_login[] = "<error message=\"LOGIN_CREDENTIALS\"/>";

} // namespace

TEST_F(pbx_client_sessions, log_in_sign_and_end) {
    pbx_client_app client(*this, "anna");
    EXPECT_EQ(client.welcome(),
              lib_string("<connect session=\"%u\" cn=\"anna\" number=\"10\" location=\".\" "
                         "guid=\"%.16H\"/>",
                         client.keys.session, user("anna").record().guid));
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), "ok");
    EXPECT_TRUE(client.ask("close-request").starts_with("<close "));
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), refused);
    EXPECT_EQ(logged(), "(:CLSD:-) created\n(:CONN:anna) login\n(:CLSD:anna) logout\n"
                        "(:----:-) unknown session ID\n");
}

TEST_F(pbx_client_sessions, bad_requests_change_nothing) {
    const std::string long_name(3000, 'x');
    pbx_client_app client(*this, "anna");
    const struct {
        const char* message;
        pbx_client_app::argument_list arguments;
        std::string signed_words;
        int number_ahead = 0;
        const char* line = "invalid request (message type or authentication)\n";
    } cases[] = {
        {"profile-add", {{"name", "a"}}, "profile-add:b"},
        {"profile-add", {{"name", "a"}}, "profile-add:a", 1},
        {"profile-add", {{"name", "a"}}, "profile-add:a", -1}, // a replayed request
        {"profile-add", {{"name", "a"}}, "profile-add:a:"},
        {"profile-add", {{"name", long_name + "b"}}, "profile-add:" + long_name + "a"},
        {"profile-add", {}, "profile-add"},
        {"profile-add", {{"name", "a"}, {"name", "a"}}, "profile-add:a", 0, ""},
        {"profile-create", {{"name", "a"}}, "profile-create:a"},
        {"call-park", {{"id", "1"}, {"number", "2"}}, "call-park:1"}, // the number isn't signed
        {"", {}, "", 0, "invalid request (no message type)\n"},
        {"login", {{"username", "anna"}, {"nonce", "1"}}, "login", 0, ""},
    };
    for (const auto& [message, arguments, words, ahead, line] : cases) {
        logged();
        EXPECT_EQ(client.send_signed_as(message, arguments, words, ahead), refused) << words;
        EXPECT_EQ(logged(), line) << words;
    }
    EXPECT_EQ(client.post("profile-add", {{"name", "a"}}), refused);
    EXPECT_TRUE(user("anna").record().profiles.empty());
    EXPECT_EQ(client.ask("profile-add", {{"name", "a"}}), "ok");
    EXPECT_EQ(user("anna").record().profiles.size(), 1u);
}

TEST_F(pbx_client_sessions, need_a_realm_a_user_and_the_right_password) {
    put_user("open", "11");
    const struct {
        std::string name, password;
        const char* reason;
    } cases[] = {
        {"anna", "secret-bob", "invalid password"},
        {"bob", "secret-bob", "user not found"},
        {"open", "", "invalid password"},
        {"_ADMIN_", "", "user not found"},
    };
    for (const auto& [name, password, reason] : cases) {
        pbx_client_app client(*this);
        logged();
        EXPECT_EQ(client.log_in(name, password), bad_login) << name;
        EXPECT_HAS(logged(), lib_string("authentication failed (%s)", reason)) << name;
        EXPECT_EQ(client.log_in("anna", "secret-anna"), refused);
    }
    pbx_client_app client(*this);
    EXPECT_EQ(client.post("info-request", {}), "<info realm=\"pbx.example\" version=\"10\"/>");
    client.keys.session = 0;
    logged();
    EXPECT_EQ(client.post("connect-request", {{"realm", "other.example"}}), refused);
    EXPECT_EQ(logged(), "invalid request (no session ID)\n");
}

TEST_F(pbx_client_sessions, limit_the_number_of_pending_logins) {
    pbx_client_app client(*this, "anna"), first(*this), second(*this);
    for (int i = 0; i < 999; ++i)
        client.post("connect-request", {{"realm", "pbx.example"}});
    EXPECT_EQ(first.log_in("anna", "secret-anna"), refused);
    EXPECT_TRUE(second.log_in("anna", "secret-anna").starts_with("<connect "));
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), "ok");
}

TEST_F(pbx_client_sessions, last_while_their_client_requests_updates) {
    pbx_client_app client(*this, "anna"), silent(*this);
    std::ignore = client.updates();
    EXPECT_EQ(client.post("update-request", {{"seq", "8"}}), refused); // another request is waiting
    run_for(749);
    EXPECT_EQ(client.updates(), "");
    logged();
    run_for(10);
    EXPECT_EQ(logged(), "(:WAIT:-) closed (timeout)\n");
    // The PBX sends empty updates in time, so the session continues.
    for (int round = 0; round < 5; ++round) {
        run_for(740);
        EXPECT_EQ(client.updates(), "");
    }
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), "ok");
    run_for(1500 + 750);
    EXPECT_EQ(logged(), "(:CONN:anna) closed (timeout)\n");
}

TEST_F(pbx_client_sessions, are_listed_and_end_with_their_user) {
    pbx_client_app client(*this, "anna"), other(*this);
    packet sessions;
    xml_session_info(sessions, pbx());
    EXPECT_EQ(sessions.str(),
              lib_string("<client-session id=\"%u\" time=\"0\" state=\"Connected\" guid=\"%.16H\" "
                         "cn=\"anna\" name=\"anna\" version=\"9\"/>"
                         "<client-session id=\"%u\" time=\"0\" state=\"Login\"/>",
                         client.keys.session, user("anna").record().guid, other.keys.session));
    packet dump;
    mem_client_dump("pbx_client_session", dump);
    EXPECT_HAS(dump.str(),
               lib_string("%u anna@pbx.example CONNECTED (calls:0, im:0)", client.keys.session));
    logged();
    delete_entry("anna");
    EXPECT_EQ(logged(), "(:CONN:anna) closed (user deleted)\n");
}

TEST_F(pbx_client_sessions, change_the_password) {
    pbx_client_app client(*this, "anna"), other(*this, "anna");
    const auto change = [&](std::string text) {
        text.resize(24);
        const std::string key = client.keys.secret(client.keys.server_nonce, client.next_number());
        return client.ask("password-update", {{"encrypted", hex_of_bytes(rc4(text, key))}});
    };
    EXPECT_EQ(change(std::string(24, 'x')), refused); // the text has no terminating zero
    EXPECT_EQ(client.ask("password-update", {{"encrypted", "12"}}), refused);
    EXPECT_EQ(change(""), "ok");
    EXPECT_EQ(login_password(user("anna")), "secret-anna");
    EXPECT_EQ(change("new"), "ok");
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), "ok");
    EXPECT_EQ(other.ask("call-clear", {{"id", "7"}}), refused);
    EXPECT_EQ(pbx_client_app(*this).log_in("anna", "secret-anna"), bad_login);
    EXPECT_NE(pbx_client_app(*this).log_in("anna", "new"), bad_login);
    user("anna").rewrite([](user_record& record) {
        record.password.reset();
        return true;
    });
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), refused);
}

TEST_F(pbx_client_sessions, objects_that_outlive_them_end_in_the_order_of_creation) {
    struct farewell final : serial {
        explicit farewell(std::string& said) : serial("FAREWELL"), said(said) {}
        ~farewell() override { said += number; }
        std::string& said;
        char number = 0;
    };
    std::string said;
    std::array<std::unique_ptr<farewell>, 3> searches;
    for (auto& each : searches)
        each = std::make_unique<farewell>(said);
    std::ranges::sort(searches); // makes the order independent of memory addresses
    {
        const char* const words[] = {"pbx_client", "SECOND"};
        pbx_client second(pbx().module(), words);
        for (char number = '1'; auto& each : searches) {
            each->number = number++;
            second.keep(std::move(each));
        }
    }
    EXPECT_EQ(said, "123");
}

TEST(pbx_client_redirection, leads_to_the_pbx_that_serves_the_user) {
    client_log_rig standby("/mode standby /standby 192.0.2.2");
    fake_signaling& to_active = *standby.stack().signalings.at(1);
    to_active.send_bound(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 2)});
    serial_queue_run();
    pbx_client_app redirected(standby);
    const std::string target = "http://192.0.2.2/PBX0/CLIENT/client.htm";
    const std::string answer = redirected.log_in("anna", "secret-anna");
    EXPECT_EQ(answer,
              lib_string("<redirect target=\"%s\" session=\"%u\" seq=\"41\" digest=\"%s\"/>",
                         target, redirected.keys.session,
                         hex_of_bytes(redirected.keys.of_reply(41, "redirect:" + target))));
    EXPECT_EQ(standby.logged(), "(:CLSD:-) created\n(:RDIR:anna) login\n"
                                "(:RDIR:anna) closed (redirected)\n");

    to_active.send_bound(ras_event_registration_down{});
    serial_queue_run();
    pbx_client_app client(standby, "anna");
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), "ok");
    to_active.send_bound(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 2)});
    serial_queue_run();
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), refused);
    EXPECT_EQ(standby.logged(), "(:CLSD:-) created\n(:CONN:anna) login\n"
                                "(:CONN:anna) closed (standby registation back)\n");
}

} // namespace tarv_os
