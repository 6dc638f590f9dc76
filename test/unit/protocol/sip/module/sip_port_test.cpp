// Tests which endpoint or interface gets a new request.
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/module/sip_module.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

constexpr ip_addr host(uint8_t n) {
    return ip_addr::v4(10, 0, 0, n);
}
const ip_addr whole_address = str::to_ip("ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff").address;

// Describes how a request differs from an INVITE of an unknown sender.
struct new_request {
    const char* method = "INVITE";
    sip_socket_addr from{host(66), 5060};
    std::string own = "<sip:eve@example.com>;tag=e";
    std::string other = "<sip:200@10.0.0.1>";
    std::string call_id = "new";
    std::string target = "sip:200@10.0.0.1";
    std::string contact;
    std::string headers;
    bool multicast = false;
};

class sip_owners : public testing::Test, protected sip_rig {
protected:
    sip_signaling& add(signaling_config config) {
        config.port = 5060;
        auto& made = static_cast<sip_signaling&>(add_started(config));
        pass(1); // the interface now sends its first REGISTER
        return made;
    }
    sip_port& port() { return *static_cast<sip&>(provider()).ports().first(); }

    void register_phone(const sip_socket_addr& from, const std::string& contact) {
        sip_signaling& registered_at = add({.voip_type = as_registrar});
        add_registrar(gatekeeper, "");
        sip_peer phone{from, "r1", "<sip:anna@pbx>;tag=a", "<sip:anna@pbx>", "sip:pbx", contact};
        net.datagram(from, phone.request("REGISTER", {"Supported: gruu\r\n"}));
        gatekeeper.send(
            ras_event_discovery_confirm{.context = gatekeeper.last<ras_event_discovery>().context});
        gatekeeper.send(ras_event_registration_confirm{
            .context = gatekeeper.last<ras_event_registration>().context,
            .reference = 7,
            .sig = &registered_at,
            .alias = sip_aliases_of_user("4711")});
    }

    // Returns the AOR of an endpoint, or the domain of an interface.
    std::string owner_of(const new_request& sent) {
        sip_peer sender{sent.from, sent.call_id, sent.own, sent.other, sent.target, sent.contact};
        SIPMessage message;
        message.decode(packet(sender.request(sent.method, {sent.headers})));
        const size_t known = port().endpoints.all().count();
        sip_transaction_user* owner = port().find_owner({.message = message,
                                                         .method = SIP_CSeq(message).method,
                                                         .source = sent.from,
                                                         .sender = sent.from,
                                                         .multicast = sent.multicast});
        for (const sip_signaling& sig_app : port().interfaces)
            if (owner == &sig_app.requests)
                return sig_app.config.domain.c_str();
        auto* client = dynamic_cast<sip_client*>(owner);
        if (!client || port().endpoints.all().count() == known)
            return client ? client->aor.c_str() : "nobody";
        client->unregister();
        return "new " + std::string(client->aor);
    }

    event_recorder<> gatekeeper;
};

} // namespace

TEST_F(sip_owners, are_found_by_dialog_contact_address_or_alias) {
    const sip_socket_addr phone{host(20), 5062}, trunk = peer.addr;
    register_phone(phone, "<sip:änna@10.0.0.20:5062;ob>;+sip.instance=\"<urn:uuid:1>\"");
    add({.addr = trunk.addr, .mask = whole_address, .gk_id = "trunk"});
    connect_incoming();
    add({.addr = host(30),
         .voip_type = as_endpoint,
         .gk_id = "carrier",
         .alias = sip_aliases_of_user("bob")});

    const char *anna = "sip:anna@pbx", *caller = "sip:100@10.0.0.9";
    const char* unknown_sender = "new sip:eve@example.com";
    const std::pair<new_request, const char*> cases[] = {
        // Unknown senders
        {{}, unknown_sender},
        {{.method = "MESSAGE"}, unknown_sender},
        {{.method = "BYE"}, "nobody"},
        {{.multicast = true}, "nobody"},
        {{.method = "REGISTER", .multicast = true}, unknown_sender},

        // A request in a dialog belongs to the dialog's endpoint, whatever address it comes from,
        // and whatever its Contact names.
        {{.own = peer.own, .other = peer.other, .call_id = "c1", .contact = anna}, caller},
        {{.method = "CANCEL", .own = peer.own, .call_id = "c1"}, caller},
        {{.method = "BYE", .other = peer.other, .call_id = "c1"}, "nobody"},

        // A request outside a dialog belongs to the registration that its Contact or GRUU names.
        {{.method = "BYE", .contact = "\"A\" <SIP:ÄNNA@10.0.0.20:5062;x?y=z>"}, anna},
        {{.contact = "<sip:anna@pbx;gr=urn:uuid:1>"}, anna},
        {{.contact = "<sip:änna@10.0.0.20:5062?y=z>"}, anna},
        {{.contact = "<sip:änna@10.0.0.20>"}, unknown_sender},

        // An unregistered endpoint is found by address and From.
        {{.method = "INFO", .from = trunk, .own = "<SIP:100@10.0.0.9>;tag=x"}, caller},
        {{.method = "INFO", .from = {trunk.addr, 5070}, .own = peer.own}, "nobody"},
        {{.method = "BYE", .from = phone, .own = "<sip:anna@pbx>;tag=x"}, "nobody"},

        // For an INVITE, a registration is also found by address and alias.
        {{.from = phone, .headers = "P-Asserted-Identity: <sip:4711@x>\r\n"}, anna},
        {{.from = phone, .headers = "P-Preferred-Identity: <sip:anna@x>\r\n"}, anna},
        {{.from = phone,
          .headers = "Proxy-Authorization: Digest username=\"eve\"\r\n"
                     "P-Asserted-Identity: <sip:4711@x>\r\n"},
         unknown_sender},
        {{.headers = "P-Asserted-Identity: <sip:4711@x>\r\n"}, unknown_sender},

        // For methods that need no Contact, a registration is also found by address and alias, or
        // by address and the user in From.
        {{.method = "PUBLISH",
          .from = phone,
          .headers = "Proxy-Authorization: Digest username=\"4711\"\r\n"},
         anna},
        {{.method = "MESSAGE", .from = phone, .own = "<sip:anna@pbx>;tag=x"}, anna},
        {{.method = "OPTIONS", .from = phone, .own = "<sip:anna@pbx>;tag=x"}, anna},
        {{.method = "MESSAGE", .from = phone}, unknown_sender},
        {{.method = "MESSAGE", .own = "<sip:anna@pbx>;tag=x"}, "new sip:anna@pbx"},

        // Interfaces
        {{.method = "OPTIONS", .from = trunk}, "trunk"},
        {{.method = "OPTIONS"}, "nobody"},
        {{.method = "NOTIFY", .target = "sip:bob@10.0.0.1:5060;transport=UDP"}, "carrier"},
        {{.method = "NOTIFY"}, unknown_sender},
    };
    for (const auto& [sent, owner] : cases)
        EXPECT_EQ(owner_of(sent), owner)
            << sent.method << " " << sent.own << sent.contact << sent.headers;

    EXPECT_EQ(port().endpoints.find_registered(7)->aor, anna);
    admin.send(module_event_stop{.what = 3});
    EXPECT_EQ(port().endpoints.find_registered(7), nullptr);
    EXPECT_TRUE(mem_client_count_is("sip_client", 0));
}

TEST_F(sip_owners, interfaces_accept_requests_by_sender_and_uri) {
    const ip_addr subnet = net.mask, elsewhere = ip_addr::v4(192, 0, 2, 1);
    const signaling_config gateway{.addr = host(9), .mask = whole_address, .alt_gk = host(10)};
    const signaling_config filtering{.options = option_bits(sip_option::local_domain_as_filter)};
    const signaling_config phone{
        .addr = host(9), .voip_type = as_endpoint, .alias = sip_aliases_of_user("bob")};
    signaling_config open_phone = phone;
    open_phone.options = option_bits(sip_option::direct_sig);
    const char* contact = "sip:bob@10.0.0.1:5060;transport=UDP";

    const struct {
        signaling_config config;
        ip_addr sender;
        const char* uri;
        bool taken;
        sip_method method = sip_method::invite;
    } cases[] = {
        {gateway, host(9), "", true},
        {gateway, host(10), "", true},
        {gateway, host(11), "", false},
        {{.addr = host(9), .mask = subnet}, host(11), "", true},
        {{.addr = host(9), .mask = subnet}, elsewhere, "", false},
        {filtering, elsewhere, "sip:1@Example.com:5060", true},
        {filtering, elsewhere, "sip:1@example.org", false},
        {filtering, elsewhere, "sip:example.org", true},
        {{.voip_type = as_registrar}, host(9), "", false},
        {{.voip_type = as_enum_gateway}, elsewhere, "", true},
        {phone, host(9), contact, true},
        {phone, host(9), "sip:1@10.0.0.1", false},
        {phone, elsewhere, contact, false},
        {phone, elsewhere, "", true, sip_method::subscribe},
        {open_phone, elsewhere, contact, true},
        {{.addr = host(9), .voip_type = as_reg_gateway}, host(9), "", true},
        {{.addr = host(1), .voip_type = as_reg_gateway},
         ip_addr::v4(127, 0, 0, 1),
         "",
         true}, // sender and server are both in this device
    };
    for (const auto& each : cases) {
        sip_signaling& sig_app = add(each.config);
        provider().set_local_domain(sig_app, "example.com");
        if (each.config.addr == net.own_addr)
            respond("REGISTER", 200); // without a server, the interface accepts nothing
        const auto found = [&] {
            return port().find_sig_app({each.sender, 5060}, each.uri, each.method) == &sig_app;
        };
        EXPECT_EQ(found(), each.taken) << "case " << &each - cases;

        listener.send(sig_event_listen_cancel{});
        if (sig_app.config.voip_type == sip_voip_type::gateway) {
            EXPECT_FALSE(found()); // no listener is left
        }
        admin.send(serial_event_close{.closing = &sig_app});
    }
}

TEST_F(sip_owners, an_enum_interface_takes_no_requests_of_another_line) {
    sip_signaling& enum_line = add({.voip_type = as_enum_gateway});
    sip_signaling& trunk = add({.addr = host(9), .mask = whole_address});
    const auto owner = [&](const ip_addr& sender) {
        return port().find_sig_app({sender, 5060}, "sip:200@10.0.0.1", sip_method::invite);
    };
    EXPECT_EQ(owner(host(9)), &trunk);
    EXPECT_EQ(owner(host(66)), &enum_line);
}
