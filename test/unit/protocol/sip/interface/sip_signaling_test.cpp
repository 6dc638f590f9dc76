#include "common/os/log_events.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_registrant.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

using namespace std::string_literals;

constexpr ip_addr primary = sip_registrant::primary, secondary = sip_registrant::secondary;

// ---- Failover

// Registers at both servers. The secondary grants a longer time.
void start_with_both(sip_registrant& rig) {
    rig.config.alt_gk = secondary;
    rig.start();
    rig.grant(20);
    rig.grant(3600, "", secondary);
    ASSERT_EQ(rig.registration_news(), "up 10.0.0.9");
}

// A server that was down answers the probe, and then the new registration.
void come_back(sip_registrant& rig, const ip_addr& server, unsigned granted) {
    rig.answer(200, "", server);
    rig.pass(1);
    rig.grant(granted, "", server);
}

TEST(sip_signaling, uses_the_secondary_while_the_primary_is_down) {
    sip_registrant rig;
    start_with_both(rig);
    rig.wait_for_message();
    rig.answer(503);
    EXPECT_EQ(rig.registration_news(), "down 0x100, up 10.0.0.8");
    rig.wait_for_message();
    rig.answer(503);
    EXPECT_EQ(rig.registration_news(), "");
    rig.wait_for_message();
    rig.grant(120);
    EXPECT_EQ(rig.registration_news(), "up 10.0.0.9");
}

TEST(sip_signaling, only_a_call_there_keeps_it_at_the_secondary) {
    sip_registrant rig;
    start_with_both(rig);
    rig.connect_outgoing(); // this call stays at the primary
    rig.wait_for_message();
    rig.answer(503);
    std::ignore = rig.registration_news();

    rig.dial();
    EXPECT_EQ(rig.last("INVITE").to.addr, secondary);
    rig.answer(180, "", secondary, "INVITE");
    EXPECT_EQ(rig.wait_for_message(100), 100u);

    rig.answer(486, "", secondary, "INVITE");
    rig.pass(1);
    EXPECT_EQ(rig.last_to(primary, "REGISTER").header("Expires"), "0");
    come_back(rig, primary, 120);
    EXPECT_EQ(rig.registration_news(), "up 10.0.0.9");
}

TEST(sip_signaling, returns_to_the_primary_if_the_secondary_fails_during_a_call) {
    sip_registrant rig;
    start_with_both(rig);
    rig.wait_for_message();
    rig.answer(503);
    rig.dial();
    rig.peer.addr.addr = secondary;
    rig.respond("INVITE", 200, {.body = sdp_of_peer()});
    rig.wait_for_message(); // until then, the call keeps the line at the secondary
    rig.answer(503, "", secondary);
    rig.pass(1);
    EXPECT_EQ(rig.last("REGISTER").to.addr, primary);
}

TEST(sip_signaling, an_unanswered_call_finds_out_whether_the_primary_is_down) {
    sip_registrant rig;
    start_with_both(rig);
    rig.wait_for_message();
    rig.grant(3600);
    app_call& running = rig.connect_outgoing();
    const auto call_in_vain = [&] {
        rig.dial();
        rig.pass(6 * ticks_per_second);
        EXPECT_EQ(rig.calls.back().received_until_release(), "SIG_SETUP_ACK SIG_REL");
    };
    call_in_vain();
    rig.grant(3600);
    EXPECT_EQ(rig.registration_news(), "");
    call_in_vain();
    rig.pass(40 * ticks_per_second);
    EXPECT_EQ(rig.registration_news(), "down 0x1, up 10.0.0.8");
    rig.dial();
    EXPECT_EQ(rig.last("INVITE").to.addr, secondary);
    rig.pass(60 * ticks_per_second);
    EXPECT_EQ(running.received(), "");
}

TEST(sip_signaling, after_an_outage_the_server_is_asked_for_its_call) {
    sip_registrant rig;
    rig.start_registered();
    app_call& app = rig.connect_outgoing();
    rig.pass(121 * ticks_per_second);
    ASSERT_EQ(rig.registration_news(), "down 0x1");
    rig.wait_for_message();
    come_back(rig, primary, 120);
    std::ignore = rig.sent();
    rig.pass(4 * ticks_per_second);
    ASSERT_EQ(rig.sent(), "INVITE");
    rig.respond("INVITE", 481);
    EXPECT_EQ(app.received(), "SIG_DISC");
}

// The registration at the primary outlasts the outage, so only the secondary reveals the outage.
TEST(sip_signaling, after_an_outage_both_servers_are_asked_for_their_calls) {
    sip_registrant rig;
    rig.config.alt_gk = secondary;
    rig.start();
    rig.grant(3600);
    rig.grant(120, "", secondary);
    rig.connect_outgoing();
    rig.pass(125 * ticks_per_second);
    rig.wait_for_message();
    come_back(rig, secondary, 120);
    std::ignore = rig.sent();
    rig.pass(4 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE");
}

// The media may still pass directly between the phones.
TEST(sip_signaling, a_call_outlives_its_server_when_the_secondary_begins_to_answer) {
    sip_registrant rig;
    rig.config.alt_gk = secondary;
    rig.start();
    rig.grant(120);
    app_call& app = rig.connect_outgoing();
    rig.pass(130 * ticks_per_second);
    while (rig.last("REGISTER").to.addr != secondary)
        rig.wait_for_message();
    come_back(rig, secondary, 3600);
    EXPECT_TRUE(rig.registration_news().ends_with("down 0x1, up 10.0.0.8"));
    rig.pass(60 * ticks_per_second);
    EXPECT_EQ(app.received(), "");
}

// ---- Stopping

TEST(sip_signaling, confirms_an_unregister_once_in_any_state) {
    using step = void (*)(sip_registrant&);
    const step nothing = [](sip_registrant&) {};
    const step registered = [](sip_registrant& rig) { rig.start_registered(); };
    const struct {
        const char* name;
        step before, after; // if `after` is set, the confirm must wait for that step
        const char* news;
    } cases[] = {
        {"starting", [](sip_registrant& rig) { rig.create(); }, nothing, ""},
        {"gateway", [](sip_registrant& rig) { rig.add_gateway(); }, nothing, ""},
        {"registering", [](sip_registrant& rig) { rig.start(); }, nothing, "down 0x3, "},
        {"registered", registered, [](sip_registrant& rig) { rig.answer(200); }, "down 0x3, "},
        {"unanswered", registered, [](sip_registrant& rig) { rig.pass(1600); }, "down 0x0, "},
        {"probing",
         [](sip_registrant& rig) {
             rig.start();
             rig.pass(37 * ticks_per_second);
         },
         [](sip_registrant& rig) { rig.answer(200); }, "down 0x3, "},
        {"at two servers", start_with_both,
         [](sip_registrant& rig) {
             rig.answer(200);
             rig.answer(200, "", secondary);
         },
         "down 0x3, "},
    };
    for (const auto& [name, before, after, news] : cases) {
        SCOPED_TRACE(name);
        sip_registrant rig;
        before(rig);
        rig.user.forget();
        rig.user.send(ras_event_unregister{});
        EXPECT_EQ(rig.user.events.empty(), after != nothing);
        after(rig);
        EXPECT_EQ(rig.registration_news(), news + "RAS_UNREGISTER_CONFIRM"s);
        EXPECT_EQ(rig.wait_for_message(200), 200u);
        EXPECT_LACKS(rig.registration_news(), "CONFIRM");
    }
}

TEST(sip_signaling, ends_its_subscriptions_before_it_unregisters) {
    sip_registrant rig;
    rig.start_registered();
    rig.dial({.facilities = {{event_to_packet(event(fty_event_mwi_interrogate{}))}}});
    rig.answer(200, "Expires: 3600\r\n", primary, "SUBSCRIBE");
    std::ignore = rig.sent();
    rig.user.send(ras_event_unregister{});
    EXPECT_EQ(rig.sent(), "SUBSCRIBE");
    rig.answer(200, "Expires: 0\r\n", primary, "SUBSCRIBE");
    EXPECT_EQ(rig.sent(), "REGISTER");
    rig.answer(200);
    EXPECT_EQ(rig.registration_news(), "down 0x3, RAS_UNREGISTER_CONFIRM");
}

TEST(sip_signaling, only_a_start_ends_a_stop) {
    sip_registrant rig;
    rig.start_registered();
    rig.user.send(ras_event_start{});
    EXPECT_TRUE(rig.line->registrations.up());
    rig.dial();
    rig.answer(180, "", primary, "INVITE");
    rig.user.send(ras_event_stop{});
    rig.answer(200);
    rig.answer(486, "", primary, "INVITE");
    EXPECT_EQ(rig.wait_for_message(200), 200u);

    rig.user.send(ras_event_start{});
    rig.pass(1);
    rig.grant(120);
    EXPECT_EQ(rig.registration_news(), "down 0x3, up 10.0.0.9");
}

TEST(sip_signaling, closing_it_ends_its_calls_and_releases_its_port) {
    sip_gateway_rig rig;
    rig.connect_incoming();
    rig.peer = {.call_id = "offered"};
    rig.request("INVITE", {.body = sdp_of_peer()});
    std::ignore = rig.sent();
    rig.admin.send(serial_event_close{&rig.gateway});
    EXPECT_EQ(rig.sent(), "603 BYE");
    EXPECT_FALSE(rig.net.port_socket(5060));
}

// ---- Configuration

TEST(sip_signaling, is_reused_while_its_configuration_is_unchanged) {
    const std::pair<void (*)(signaling_config&), bool> cases[] = {
        {[](signaling_config& c) { c.options = 1; }, true},
        {[](signaling_config& c) { alias_list_take_e164(c.alias); }, true},
        {[](signaling_config& c) { alias_list_put_e164(c.alias, "13"); }, false},
        {[](signaling_config& c) { alias_list_put_e164(c.alias = {}, "12"); }, false},
        {[](signaling_config& c) { c.alias = {}; }, false},
        {[](signaling_config& c) { c.alt_gk = secondary; }, false},
        {[](signaling_config& c) { c.gk_id = {}; }, false},
        {[](signaling_config& c) { c.key = {}; }, false},
        {[](signaling_config& c) { c.authorization_name = "other"; }, false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        sip_registrant rig;
        alias_list_put_e164(rig.config.alias, "12");
        rig.start_registered();
        signaling_config config = rig.config;
        config.existing = rig.line;
        config.user = &rig.admin;
        each.first(config);
        EXPECT_EQ(rig.provider().create_voip_signaling(config) == rig.line, each.second);
        rig.pass(0);
        EXPECT_EQ(rig.admin.received(), each.second ? "RAS_REGISTRATION_UP" : "");
    }
}

TEST(sip_signaling, without_alias_and_domain_it_registers_as_the_device) {
    sip_registrant rig;
    rig.config.alias = {};
    rig.config.gk_id = {};
    rig.start();
    EXPECT_EQ(rig.last("REGISTER").header("To"), "<sip:SERIAL@10.0.0.9>");
    rig.grant(120);
    rig.dial({.facilities = {{event_to_packet(event(fty_event_mwi_interrogate{}))}}});
    EXPECT_EQ(rig.last("SUBSCRIBE").line(), "SUBSCRIBE sip:10.0.0.9 SIP/2.0");
}

// ---- DNS

TEST(sip_signaling, finds_both_servers_by_srv_and_follows_them) {
    sip_registrant rig;
    rig.config.addr = {};
    rig.start();
    const auto resolve = [&](const ip_addr& first) {
        EXPECT_EQ(rig.dns.asked(), "SRV _sip._udp.example.com");
        rig.dns.answer("_sip._udp.example.com", {dns_srv{20, 0, 5080, "b.example.com"},
                                                 dns_srv{10, 0, 5070, "a.example.com"}});
        EXPECT_EQ(rig.dns.asked(), "A a.example.com, A b.example.com");
        rig.dns.answer("a.example.com", {dns_a{first}});
        rig.dns.answer("b.example.com", {dns_a{secondary}});
        rig.pass(1);
    };
    resolve(primary);
    EXPECT_EQ(rig.last_to(primary, "REGISTER").to.port, 5070);
    EXPECT_EQ(rig.last_to(secondary, "REGISTER").to.port, 5080);
    rig.grant(3600);
    rig.grant(3600, "", secondary);
    std::ignore = rig.sent();

    rig.pass(59 * ticks_per_second);
    EXPECT_EQ(rig.dns.asked(), "");
    rig.pass(11 * ticks_per_second);
    resolve(primary);
    EXPECT_EQ(rig.sent(), "");

    constexpr ip_addr moved = ip_addr::v4(10, 0, 0, 7);
    rig.pass(70 * ticks_per_second);
    resolve(moved);
    EXPECT_EQ(rig.sent(), "REGISTER");
    rig.grant(3600, "", moved);
    EXPECT_EQ(rig.registration_news(), "up 10.0.0.9, up 10.0.0.7");
}

void resolve(sip_registrant& rig, std::initializer_list<dns_data> servers) {
    rig.dns.answer("_sip._udp.example.com", dns_result::nxdomain);
    rig.dns.answer("example.com", servers);
    rig.pass(1);
}

// DNS returns the addresses of a name in changing order.
TEST(sip_signaling, keeps_working_servers_while_dns_names_them) {
    constexpr ip_addr third = ip_addr::v4(10, 0, 0, 7);
    const struct {
        bool served;
        std::initializer_list<dns_data> later;
        bool moves;
    } cases[] = {
        {true, {dns_a{third}, dns_a{secondary}, dns_a{primary}}, false},
        {true, {dns_a{third}, dns_a{secondary}}, true},
        {false, {dns_a{third}, dns_a{secondary}, dns_a{primary}}, true},
    };
    for (const auto& [served, later, moves] : cases) {
        sip_registrant rig;
        rig.config.addr = {};
        rig.start();
        resolve(rig, {dns_a{primary}, dns_a{secondary}});
        for (const ip_addr& server : {primary, secondary})
            served ? rig.grant(3600, "", server) : rig.answer(503, "", server);
        rig.pass(70 * ticks_per_second);
        resolve(rig, later);
        std::ignore = rig.sent();
        EXPECT_EQ(std::ranges::any_of(rig.messages,
                                      [&](const sip_sent& each) { return each.to.addr == third; }),
                  moves)
            << served << later.size();
    }
}

TEST(sip_signaling, registers_at_both_servers_again_when_dns_names_both) {
    sip_registrant rig;
    rig.config.addr = {};
    rig.start();
    resolve(rig, {dns_a{primary}, dns_a{secondary}});
    rig.grant(3600);
    rig.grant(3600, "", secondary);
    rig.pass(70 * ticks_per_second);
    resolve(rig, {dns_a{secondary}});
    rig.grant(3600, "", secondary);
    rig.pass(70 * ticks_per_second);
    std::ignore = rig.sent();
    resolve(rig, {dns_a{primary}, dns_a{secondary}});
    EXPECT_EQ(rig.sent(), "REGISTER");
    EXPECT_EQ(rig.last("REGISTER").to.addr, primary);
}

TEST(sip_signaling, takes_calls_from_a_server_that_dns_no_longer_names_while_registered_there) {
    sip_registrant rig;
    rig.config.addr = {};
    rig.start();
    resolve(rig, {dns_a{primary}, dns_a{secondary}});
    rig.grant(3600);
    rig.grant(120, "", secondary);
    rig.pass(70 * ticks_per_second);
    resolve(rig, {dns_a{primary}});
    rig.pass(20 * ticks_per_second); // the registration is being refreshed
    const std::string contact = rig.last("REGISTER").header("Contact");
    for (const ip_addr& caller : {ip_addr::v4(10, 0, 0, 66), secondary}) {
        rig.peer = {.addr = {caller, 5060},
                    .call_id = lib_string("%a", caller),
                    .target = std::string(sip_get_uri(contact))};
        rig.receive(rig.peer.request("INVITE", {.body = sdp_of_peer()}),
                    rig.line->port()->local_port());
        EXPECT_EQ(rig.listener.received(), caller == secondary ? "SIG_SETUP" : "");
    }
}

TEST(sip_signaling, keeps_its_choice_among_equal_servers) {
    // Listed in the order in which DNS returns their addresses.
    const std::pair<const char*, ip_addr> servers[] = {{"reserve.example.com", secondary},
                                                       {"a.example.com", primary},
                                                       {"b.example.com", ip_addr::v4(10, 0, 0, 7)}};
    sip_host_cache::instance() = {}; // other tests use different addresses for these names
    sip_registrant rig;
    rig.config.addr = {};
    rig.start();
    constexpr int last = 10;
    for (int lookup = 0; lookup <= last; ++lookup) {
        const uint16_t reserve = lookup < last ? 20 : 5;
        rig.dns.answer("_sip._udp.example.com", {dns_srv{10, 1, 5060, "a.example.com"},
                                                 dns_srv{10, 1, 5060, "b.example.com"},
                                                 dns_srv{reserve, 1, 5060, "reserve.example.com"}});
        const std::string asked = rig.dns.asked();
        for (const auto& [name, addr] : servers)
            if (str::contains(asked, name))
                rig.dns.answer(name, {dns_a{addr}});
        rig.pass(1);
        EXPECT_EQ(rig.sent(), lookup == 0 || lookup == last ? "REGISTER REGISTER" : "");
        EXPECT_EQ(rig.line->registrations.primary()->server.addr().addr == secondary,
                  lookup == last);
        if (lookup == 0)
            for (const sip_reg* reg : rig.line->registrations.all())
                rig.grant(3600, "", reg->server.addr().addr);
        rig.pass(70 * ticks_per_second);
    }
}

TEST(sip_signaling, a_failed_lookup_raises_one_alarm_and_waits_for_the_timer) {
    sip_registrant rig("", sip_protocol::tls);
    rig.create();
    rig.provider().set_proxy(*rig.line, "a&b", nullptr, nullptr, nullptr);
    rig.start();
    rig.dns.answer("_sips._tcp.a&b", dns_result::nxdomain);
    rig.dns.answer("a&b", dns_result::nxdomain);
    EXPECT_EQ(rig.dns.asked(), "SRV _sips._tcp.a&b, A a&b");
    EXPECT_EQ(rig.log.last<log_event_alarm>().details.str(),
              "<dns if='SIG.0' name='a&amp;b' result='NXDOMAIN/NAME ERROR' />");
    EXPECT_EQ(rig.registration_news(), "down 0x0");
    EXPECT_EQ(rig.down_info, "<sip aor=\"&lt;anna@example.com&gt;\">DNS lookup failed</sip>");

    rig.pass(10 * ticks_per_second);
    EXPECT_EQ(rig.dns.asked(), "SRV _sips._tcp.a&b");
    rig.dns.answer("_sips._tcp.a&b", dns_result::local_timeout);
    rig.pass(ticks_per_second);
    EXPECT_EQ(rig.dns.asked(), "SRV _sips._tcp.a&b");
    rig.dns.answer("_sips._tcp.a&b", dns_result::success);
    rig.net.server.common_name = "a&b";
    rig.dns.answer("a&b", {dns_a{primary}});
    EXPECT_EQ(rig.log.received(), "LOG_ALARM LOG_ALARM_CLEAR");
    rig.pass(1);
    EXPECT_EQ(rig.last("REGISTER").to, (sip_socket_addr{primary, 5061}));
}

TEST(sip_signaling, calls_continue_while_a_new_dns_query_fails) {
    sip_gateway_rig rig;
    rig.provider().set_proxy(rig.gateway, "peer:5062", nullptr, nullptr, nullptr);
    EXPECT_EQ(rig.dns.asked(), "A peer");
    rig.dns.answer("peer", {dns_a{secondary}});
    rig.pass(70 * ticks_per_second);
    EXPECT_EQ(rig.dns.asked(), "A peer");
    for (const auto fail_lookup : {false, true}) {
        if (fail_lookup)
            rig.dns.answer("peer", dns_result::server_failure);
        rig.forget();
        rig.dial();
        EXPECT_EQ(rig.last("INVITE").to, (sip_socket_addr{secondary, 5062}));
    }
}

TEST(sip_signaling, a_gateway_uses_the_address_of_its_newest_proxy) {
    sip_gateway_rig rig;
    auto& gateway = static_cast<sip_signaling&>(rig.gateway);
    rig.provider().set_proxy(gateway, "old:5062", nullptr, nullptr, nullptr);
    rig.provider().set_proxy(gateway, "new:5064", nullptr, nullptr, nullptr);
    EXPECT_EQ(rig.dns.asked(), "A old, A new");
    rig.dns.answer("old", {dns_a{ip_addr::v4(10, 0, 0, 7)}});
    rig.dns.answer("new", {dns_a{secondary}});
    EXPECT_EQ(gateway.addresses.server(), (sip_socket_addr{secondary, 5064}));

    rig.provider().set_proxy(gateway, "", "", "", "");
    EXPECT_EQ(gateway.addresses.server(), rig.peer.addr);
}

// ---- NAT and keep-alives

TEST(sip_signaling, registers_outside_with_the_address_found_by_stun) {
    constexpr ip_addr outside = ip_addr::v4(192, 0, 2, 9), stun = ip_addr::v4(192, 0, 2, 1);
    for (const auto& [server, contact] : {std::pair{outside, "<sip:anna@203.0.113.5:7;"},
                                          std::pair{primary, "<sip:anna@10.0.0.1:40001;"}}) {
        sip_registrant rig;
        rig.config.addr = server;
        rig.create();
        rig.provider().set_stun_server(*rig.line, "192.0.2.1");
        rig.pass(24 * ticks_per_second); // the port has just sent another STUN query
        EXPECT_EQ(rig.registration_news(), "down 0x0");
        EXPECT_TRUE(rig.down_info.ends_with(">Port mapping by STUN failed</sip>"));
        EXPECT_LACKS(rig.sent(), "REGISTER");

        rig.net.datagram({stun, 3478}, "\1\1\0\14sixteen bytes...\0\1\0\10\0\1\0\7\xcb\0\x71\5"s,
                         {.port = 40001});
        rig.start();
        EXPECT_TRUE(rig.last("REGISTER").header("Contact").starts_with(contact));
        rig.grant(120, "", server);
        rig.pass(40 * ticks_per_second);
        std::ignore = rig.sent();
        EXPECT_EQ(std::ranges::count(rig.messages, "\r\n\r\n", &sip_sent::data), server == outside);
    }
}

// After a power failure, DNS may come later than this device.
TEST(sip_signaling, a_stun_server_found_late_counts_from_the_next_registration_on) {
    constexpr ip_addr outside = ip_addr::v4(192, 0, 2, 9), stun = ip_addr::v4(192, 0, 2, 1);
    sip_registrant rig;
    rig.config.addr = outside;
    rig.create();
    rig.provider().set_stun_server(*rig.line, "stun:3478");
    rig.pass(ticks_per_second + 1);
    rig.dns.answer(dns_result::local_timeout);
    rig.start();
    EXPECT_TRUE(rig.last("REGISTER").header("Contact").starts_with("<sip:anna@10.0.0.1:40001;"));
    rig.grant(120, "", outside);
    rig.pass(40 * ticks_per_second);
    std::ignore = rig.sent();
    EXPECT_EQ(std::ranges::count(rig.messages, "\r\n\r\n", &sip_sent::data), 0);

    rig.dns.answer(dns_a{stun});
    rig.net.datagram({stun, 3478}, "\1\1\0\14sixteen bytes...\0\1\0\10\0\1\0\7\xcb\0\x71\5"s,
                     {.port = 40001});
    rig.pass(50 * ticks_per_second);
    EXPECT_TRUE(rig.last("REGISTER").header("Contact").starts_with("<sip:anna@203.0.113.5:7;"));

    rig.provider().set_stun_server(*rig.line, "unknown:3478"); // the Contact stays as it is
    rig.grant(120, "", outside);
    rig.pass(40 * ticks_per_second);
    std::ignore = rig.sent();
    EXPECT_EQ(std::ranges::count(rig.messages, "\r\n\r\n", &sip_sent::data), 1);
}

TEST(sip_signaling, keeps_a_nat_binding_reported_by_the_server_open) {
    for (const std::string port : {"7", "40001"}) { // most routers keep the port
        SCOPED_TRACE(port);
        sip_registrant rig("/nat-keepalive-interval 20");
        rig.start();
        sip_sent request = rig.last("REGISTER");
        request.data.replace(request.data.find(";rport"), 6,
                             ";rport=" + port + ";received=203.0.113.5");
        rig.receive(rig.peer.response(request, 200,
                                      {"Contact: <sip:x@y>;received=\"sip:203.0.113.5:" + port +
                                       "\";expires=82\r\n"}),
                    40001);
        for (const unsigned pause : {20, 20}) {
            EXPECT_EQ(rig.wait_for_message(), pause);
            EXPECT_EQ(rig.messages.back().data, "\r\n\r\n");
        }
        EXPECT_EQ(rig.wait_for_message(), 10u);
        rig.grant(120);
        EXPECT_EQ(rig.wait_for_message(), 88u);
    }
}

TEST(sip_signaling, a_server_in_this_device_needs_no_keepalives) {
    sip_registrant rig;
    rig.start();
    sip_sent request = rig.last("REGISTER");
    request.data.replace(request.data.find(";rport"), 6, ";rport=40001;received=127.0.0.1");
    rig.receive(rig.peer.response(request, 200, {"Contact: <sip:x@y>\r\nExpires: 82\r\n"}), 40001);
    EXPECT_EQ(rig.wait_for_message(), 50u);
}

TEST(sip_signaling, options_requests_show_which_proxy_is_reachable) {
    sip_registrant rig("/options-interval 40");
    rig.config = {.addr = primary, .alt_gk = secondary};
    rig.start();
    EXPECT_EQ(rig.wait_for_message(), 40u);
    EXPECT_EQ(rig.last("OPTIONS").line(), "OPTIONS sip:10.0.0.8:5060 SIP/2.0");
    rig.answer(404, "", secondary, "OPTIONS");
    rig.pass(32 * ticks_per_second);
    EXPECT_EQ(rig.line->hosts.proxies()[0].failed_mask, 1u);

    rig.reconfigure(""); // holds only for new interfaces
    for (int times = 0; times < 2; ++times) {
        EXPECT_EQ(rig.wait_for_message(), 40u);
        for (const ip_addr& server : {primary, secondary})
            rig.answer(200, "", server, "OPTIONS");
        EXPECT_EQ(rig.line->hosts.proxies()[0].failed_mask, 0u);
    }
    rig.user.send(ras_event_stop{});
    EXPECT_EQ(rig.wait_for_message(100), 100u);
}

// ---- Requests of its own

TEST(sip_signaling, exchanges_vendor_data_with_its_server_by_options) {
    sip_registrant rig;
    rig.start_registered();
    rig.user.send(ras_event_tarvelonics_data{.data = packet("out"s), .cmd = 3});
    const sip_sent options = rig.last("OPTIONS");
    EXPECT_EQ(options.body(), "out");

    rig.peer.target = "sip:anna@10.0.0.1:40001;transport=UDP";
    const std::string type = "Content-Type: " + options.header("Content-Type") + "\r\n";
    rig.receive(rig.peer.request("OPTIONS", {type, "in"}), 40001);
    EXPECT_EQ(rig.last("200").body(), "");
    EXPECT_EQ(rig.user.last<ras_event_tarvelonics_data>().data.str(), "in");
    EXPECT_EQ(rig.user.last<ras_event_tarvelonics_data>().cmd, 3);

    rig.receive(rig.peer.request("OPTIONS", {"Accept: application/sdp\r\n"}), 40001);
    EXPECT_EQ(rig.last("200").body(), "v=0\r\nm=audio 0 RTP/AVP 8 0\r\n");
}

TEST(sip_signaling, signs_a_challenged_remote_control_once) {
    sip_registrant rig;
    rig.start_registered();
    app_call& app = rig.dial();
    rig.respond("INVITE", 200, {"Contact: <sip:10.0.0.9>\r\n", sdp_of_peer()});
    std::ignore = rig.sent();
    app.send_facility(fty_event_cisco_remotecc_request{.kind = 2, .text1 = "Park"});
    const char* challenge = "Proxy-Authenticate: Digest realm=\"r\", nonce=\"n\"\r\n";
    rig.answer(407, challenge, primary, "REFER");
    EXPECT_HAS(rig.last("REFER").header("Proxy-Authorization"), "uri=\"sip:10.0.0.9\"");
    rig.answer(407, challenge, primary, "REFER");
    EXPECT_EQ(rig.sent(), "REFER REFER");
    EXPECT_TRUE(rig.kernel.debug.ends_with(
        "SIP: Wrong password for authorization of sip:anna@example.com\n"));
}

TEST(sip_signaling, publishes_a_call_forwarding) {
    for (const unsigned code : {200, 403}) {
        sip_registrant rig("/microsoft-stuff");
        rig.start_registered();
        const fty_event_diversion_activate forward{.diverted_to = party_number::from_text("77")};
        app_call& app = rig.dial({.facilities = {{event_to_packet(event(forward))}}});
        EXPECT_HAS(rig.last("SERVICE").body(), "\"sip:77@example.com\"");
        rig.answer(code, "", primary, "SERVICE");
        EXPECT_EQ(app.last<fty_event_diversion_activate_result>().error, code != 200);
    }
}

} // namespace
} // namespace tarv_os
