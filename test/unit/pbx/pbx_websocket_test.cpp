// Users whose phone is a browser, and programs that manage the phones of users. Both are connected
// to the PBX by websockets.
#include "common/lib/crypto/digest_auth.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/websocket/ice_servers.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/soap_client.h"
#include "test/unit/rig/browser.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

// Each user's browser is the device "web". Anna's password is "anna's".
class pbx_websockets : public testing::Test, public pbx_rig {
protected:
    pbx_websockets() {
        pbx().secrets().create("pbx-secret");
        pbx().interfaces().add(provider_in(*lines));
        add_user("anna", "10");
        add_user("bob", "20", "<allow name='anna' act='true'/>");
        kernel.random_step = 1;
    }
    void add_user(const std::string& name, const std::string& number, const char* element = "") {
        put_user(name, number,
                 {with_password(name + "'s"),
                  lib_string("<device hw='%s-web'><reg voip='LINES'/></device>", name), element});
    }
    std::string with_password(const std::string& password) {
        return lib_string("<user pwd='%s'/>", hex_of_bytes(*pbx().secrets().encipher(password)));
    }

    const std::unique_ptr<module_entity> lines =
        start_module<module_entity>("dummyvoip", "LINES", "0");
};

TEST_F(pbx_websockets, both_sides_prove_that_they_know_the_password) {
    put_user("open", "30");
    browser client(*this);
    EXPECT_EQ(client.say(R"({"messageType":"CreateSig"})"), "");
    std::string last;
    const std::pair<std::string, std::string> refused[] = {
        {"anna", "bob's"}, {"open", ""}, {"nobody", ""}, {"anna" + std::string(300, '\xff'), ""},
        {"\"<&", ""},      {"", ""}};
    for (const auto& [name, password] : refused) {
        const std::string answer = client.log_in(name, password);
        EXPECT_TRUE(answer.starts_with(R"({"messageType":"Authenticate","realm":"pbx.example",)"
                                       R"("sessionId":")"))
            << answer;
        EXPECT_NE(std::exchange(last, answer), answer);
    }
    const std::string info = lib_string(
        R"("userInfo":{"guid":"%H","name":"anna","number":"10","cn":"anna","location":"."})",
        user("anna").record().guid);
    const std::string answer = client.log_in("Anna", "anna's");
    EXPECT_EQ(answer, R"({"messageType":"LoginResult",)" + info + R"(,"digest":")" +
                          client.server_digest + "\"}");
    for (const char* ignored : {R"({"messageType":"Login"})", R"(["messageType"])", "{", ""})
        EXPECT_EQ(client.say(ignored), "");
}

TEST_F(pbx_websockets, limits_unauthenticated_connections) {
    browser anna(*this), silent(*this);
    anna.log_in("anna", "anna's");
    std::list<browser> others;
    while (others.size() < 1000)
        others.emplace_back(pbx().own_serial());
    EXPECT_EQ(silent.received(), "(closed)");
    EXPECT_EQ(others.front().received(), "");
    EXPECT_EQ(anna.received(), "");
}

TEST_F(pbx_websockets, users_of_another_pbx_are_redirected_to_it) {
    put_user("north", "7", {"<pseudo type='loc'/>"});
    put_entry("nina", {{"h323", "nina"}, {"loc", "north"}, {"pbx", with_password("nina's")}});
    const struct {
        ip_addr addr;
        const char* ports;
        bool secure;
        const char* uri;
    } cases[] = {
        {ip_addr::v4(192, 0, 2, 7), "", false, "ws://192.0.2.7/PBX1/"},
        {ip_addr::v4(192, 0, 2, 7), "http='80' https='443'", true, "wss://192.0.2.7/PBX1/"},
        {ip_addr::v4(192, 0, 2, 7), "http='80' https='8443'", true, "wss://192.0.2.7:8443/PBX1/"},
        {str::to_ip("2001:db8::7").address, "http='8080'", false, "ws://[2001:db8::7]:8080/PBX1/"},
    };
    for (const auto& c : cases) {
        browser moved(*this);
        moved.log_in("nina", "nina's");
        const std::string document = lib_string("<slave module='PBX1' %s/>", c.ports);
        const context_t registration = stack().admit(
            "north", {.addr = c.addr, .parameter = octets(document.data(), document.size())});
        put_entry("nina", {{"loc", "south"}}); // a location without a PBX
        EXPECT_EQ(moved.received(), "");
        put_entry("nina", {{"loc", "north"}});
        EXPECT_EQ(moved.received(), "(closed)");
        browser client(*this, {.secure_channel = c.secure});
        const std::string uri = json_escape(c.uri);
        const std::string answer = client.log_in("nina", "nina's");
        EXPECT_EQ(answer, R"({"messageType":"Redirect","uri":")" + uri +
                              R"(pbx_websocket\/websocket","digest":")" + client.server_digest +
                              "\"}(closed)");
        websocket_client manager(
            *this, "pbx_devices",
            {.user = "nina", .password = "nina's", .secure_channel = c.secure});
        EXPECT_EQ(manager.result.redirect.view(), std::string(c.uri) + "pbx_devices/websocket");
        EXPECT_EQ(manager.result.context, 0u);
        stack().unregister(registration);
    }
}

TEST_F(pbx_websockets, two_browsers_call_each_other) {
    browser anna(*this), bob(*this);
    EXPECT_EQ(anna.log_in("anna", "anna's").substr(0, 29), R"({"messageType":"LoginResult",)");
    bob.log_in("bob", "bob's");
    EXPECT_EQ(anna.say(R"({"messageType":"CreateSig","hw":"anna"})"),
              R"({"messageType":"CreateSigResult","error":"INVALID_DEVICE"})");
    EXPECT_EQ(anna.say(R"({"messageType":"CreateSig","hw":"anna-web"})"),
              R"({"messageType":"CreateSigResult","id":1})");
    bob.say(R"({"messageType":"CreateSig"})");

    // An application makes Anna call Bob.
    soap_client app(pbx().own_serial(), {.admin = true});
    app.call("Initialize", "<user>anna</user><vx1100/>");
    app.call("UserInitialize", "<session>1</session><user>anna</user>");
    app.call("UserCall", "<user>2</user><e164>20</e164>");
    EXPECT_EQ(anna.received_media(), "Offer 1");
    EXPECT_EQ(anna.send_media("Answer", 1, 4000), "OfferRequest");
    anna.send_media("Offer", 2, 4002);
    EXPECT_EQ(bob.received(), R"({"messageType":"SigRingOn","id":1,"channelId":1})");

    user("bob").calls().legs().back()->xmit_fty(fty_event_tarvelonics_remote_control{});
    EXPECT_EQ(bob.received_media(), "Offer 4002");
    bob.send_media("Answer", 1, 5000);
    EXPECT_EQ(anna.received_media(), "Answer 5000");
    EXPECT_LACKS(kernel.debug, "hidden");

    EXPECT_EQ(bob.say(R"({"messageType":"DeleteSig","id":1})"),
              R"({"messageType":"SigDeleted","id":1})");
    EXPECT_EQ(anna.received_media(), "CloseRequest");
    EXPECT_EQ(pbx().legs().count(), 0u);
}

TEST_F(pbx_websockets, browsers_get_the_address_of_a_stun_server) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "{}"},
        {",192.0.2.2", "{}"},
        {"192.0.2.1:3478,192.0.2.2",
         R"({"iceServers":[{"urls":["stun:192.0.2.1:3478","stun:192.0.2.2"],"url":"stun:192.0.2.1:3478"}]})"},
        {"[2001:db8::1]",
         R"({"iceServers":[{"urls":["stun:[2001:db8::1]"],"url":"stun:[2001:db8::1]"}]})"},
        {"stun.example:3479,192.0.2.2",
         R"({"iceServers":[{"urls":["stun:stun.example:3479"],"url":"stun:stun.example:3479"}]})"},
        {"192.0.2.1,stun.example",
         R"({"iceServers":[{"urls":["stun:192.0.2.1"],"url":"stun:192.0.2.1"}]})"},
    };
    for (const auto& [setting, written] : cases) {
        json_io document;
        add_ice_servers(document, document.add_object(json_io::none, nullptr), setting);
        EXPECT_EQ(document.encode().str(), written) << setting;
    }
}

TEST_F(pbx_websockets, presence_is_shown_within_its_rights) {
    add_user("carl", "201");
    user("bob").presence().set_presence(
        {.contact = "tel:", .activity = presence::meeting, .note = "secret"});
    browser anna(*this), bob(*this);
    anna.log_in("anna", "anna's");
    bob.log_in("bob", "bob's");
    bob.say(R"({"messageType":"CreateSig"})");
    const char* of_bob =
        R"({"messageType":"EndpointPresence","number":"20","phoneStatus":"open","imStatus":"closed","activity":"meeting"})";
    const auto ask = [&](const char* type, const char* number) {
        return anna.say(lib_string(R"({"messageType":"%s","number":"%s"})", type, number));
    };
    ask("SubscribeEndpoint", "");
    EXPECT_TRUE(mem_client_count_is("pbx_websocket_subscription", 0));
    EXPECT_EQ(ask("SubscribeEndpoint", "20"), of_bob);
    EXPECT_EQ(ask("SubscribeEndpoint", "20"), of_bob);
    EXPECT_EQ(ask("SubscribeEndpoint", "201"),
              R"({"messageType":"EndpointPresence","number":"201"})");
    ask("UnsubscribeEndpoint", "20");
    user("bob").presence().set_presence({.contact = "tel:", .activity = presence::busy});
    EXPECT_HAS(anna.received(), "busy");
    ask("UnsubscribeEndpoint", "20");
    user("bob").presence().set_presence({});
    EXPECT_EQ(anna.received(), "");

    ask("SubscribeEndpoint", "20");
    delete_entry("bob");
    EXPECT_EQ(bob.received(), "(closed)");
    EXPECT_EQ(bob.say(R"({"messageType":"CreateSig"})"), "");
    EXPECT_EQ(anna.received(), R"({"messageType":"EndpointPresence","number":"20"})");
    user("anna").rewrite([&](user_record& record) {
        record.password = pbx().secrets().encipher("new");
        return true;
    });
    EXPECT_EQ(anna.received(), "(closed)");
    delete_entry("anna");
}

class pbx_phone_managers : public pbx_websockets {
protected:
    static std::string call(websocket_client& by, const std::string& method,
                            const std::string& parameters = "") {
        return body_of(
            by.say("<s:Envelope><s:Header><a:MessageID>1</a:MessageID></s:Header><s:Body><" +
                   method + ">" + parameters + "</" + method + "></s:Body></s:Envelope>"));
    }
};

TEST_F(pbx_phone_managers, answer_challenges_without_knowing_the_password) {
    // This phone registers before the user has a password.
    put_user("mufasa", "40", {"<device hw='old'/>"});
    stack().admit("old", {.addr = ip_addr::v4(192, 0, 2, 8), .port = 5060});
    put_user("mufasa", "40",
             {with_password("Circle Of Life"), "<device hw='desk' text='Desk &amp; more'/>",
              "<device hw='box' admin='true'/>", "<device hw='old'/>"});
    stack().admit("mufasa",
                  {.addr = ip_addr::v4(192, 0, 2, 9), .port = 5060, .authenticated = true});
    websocket_client unknown_client(*this, "pbx_devices", {.user = "mufasa", .password = "?"});
    EXPECT_EQ(unknown_client.result.context, 0u);
    websocket_client manager(*this, "pbx_devices",
                             {.user = "mufasa", .password = "Circle Of Life"});
    EXPECT_EQ(
        call(manager, "DeviceInfo"),
        "<DeviceInfoResult><Devices SOAP-ENC:arrayType=\"i:Device[4]\"><Device><hw>mufasa</hw>"
        "<ep>&lt;ep addr=&quot;192.0.2.9&quot; port=&quot;5060&quot; hw=&quot;mufasa&quot;/"
        "&gt;</ep></Device><Device><hw>desk</hw><text>Desk &amp; more</text></Device>"
        "<Device><hw>box</hw></Device><Device><hw>old</hw><ep>&lt;ep addr=&quot;192.0.2.8&quot;"
        " port=&quot;5060&quot; "
        "hw=&quot;old&quot;/&gt;</ep></Device></Devices></DeviceInfoResult>");

    // The example of RFC 2617, section 3.5.
    kernel.random_step = 0;
    kernel.random = 0x0a4f113b;
    const std::string challenge = "<reg>Mufasa</reg><realm>testrealm@host.com</realm>"
                                  "<nonce>dcd98b7102dd2f0e8b11d0f600bfb0c093</nonce>"
                                  "<path>/dir/index.html</path>";
    const auto digest_for = [&](const char* hw) {
        const std::string answer =
            call(manager, "DeviceAuth", lib_string("<hw>%s</hw>", hw) + challenge);
        const size_t at = answer.find("<digest>");
        return at == answer.npos ? answer : answer.substr(at + 8, 32);
    };
    const auto expected = [](const char* password) {
        return digest_response({.user = "Mufasa",
                                .realm = "testrealm@host.com",
                                .password = password,
                                .method = "GET",
                                .uri = "/dir/index.html",
                                .nonce = "dcd98b7102dd2f0e8b11d0f600bfb0c093",
                                .nc = "00000001",
                                .cnonce = "0a4f113b",
                                .qop = "auth"});
    };
    EXPECT_EQ(digest_for("desk"), "6629fae49393a05397450978507c4ef1");
    EXPECT_EQ(digest_for("box"), expected("pbx-secret"));
    EXPECT_EQ(digest_for("none"), "<DeviceAuthResult/>");
    EXPECT_EQ(digest_for("old"), expected(""));
    delete_entry("mufasa");
    EXPECT_EQ(manager.received(), "(closed)");
}

} // namespace
} // namespace tarv_os
