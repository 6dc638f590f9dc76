// Calls of a user whose browser is his phone. All that it and an application ask goes through the
// web server; the other party has a SIP phone.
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

namespace {

struct web_office : pbx_surroundings {
    web_office() {
        kernel.random_step = 1;
        box.pbx().secrets().create("master");
        for (const auto& stack : {std::ref(sip_of_box), std::ref(lines)})
            box.pbx().interfaces().add(provider_in(*stack.get()));
        modman::cmd_cmdline("PBX0 pbx_websocket pbx_websocket");
        modman::cmd_cmdline("PBX0 pbx_client CLIENT PBX0-DIR PBX0-DIR");
        add_user("anna", "10", "<device hw='web'><reg voip='LINES'/></device>");
        add_user("app", "90");
        box.put_user("bob", "20");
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
    h323_line bob{provider_in(*sip_of_phones),
                  {.addr = host.addr(),
                   .voip_type = voip_type::reg_endpoint,
                   .gk_id = "pbx.example",
                   .alias = h323_aliases("bob"),
                   .options = voip_option::send_facilities}};

private:
    static voip_provider& provider_in(module_entity& stack) {
        return *get_interface<voip_provider>(*stack.get_serial());
    }
    std::string before_;
};

} // namespace

TEST(web_calls, a_browser_calls_a_sip_phone_and_an_application_clears_the_call) {
    web_office rig;
    browser anna(rig.annas_pc);
    EXPECT_TRUE(anna.log_in("anna", "secret-anna").starts_with(R"({"messageType":"LoginResult",)"));
    EXPECT_EQ(anna.say(R"({"messageType":"CreateSig"})"),
              R"({"messageType":"CreateSigResult","id":1})");
    pbx_client_app client(rig.annas_pc, "anna");
    client.updates();
    soap_client app(rig.apps_pc, {.user = "app", .password = "secret-app"});
    app.call("Initialize", "<user>anna</user><vx1100/>");
    app.call("UserInitialize", "<session>1</session><user>anna</user>");
    app.call("Poll", "<session>1</session>");
    EXPECT_EQ(app.call("Poll", "<session>1</session>"), ""); // waits for news

    EXPECT_EQ(client.ask("call-initiate", {{"hw", "web"}, {"number", "20"}, {"name", ""}}), "ok");
    EXPECT_EQ(anna.heard_media(), "OfferRequest");
    EXPECT_EQ(anna.send_media("Offer", 2, 4000), "");
    EXPECT_EQ(rig.bob.listener.heard(), "SIG_SETUP(FTY_NAME_IDENTIFICATION)");
    EXPECT_EQ(first_port_of(rig.bob.offer().media), 4000);
    EXPECT_TRUE(str::contains(app.answers(), "<cn>anna</cn>"));
    app_call& phone = rig.bob.accept();
    phone.tell(sig_event_conn{.media = app_media(channels_command::select, 6000)});
    EXPECT_EQ(anna.heard_media(), "Answer 6000");
    EXPECT_TRUE(
        client.updates().ends_with("<update-call id='0' state='calling' number='20'/><update-call "
                                   "id='0' state='connected' number='20' name='bob'/>"));
    const std::string seen = app.call("Poll", "<session>1</session>");
    EXPECT_TRUE(str::contains(seen, "<call>3</call>") && str::contains(seen, "r-conn")) << seen;

    app.call("UserClear", "<call>3</call><cause>16</cause>");
    EXPECT_TRUE(phone.heard_to_the_end().ends_with("SIG_REL"));
    phone.close();
    EXPECT_EQ(anna.heard_media(), "CloseRequest");
    EXPECT_TRUE(client.updates().ends_with("<remove-call id='0'/>"));
}

} // namespace tarv_os
