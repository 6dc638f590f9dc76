// Calls of a user whose phone is a browser. The browser and an application connect through the web
// server. The other party has a SIP phone.
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/protocol/http/http.h"
#include "test/unit/protocol/soap_client.h"
#include "test/unit/rig/browser.h"
#include "test/unit/rig/client_rig.h"
#include "test/unit/rig/command_service.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/living_objects.h"
#include "test/unit/rig/web_pc.h"

#include <gtest/gtest.h>

namespace tarv_os {

using namespace std::string_view_literals;

namespace {

struct web_office : pbx_surroundings {
    web_office() {
        kernel.random_step = 1;
        commands->admin_password = "master";
        box.pbx().secrets().create("master");
        for (const auto& stack : {std::ref(sip_of_box), std::ref(lines)})
            box.pbx().interfaces().add(provider_in(*stack.get()));
        modman::cmd_cmdline("PBX0 pbx_websocket pbx_websocket");
        modman::cmd_cmdline("PBX0 pbx_client CLIENT PBX0-DIR PBX0-DIR");
        add_user("app", "90");
        add_users();
        bob.listen();
        run_for(2 * ticks_per_second);
        before_ = alive();
    }
    ~web_office() {
        annas_pc.switch_off();
        apps_pc.switch_off();
        EXPECT_EQ(alive(), before_);
    }

    void add_user(const std::string& name, const std::string& number, const char* element = "") {
        const auto password = box.pbx().secrets().encipher("secret-" + name);
        box.put_user(name, number,
                     {lib_string("<user pwd='%s'/>", hex_of_bytes(*password)), element});
    }
    void add_users() {
        add_user("anna", "10", "<device hw='web'><reg voip='LINES'/></device>");
        box.put_user("bob", "20");
    }
    std::string alive() {
        run_for(60 * ticks_per_second);
        return living_objects(kernel);
    }

    memory_network net;
    memory_host& host = net.add_host("BOX", ip_addr::v4(192, 0, 2, 1));
    memory_host& phones_host = net.add_host("PHONES", ip_addr::v4(192, 0, 2, 30));
    const std::unique_ptr<module_entity> sip_of_box =
        start_module<module_entity>("sip", "SIP0", "0 BOX");
    const std::unique_ptr<module_entity> sip_of_phones =
        start_module<module_entity>("sip", "SIP1", "0 PHONES");
    const std::unique_ptr<module_entity> lines =
        start_module<module_entity>("dummyvoip", "LINES", "0");
    started_pbx box{"PBX0", "/mode master /gk-id pbx.example /client-enabled"};
    const std::unique_ptr<command_service> commands = command_service::start("CMD");
    const httpfile pages[3] = {{"websocket", httpfile_type::websocket, 0},
                               {"user.soap", httpfile_type::soap, 0},
                               {"pbx-client-message", httpfile_type::mod_cmd,
                                httpfile_flag::is_public, "pbx-client-message"}};
    const std::unique_ptr<http> server = start_module<http>("http", "HTTP0", "0 BOX - - CMD");
    web_pc annas_pc{net.add_host("PC1", ip_addr::v4(192, 0, 2, 8)), host.addr(), "PBX0"};
    web_pc apps_pc{net.add_host("PC2", ip_addr::v4(192, 0, 2, 9)), host.addr(), "PBX0"};
    app_line bob{provider_in(*sip_of_phones),
                 {.addr = host.addr(),
                  .voip_type = voip_type::reg_endpoint,
                  .gk_id = "pbx.example",
                  .alias = h323_aliases("bob"),
                  .options = voip_option::send_facilities}};

private:
    std::string before_;
};

// Anna's browser, with a phone line and the client program.
struct web_phone {
    explicit web_phone(web_office& rig) : anna(rig.annas_pc) {
        EXPECT_TRUE(
            anna.log_in("anna", "secret-anna").starts_with(R"({"messageType":"LoginResult",)"));
        EXPECT_EQ(anna.say(R"({"messageType":"CreateSig"})"),
                  R"({"messageType":"CreateSigResult","id":1})");
        client.emplace(rig.annas_pc, "anna");
    }

    browser anna;
    std::optional<pbx_client_app> client;
};

// A call from Anna to Bob's phone. An application monitors Anna.
struct web_call : web_phone {
    explicit web_call(web_office& rig, bool answered = true)
        : web_phone(rig), app(rig.apps_pc, {.user = "app", .password = "secret-app"}),
          phone(place(rig)) {
        phone.send(sig_event_alert{});
        if (!answered)
            return;
        phone.send(sig_event_conn{.media = app_media(channels_command::select, 6000)});
        EXPECT_EQ(anna.received_media(), "Answer 6000");
        EXPECT_TRUE(client->updates().ends_with(
            "<update-call id='0' state='connected' number='20' name='bob'/>"));
    }

    // Returns the steps of calls that the application has seen since the last call.
    std::string seen() {
        std::string all;
        for (std::string answer; !(answer = app.answers()).empty(); poll()) {
            if (const size_t at = answer.find("<call><user>"); at != answer.npos) {
                const size_t from = answer.find("<call>", at + 1);
                handle = answer.substr(from, answer.find("<reg>", from) - from);
            }
            for (std::string_view rest = answer; !rest.empty();) {
                str::take_until(rest, "<");
                const std::string_view tag = str::take_until(rest, ">");
                if (tag == "msg")
                    all += std::string(rest.substr(0, rest.find('<'))) + ' ';
            }
        }
        return all;
    }

    std::string all_received() {
        return phone.received() + anna.received() + client->updates() + seen();
    }

    soap_client app;
    std::string session, handle; // handles of the application's session and of the call
    app_call& phone;

private:
    app_call& place(web_office& rig) {
        session = handle_of("Initialize", "<user>app</user><vx1100/>", "session");
        handle_of("UserInitialize", session + "<user>anna</user>", "user");
        poll();
        std::ignore = seen();
        EXPECT_EQ(client->ask("call-initiate", {{"hw", "web"}, {"number", "20"}, {"name", ""}}),
                  "ok");
        EXPECT_EQ(anna.received_media(), "OfferRequest");
        EXPECT_EQ(anna.send_media("Offer", 2, 4000), "");
        EXPECT_EQ(rig.bob.listener.received(), "SIG_SETUP(FTY_NAME_IDENTIFICATION)");
        EXPECT_EQ(first_port_of(rig.bob.offer().media), 4000);
        return rig.bob.accept();
    }
    std::string handle_of(const char* method, const std::string& parameters, const char* kind) {
        return lib_string("<%s>%s</%s>", kind, app.ask(method, parameters), kind);
    }
    void poll() { app.heard = app.call("Poll", session); }
};

} // namespace

TEST(web_calls, are_cleared_by_an_application) {
    web_office rig;
    web_call call(rig);
    EXPECT_EQ(call.seen(), "x-setup r-alert r-conn ");
    call.app.heard = call.app.call("UserClear", call.handle + "<cause>16</cause>");
    EXPECT_TRUE(call.phone.received_until_release().ends_with("SIG_REL"));
    EXPECT_EQ(call.anna.received_media(), "CloseRequest");
    EXPECT_TRUE(call.client->updates().ends_with("<remove-call id='0'/>"));
    EXPECT_EQ(call.seen(), "r-rel x-rel del ");
    call.phone.close();
}

TEST(web_calls, end_with_their_users_but_survive_changes_of_them) {
    web_office rig;
    for (const auto& [victim, answered] :
         {std::pair("anna", true), {"anna", false}, {"bob", true}, {"bob", false}}) {
        SCOPED_TRACE(lib_string("%s %u", victim, answered));
        web_call call(rig, answered);
        std::ignore = call.all_received();
        soap_client administrator(rig.apps_pc, {.user = "admin", .password = "master"});
        const auto change = [&](const char* how, const char* attributes) {
            EXPECT_EQ(administrator.request(
                          lib_string("<%s><user cn='%s' %s/></%s>", how, victim, attributes, how)),
                      "<ok/>\r\n");
        };
        change("modify", "e164='77' dn='New'");
        EXPECT_EQ(call.all_received(), "");

        change("del", "");
        EXPECT_EQ(call.phone.received_until_release(), "SIG_REL");
        EXPECT_EQ(call.anna.received_media(), victim == "anna"sv ? "(closed)" : "CloseRequest");
        EXPECT_TRUE(call.client->updates().ends_with(victim == "anna"sv ? "<error/>"
                                                                        : "<remove-call id='0'/>"));
        EXPECT_TRUE(call.seen().ends_with("del "));
        call.phone.close();
        rig.add_users();
        run_for(60 * ticks_per_second); // until the phone registers again
    }
}

TEST(web_calls, ring_in_a_browser) {
    const ip_addr pc = ip_addr::v4(192, 0, 2, 8);
    web_office rig;
    enum ending { caller_hangs_up, anna_hangs_up, caller_gives_up, anna_refuses, anna_is_lost };
    for (const ending how :
         {caller_hangs_up, anna_hangs_up, caller_gives_up, anna_refuses, anna_is_lost}) {
        SCOPED_TRACE(how);
        web_phone called(rig);
        app_call& caller = rig.bob.dial({.cdpn = party_number::from_text("10"),
                                         .sending_complete = true,
                                         .media = app_media(channels_command::proposal, 6000)});
        EXPECT_EQ(called.anna.received(), R"({"messageType":"SigRingOn","id":1,"channelId":1})");
        EXPECT_TRUE(caller.received().ends_with("SIG_ALERT"));
        EXPECT_TRUE(called.client->updates().ends_with(
            "<update-call id='0' state='alerting' number='20' name='bob'/>"));

        const bool answered = how == caller_hangs_up || how == anna_hangs_up;
        if (answered) {
            EXPECT_EQ(called.client->ask("call-connect", {{"id", "0"}}), "ok");
            EXPECT_EQ(called.anna.received_media(), "Offer 6000");
            EXPECT_EQ(called.anna.send_media("Answer", 1, 4000), "");
            EXPECT_EQ(caller.received(), "SIG_CONN");
            EXPECT_EQ(first_port_of(caller.last<sig_event_conn>().media), 4000);
        }

        if (how == anna_is_lost)
            rig.net.unplug(pc);
        else if (how == anna_hangs_up || how == anna_refuses)
            EXPECT_EQ(called.client->ask("call-clear", {{"id", "0"}}), "ok");
        else
            caller.send(sig_event_rel{});
        run_for(1);
        EXPECT_EQ(caller.received_until_release(), "SIG_REL");
        if (how == anna_is_lost)
            rig.net.plug_in(pc);
        else
            EXPECT_EQ(called.anna.received_media(),
                      answered ? "CloseRequest"
                               : R"({"messageType":"SigRingOff","id":1,"channelId":1})");
        caller.close();
    }
}

TEST(web_pages, need_a_login_even_if_websockets_do_not) {
    web_office rig;
    memory_host& pc = rig.net.add_host("PC3", ip_addr::v4(192, 0, 2, 66));
    const httpfile page("page.htm", httpfile_type::static_file, 0, "inside");
    const auto status = [&](const char* path) {
        memory_peer unknown_client(pc);
        unknown_client.connect({rig.host.addr(), 80});
        unknown_client.write(
            lib_string("GET %s HTTP/1.1\r\nAuthorization: Basic eDp5\r\n\r\n", path));
        return unknown_client.read().substr(9, 3);
    };
    EXPECT_EQ(status("/PBX0/page.htm"), "401");
    EXPECT_EQ(status("/PBX0/pbx_websocket/page.htm"), "401");
}

} // namespace tarv_os
