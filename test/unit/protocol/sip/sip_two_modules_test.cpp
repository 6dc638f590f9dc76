// Two SIP modules talk to each other: one is a phone, the other its registrar.
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_registrar_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

// The module of the rig is the registrar. The second module registers there as "100", from the
// address of the peer.
class phone_at_registrar : public sip_registrar_rig {
public:
    explicit phone_at_registrar(const std::string& options) : sip_registrar_rig(options) {
        phone_net_->own_addr = peer.addr.addr;
        phone_ = start_module<module_entity>("sip", "SIP1", "0 NET1 - LOG DNS " + options);
        voip_provider& stack = provider_in(*phone_);
        line = stack.create_voip_signaling({.addr = net.own_addr,
                                            .voip_type = as_endpoint,
                                            .gk_id = "pbx.example",
                                            .alias = sip_aliases_of_user("100"),
                                            .key = stack.protect_password("secret"),
                                            .user = &line_user,
                                            .name = "LINE"});
        line_user.partner = line;
        ringer.partner = line->create_call(ringer, 0, 0, "LISTEN", false);
        ringer.send(sig_event_listen{});
    }
    ~phone_at_registrar() { // the phone must be deleted before the network
        phone_.reset();
        serial_queue_run();
    }

    // Transports datagrams until both sides have nothing more to send. Returns them as the phone
    // sees them: ">INVITE <100".
    std::string exchange() {
        std::string carried;
        for (size_t before = SIZE_MAX; std::exchange(before, carried.size()) != carried.size();) {
            carry(*phone_net_, net, " >", carried);
            carry(net, *phone_net_, " <", carried);
        }
        return carried.erase(0, 1);
    }
    // Selects the interface on which new calls are created.
    void work_at(signaling* interface) { user.partner = interface; }

    signaling* line = nullptr;
    event_recorder<> line_user, ringer;

private:
    static void carry(fake_network& from, fake_network& to, const char* way, std::string& carried) {
        for (const fake_network::message& each : from.take_sent()) {
            EXPECT_EQ(each.to.addr, to.own_addr);
            carried += way + sip_sent{each.data}.kind();
            to.datagram({from.own_addr, each.from_port}, each.data, each.to);
        }
    }

    const std::unique_ptr<fake_network> phone_net_ =
        start_module<fake_network>("test_fake_network", "NET1");
    std::unique_ptr<module_entity> phone_;
};

TEST(sip_two_modules, a_phone_registers_calls_is_called_and_unregisters) {
    constexpr context_t handle = 7;
    const party_number own = party_number::from_text("100"), other = party_number::from_text("200");
    phone_at_registrar rig("/trace");
    rig.pass(ticks_per_second + 2);
    EXPECT_EQ(rig.exchange(), ">REGISTER");
    rig.confirm_discovery("secret");
    EXPECT_EQ(rig.exchange(), "<401 >REGISTER");
    rig.confirm_discovery("secret");
    rig.confirm_registration(handle);
    EXPECT_EQ(rig.exchange(), "<200 >SUBSCRIBE <401 >SUBSCRIBE <200 <NOTIFY >200");
    EXPECT_EQ(rig.line_user.received(), "RAS_REGISTRATION_UP");

    rig.work_at(rig.line);
    app_call& caller = rig.dial(
        {.cgpn = own, .cdpn = other, .media = app_media(channels_command::proposal, 4000)});
    EXPECT_EQ(rig.exchange(), ">INVITE <407 >ACK >INVITE");
    const sig_event_setup offered = rig.listener.last<sig_event_setup>();
    EXPECT_EQ(offered.reference, handle);
    EXPECT_EQ(offered.cdpn.digits(), "200");
    EXPECT_EQ(first_port_of(offered.media), 4000);
    rig.work_at(rig.sig);
    app_call& callee = rig.accept();
    callee.send(sig_event_alert{});
    callee.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
    EXPECT_EQ(rig.exchange(), "<180 <200 >ACK");
    EXPECT_EQ(first_port_of(caller.last<sig_event_conn>().media), 5000);
    callee.send(sig_event_rel{});
    EXPECT_EQ(rig.exchange(), "<BYE >200");

    rig.dial({.cgpn = other,
              .cdpn = own,
              .reference = handle,
              .media = app_media(channels_command::proposal)});
    EXPECT_EQ(rig.exchange(), "<INVITE");
    EXPECT_EQ(rig.ringer.last<sig_event_setup>().cgpn.digits(), "200");
    rig.ringer.send(sig_event_accept{.cause = cause_ie::of(cause_user_busy)});
    EXPECT_EQ(rig.exchange(), ">486 <ACK");

    for (int n = 0; n < 5; ++n) { // long enough for the nonce to expire
        rig.pass(88 * ticks_per_second);
        EXPECT_EQ(rig.exchange(), ">REGISTER <200");
    }

    std::ignore = rig.gatekeeper.received();
    rig.line_user.send(ras_event_unregister{});
    rig.exchange();
    EXPECT_EQ(rig.line_user.received(), "RAS_REGISTRATION_DOWN RAS_UNREGISTER_CONFIRM");
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_UNREGISTRATION");
    EXPECT_EQ(rig.endpoints(), 0u);
    EXPECT_LACKS(rig.kernel.debug, "secret");
}

} // namespace
} // namespace tarv_os
