// The relay with the real SIP and H.323 modules, which also run on its peers.
#include "common/protocol/h323/h450/h450_entity.h"
#include "common/protocol/inet/dns/dns_message.h"
#include "test/unit/expect_has.h"
#include "test/unit/hex.h"
#include "test/unit/protocol/h323/channel/channel_rig.h"
#include "test/unit/rig/dect/fake_forwarder.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/relay_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

// A device with a SIP module, whose call layer the test plays.
struct sip_device {
    sip_device(memory_network& net, const std::string& name, uint8_t host)
        : host(net.add_host((name + "_NET").c_str(), ip_addr::v4(192, 0, 2, host))) {
        resolver = start_module<module_entity>("dns", name + "_DNS", lib_string("0 %s_NET", name));
        module =
            start_module<module_entity>("sip", name, lib_string("0 %s_NET - - %s_DNS", name, name));
    }
    voip_provider& provider() const { return provider_in(*module); }
    app_line& add_line(signaling_config config) {
        line.emplace(provider(), std::move(config)).listen();
        run_for(2 * ticks_per_second);
        return *line;
    }

    memory_host& host;
    std::optional<app_line> line;
    std::unique_ptr<module_entity> resolver, module;
};

const ip_addr gateway_addr = ip_addr::v4(192, 0, 2, 2);

// The gateway is the rig's second device.
struct gateway_rig : h323_rig {
    void start(std::vector<std::string> lines) {
        kernel.random_step = 1;
        lines.insert(lines.begin(), "relay_voip VOIP B");
        relay.emplace(std::move(lines),
                      started_relay::start{.voip = "GATEWAY", .dns = "GATEWAY_DNS"});
        run_for(2 * ticks_per_second);
    }

    memory_vars vars;
    sip_device own{net, "GATEWAY", 2}, phone{net, "PHONE", 3}, first{net, "FIRST", 4},
        second{net, "SECOND", 5};
    std::optional<started_relay> relay;
};

sig_event_setup offer_to(const char* number) {
    return {.cgpn = party_number::from_text("20"),
            .cdpn = party_number::from_text(number),
            .sending_complete = true,
            .media = app_media(channels_command::proposal, 4000)};
}

TEST(relay_stacks, a_registered_phone_calls_over_the_second_trunk_after_the_first_has_failed) {
    gateway_rig rig;
    rig.vars.create("GW1", "AUTH", -1, "secret", vars_type::password);
    rig.start({"gateway GW1 - /prot SIP /type ep /pwd * /alias 20",
               "gateway GW2 - /prot SIP /addr 192.0.2.4 /port 5062",
               "gateway GW3 - /prot SIP /addr 192.0.2.5 /port 5064",
               "route RT0 /from GW1 /to GW2 0-> /to GW3 0->49", "route RT1 /from GW3 /to GW1 ->"});
    app_line& first = rig.first.add_line({.addr = gateway_addr, .port = 5060});
    app_line& second = rig.second.add_line({.addr = gateway_addr, .port = 5060});
    packet alias;
    alias_list_put_e164(alias, "20");
    app_line& phone = rig.phone.add_line({.addr = gateway_addr,
                                          .voip_type = voip_type::reg_endpoint,
                                          .alias = alias,
                                          .key = rig.phone.provider().protect_password("secret")});
    ASSERT_EQ(phone.received(), "RAS_REGISTRATION_UP");

    app_call& caller = phone.dial(offer_to("030"));
    ASSERT_EQ(first.listener.received(), "SIG_SETUP");
    first.listener.send(sig_event_accept{.cause = cause_ie::of(34)});
    ASSERT_EQ(second.listener.received(), "SIG_SETUP");
    EXPECT_EQ(second.offer().cdpn.digits(), "4930");
    EXPECT_EQ(first_port_of(second.offer().media), 4000);
    app_call& callee = second.accept();
    callee.send(sig_event_alert{});
    callee.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
    EXPECT_EQ(first_port_of(caller.last<sig_event_conn>().media), 5000);

    std::ignore = callee.received();
    caller.send_facility(fty_event_remote_hold{});
    EXPECT_HAS(callee.received(), "HOLD");
    callee.send(sig_event_rel{});
    EXPECT_TRUE(caller.received_until_release().ends_with("SIG_REL"));
    EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
}

TEST(relay_stacks, a_call_takes_the_second_trunk_if_dns_does_not_know_the_server_of_the_first) {
    gateway_rig rig;
    rig.own.host.mask = ip_addr::v4(255, 255, 255, 255); // so no call needs a media relay
    rig.start({"gateway GW1 - /prot SIP /addr 192.0.2.3",
               "gateway GW2 - /prot SIP /type gk-ep /proxy lost.example /alias 20",
               "gateway GW3 - /prot SIP /addr 192.0.2.5",
               "route RT0 /from GW1 /to GW2 -> /to GW3 ->"});
    app_line& second = rig.second.add_line({.addr = gateway_addr, .port = 5060});
    rig.phone.add_line({.addr = gateway_addr, .port = 5060}).dial(offer_to("112"));
    EXPECT_EQ(second.listener.received(), "SIG_SETUP");
}

TEST(relay_stacks, a_trunk_takes_calls_from_its_network_or_only_from_its_server) {
    for (const auto& [mask, takes_call] : {std::pair("255.255.255.0", true), {"24", false}}) {
        gateway_rig rig;
        rig.start({lib_string("gateway GW1 - /prot SIP /addr 192.0.2.4 /mask %s", mask),
                   "gateway GW2 - /prot SIP /addr 192.0.2.5", "route RT0 /from GW1 /to GW2 ->"});
        app_line& callee = rig.second.add_line({.addr = gateway_addr, .port = 5060});
        rig.phone.add_line({.addr = gateway_addr, .port = 5060}).dial(offer_to("030"));
        EXPECT_EQ(callee.listener.received(), takes_call ? "SIG_SETUP" : "") << mask;
    }
}

// The phone and the relay share a private network. The provider can't reach the phone there.
TEST(relay_stacks, media_between_two_networks_pass_through_the_relay) {
    const fake_forwarder driver;
    gateway_rig rig;
    rig.own.host.mask = ip_addr::v4(255, 255, 255, 254);
    rig.start({"gateway GW1 - /prot SIP /addr 192.0.2.3", "gateway GW2 - /prot SIP /addr 192.0.2.4",
               "route RT0 /from GW1 /to GW2 ->"});
    rig.phone.add_line({.addr = gateway_addr, .port = 5060}).dial(offer_to("030"));
    EXPECT_EQ(driver.open.size(), 2);
}

TEST(relay_stacks, a_phone_must_prove_a_changed_password) {
    for (const bool sip : {true, false}) {
        gateway_rig rig;
        const std::string line =
            lib_string("gateway GW1 - /prot %s /type ep /pwd * /alias 20", sip ? "SIP" : "H323");
        rig.vars.create("GW1", "AUTH", -1, "secret", vars_type::password);
        rig.start({line});
        voip_provider& stack = sip ? rig.phone.provider() : rig.a.provider();
        signaling_config config{.addr = gateway_addr,
                                .voip_type = voip_type::reg_endpoint,
                                .alias = h323_aliases("", "20"),
                                .key = stack.protect_password("secret")};
        sip ? rig.phone.add_line(config) : rig.a.add_line(config);
        run_for(10 * ticks_per_second);
        EXPECT_HAS(rig.relay->command("regs"), "EP") << sip;

        rig.relay->update({"relay_voip VOIP B", line});
        run_for(10 * ticks_per_second);
        EXPECT_HAS(rig.relay->command("regs"), "EP") << sip;
        rig.vars.create("GW1", "AUTH", -1, "other", vars_type::password);
        rig.relay->update({"relay_voip VOIP B", line});
        run_for(200 * ticks_per_second);
        EXPECT_LACKS(rig.relay->command("regs"), "EP") << sip;
    }
}

TEST(relay_stacks, a_trunk_whose_proxy_is_taken_away_registers_at_its_server) {
    gateway_rig rig;
    memory_peer proxy(rig.net.add_host("PROXY", ip_addr::v4(192, 0, 2, 8)));
    memory_peer server(rig.net.add_host("SERVER", ip_addr::v4(192, 0, 2, 9)));
    proxy.bind_datagrams(5060);
    server.bind_datagrams(5060);
    const std::string trunk = "gateway GW1 - /prot SIP /type gk-ep /addr 192.0.2.9 /alias 20";
    rig.start({trunk + " /proxy 192.0.2.8 /reg-ttl 60"});
    ASSERT_FALSE(proxy.take_datagrams().empty());

    rig.relay->update({trunk});
    run_for(2 * ticks_per_second);
    const std::vector<memory_datagram> sent = server.take_datagrams();
    ASSERT_FALSE(sent.empty());
    EXPECT_HAS(sent[0].data.str(), "Expires: 120\r\n");
}

TEST(relay_stacks, a_trunk_that_gets_a_stun_server_registers_with_its_public_address) {
    using namespace std::string_literals;
    gateway_rig rig;
    rig.own.host.mask = ip_addr::v4(255, 255, 255, 255);
    memory_peer stun(rig.net.add_host("STUN", ip_addr::v4(192, 0, 2, 8)));
    memory_peer server(rig.net.add_host("SERVER", ip_addr::v4(192, 0, 2, 9)));
    stun.bind_datagrams(3478);
    server.bind_datagrams(5060);
    const std::string trunk = "gateway GW1 - /prot SIP /type gk-ep /addr 192.0.2.9 /alias 20";
    rig.start({trunk});

    rig.relay->update({trunk + " /stun-srv 192.0.2.8"});
    run_for(2 * ticks_per_second);
    const std::vector<memory_datagram> asked = stun.take_datagrams();
    ASSERT_FALSE(asked.empty());
    stun.send_to(asked[0].from, "\1\1\0\14sixteen bytes...\0\1\0\10\0\1\0\7\xcb\0\x71\5"s);
    run_for(2 * ticks_per_second);
    EXPECT_TRUE(std::ranges::any_of(server.take_datagrams(), [](const memory_datagram& each) {
        return str::contains(each.data.str(), "<sip:20@203.0.113.5:7;");
    }));
}

TEST(relay_stacks, a_trunk_that_changes_during_a_call_takes_new_ones) {
    for (const bool sip : {true, false}) {
        gateway_rig rig;
        const std::string trunk = sip ? "gateway GW1 - /prot SIP /addr 192.0.2.4 /port 5060"
                                      : "gateway GW1 - /prot H323 /addr 192.0.2.1",
                          former = sip ? " /proxy 192.0.2.4" : " /prot TH323 /stun-srv 192.0.2.8",
                          line = "gateway GW2 - /prot SIP /addr 192.0.2.5 /port 5064",
                          route = "route RT0 /from GW1 /to GW2 0->";
        rig.start({trunk + former, line, route});
        app_line& from =
            sip ? rig.first.add_line({.addr = gateway_addr, .port = 5060})
                : rig.a.add_line(
                      {.addr = gateway_addr, .port = 1720, .options = voip_option::ras_over_h225});
        app_line& to = rig.second.add_line({.addr = gateway_addr, .port = 5060});
        from.dial(offer_to("012"));
        to.accept().send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
        rig.relay->update({trunk, line, route});
        run_for(2 * ticks_per_second);
        std::ignore = to.listener.received();
        from.dial(offer_to("012"));
        EXPECT_EQ(to.listener.received(), "SIG_SETUP") << sip;
    }
}

// The server is another gateway. It ends the calls of a device that logs out, and admits only one
// registration of each number.
TEST(relay_stacks, a_replaced_sip_trunk_logs_out_after_its_calls_if_it_can) {
    const struct {
        const char* before;
        std::vector<const char*> changes;
        const char* number; // null: the trunk takes no more calls
        bool call_survives;
    } cases[] = {{"/alias 20", {"/alias 21"}, "21", true},
                 {"/alias 20", {"/alias 20 /disabled"}, nullptr, true},
                 {"/alias 20 /port 5070", {"/alias 21 /port 5070"}, "21", false},
                 {"/alias 20", {"/alias 20 /port 5070"}, "20", false},
                 {"/alias 20", {"/alias 21", "/alias 20"}, "20", false},
                 {"/alias 20 /port 5070", {"/alias 21", "/alias 21 /port 5070"}, "21", false}};
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::PrintToString(each.changes));
        gateway_rig rig;
        started_relay server({"gateway GW1 - /prot SIP /type ep /alias 20,21",
                              "gateway GW2 - /prot SIP /addr 192.0.2.3 /port 5060",
                              "route RT0 /from GW1 /to GW2 ->", "route RT1 /from GW2 /to GW1 ->"},
                             {.voip = "FIRST", .dns = "FIRST_DNS", .name = "SERVER"});
        const auto lines_with = [](const char* account) -> std::vector<std::string> {
            return {lib_string("gateway GW1 - /prot SIP /type gk-ep /addr 192.0.2.4 %s", account),
                    "gateway GW2 - /prot SIP /addr 192.0.2.5 /port 5064",
                    "route RT0 /from GW2 /to GW1 ->", "route RT1 /from GW1 /to GW2 ->"};
        };
        rig.start(lines_with(each.before));
        app_line& inside = rig.second.add_line({.addr = gateway_addr, .port = 5060});
        app_line& outside = rig.phone.add_line({.addr = ip_addr::v4(192, 0, 2, 4), .port = 5060});
        app_call& caller = outside.dial(offer_to("20"));
        app_call& callee = inside.accept();
        callee.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
        std::ignore = caller.received();

        for (const char* change : each.changes) {
            rig.relay->update(lines_with(change));
            run_for(300 * ticks_per_second);
        }
        EXPECT_EQ(caller.received_until_release() == "", each.call_survives);
        std::ignore = inside.listener.received();
        if (each.number) {
            outside.dial(offer_to(each.number));
            EXPECT_EQ(inside.listener.received(), "SIG_SETUP");
        }

        callee.send(sig_event_rel{});
        run_for(ticks_per_second);
        const std::string registered = server.command("regs");
        EXPECT_EQ(registered.find(" Up "), registered.rfind(" Up ")) << registered;
    }
}

TEST(relay_stacks, a_disabled_port_stays_registered_until_its_call_has_ended) {
    gateway_rig rig;
    const auto port = start_module<fake_signaling>("test_fake_signaling", "TEL1");
    started_relay server({"gateway GW1 - /prot SIP /type ep /alias 20",
                          "gateway GW2 - /prot SIP /addr 192.0.2.3 /port 5060",
                          "route RT0 /from GW2 /to GW1 ->"},
                         {.voip = "FIRST", .dns = "FIRST_DNS", .name = "SERVER"});
    const std::string line = "interface TEL1 - RAB1 !f /reg SIP /reg.addr 192.0.2.4 /reg.alias 20 ";
    rig.start({line, "route REG"});
    app_line& outside = rig.phone.add_line({.addr = ip_addr::v4(192, 0, 2, 4), .port = 5060});
    app_call& caller = outside.dial(offer_to("20"));
    const fake_call_ptr phone = port->take_call();
    phone->answer();
    std::ignore = caller.received();

    rig.relay->update({line + "/disabled", "route REG"});
    run_for(300 * ticks_per_second);
    EXPECT_EQ(caller.received_until_release(), "");
    phone->hang_up();
    run_for(ticks_per_second);
    EXPECT_LACKS(server.command("regs"), " Up ");
}

// Phones always register at the default port.
TEST(relay_stacks, a_sip_phone_is_called_after_its_interface_has_got_another_port) {
    gateway_rig rig;
    const std::string phones = "gateway GW1 - /prot SIP /type ep /alias 20",
                      line = "gateway GW2 - /prot SIP /addr 192.0.2.5 /port 5060",
                      route = "route RT0 /from GW2 /to GW1 ->";
    rig.start({phones, line, route});
    app_line& outside = rig.second.add_line({.addr = gateway_addr, .port = 5060});
    app_line& phone = rig.phone.add_line({.addr = gateway_addr,
                                          .voip_type = voip_type::reg_endpoint,
                                          .alias = h323_aliases("", "20")});
    rig.relay->update({phones + " /port 5070", line, route});
    run_for(2 * ticks_per_second);
    app_call& caller = outside.dial(offer_to("20"));
    ASSERT_EQ(phone.listener.received(), "SIG_SETUP");
    app_call& callee = phone.accept();
    callee.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
    EXPECT_EQ(first_port_of(caller.last<sig_event_conn>().media), 5000);
    callee.send(sig_event_rel{});
    EXPECT_TRUE(caller.received_until_release().ends_with("SIG_REL"));
}

TEST(relay_stacks, an_h323_trunk_moves_to_another_port_of_its_server) {
    h323_rig rig;
    memory_peer other(rig.a.tcp);
    other.bind_datagrams(1729);
    const started_relay gatekeeper({"gateway GW1 - /type ep /alias 20"},
                                   {.voip = "A", .name = "GK"});
    const std::string trunk = "gateway GW1 - /type gk-ep /alias 20 /addr 192.0.2.1";
    started_relay relay({trunk}, {.voip = "B"});
    run_for(2 * ticks_per_second);
    relay.update({trunk + ":1729"});
    run_for(2 * ticks_per_second);
    EXPECT_FALSE(other.take_datagrams().empty());
}

// Each sends the numbers that it doesn't know to the other, which may put a digit in front.
TEST(relay_stacks, a_call_that_two_relays_send_to_each_other_ends) {
    for (const char* map : {"->", "->7"}) {
        h323_rig rig;
        h323_device phone{rig.net, "C", ip_addr::v4(192, 0, 2, 3)};
        const started_relay north({"gateway GW1 - /addr 192.0.2.2", "gateway GW2 - /addr 192.0.2.3",
                                   "route RT0 /from GW1 /to GW1 ->",
                                   "route RT1 /from GW2 /to GW1 ->"},
                                  {.voip = "A", .name = "NORTH"}),
            south({"gateway GW1 - /addr 192.0.2.1",
                   lib_string("route RT0 /from GW1 /to GW1 %s /to GW1 %s", map, map)},
                  {.voip = "B", .name = "SOUTH"});
        app_call& caller = phone.add_line({.addr = rig.a.addr, .port = 1720}).dial(offer_to("77"));
        run_for(ticks_per_second);
        EXPECT_TRUE(caller.received_until_release().ends_with("SIG_REL"));
        EXPECT_EQ(caller.last<sig_event_rel>().cause.value(), cause_routing_error) << map;
        EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
    }
}

TEST(relay_stacks, a_redirection_ignored_by_the_caller_leads_to_the_next_route) {
    gateway_rig rig;
    rig.start({"gateway GW1 - /prot H323 /addr 192.0.2.1",
               "gateway GW2 - /prot SIP /addr 192.0.2.4 /port 5060",
               "gateway GW3 - /prot SIP /addr 192.0.2.5 /port 5064",
               "route RT0 /from GW1 /to GW2 0-> /to GW3 0->"});
    app_line& first = rig.first.add_line({.addr = gateway_addr, .port = 5060});
    app_line& second = rig.second.add_line({.addr = gateway_addr, .port = 5060});
    rig.a.add_line({.addr = gateway_addr, .port = 1720}).dial(offer_to("012"));
    ASSERT_EQ(first.listener.received(), "SIG_SETUP");
    first.accept().send_facility(
        fty_event_diversion_callreroute{.called = {party_number::from_text("99")}});
    EXPECT_EQ(second.listener.received(), "SIG_SETUP");
}

TEST(relay_stacks, an_h323_trunk_changes_its_transport) {
    h323_rig rig;
    const started_relay gatekeeper({"gateway GW1 - /type ep /addr 0.0.0.0 /mask 0.0.0.0 /alias 20"},
                                   {.voip = "A", .name = "GK"});
    const std::string trunk = "gateway GW1 - /type gk-ep /addr 192.0.2.1 /alias 20 /prot ";
    started_relay relay({trunk + "H323"}, {.voip = "B"});
    run_for(2 * ticks_per_second);
    EXPECT_TRUE(rig.wire().starts_with("RRQ RCF"));
    relay.update({trunk + "SH323"});
    run_for(30 * ticks_per_second);
    EXPECT_HAS(rig.wire(), "(RRQ) (RCF)");
}

TEST(relay_stacks, calls_the_address_found_by_enum_for_a_number) {
    gateway_rig rig;
    rig.vars.create("GATEWAY_NET", "DNS0", -1, "192.0.2.9", vars_type::text);
    memory_peer name_server(rig.net.add_host("NAMES", ip_addr::v4(192, 0, 2, 9)));
    name_server.bind_datagrams(53);
    // With this mask, all peers are outside the local network. A call between two networks would
    // need a media relay.
    rig.own.host.mask = ip_addr::v4(255, 255, 255, 255);
    rig.start({"gateway GW1 - /prot SIP /addr 192.0.2.4 /port 5060",
               "gateway GW2 - /prot SIP /type enum /suffix enum.example /port 5062",
               "route RT0 /from GW1 /to GW2 0->49"});
    app_line& from = rig.first.add_line({.addr = gateway_addr, .port = 5060});
    app_line& to = rig.second.add_line({.addr = gateway_addr, .port = 5060});
    app_call& caller = from.dial(offer_to("030"));

    const auto answer = [&](dns_type type, const char* name, const std::string& data) {
        const std::vector<memory_datagram> asked = name_server.take_datagrams();
        ASSERT_EQ(asked.size(), 1u) << name;
        std::string message = asked[0].data.str();
        EXPECT_EQ(message.substr(dns_header::size),
                  dns_encode_query(1, name, type, false)->str().substr(dns_header::size));
        message.replace(2, 6, bytes("8180 0001 0001"));
        name_server.send_to(asked[0].from,
                            message +
                                bytes(lib_string("c00c %04x 0001 0000003c %04x",
                                                 static_cast<uint16_t>(type), data.size())) +
                                data);
    };
    const std::string rule = R"(!^\+49(.*)$!sip:\1@north.example!)";
    answer(dns_type::naptr, "0.3.9.4.enum.example",
           bytes("0001 0001 0175 07 4532552b736970") + static_cast<char>(rule.size()) + rule +
               '\0');
    answer(dns_type::srv, "_sip._udp.north.example", bytes("0001 0001 13c4 0467617465 c01c"));
    answer(dns_type::a, "gate.example", bytes("c0000205"));
    ASSERT_EQ(to.listener.received(), "SIG_SETUP");
    EXPECT_EQ(to.offer().cdpn.digits(), "30");
    app_call& callee = to.accept();
    callee.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
    EXPECT_EQ(first_port_of(caller.last<sig_event_conn>().media), 5000);
}

TEST(relay_stacks, a_sip_phone_transfers_a_call_with_and_without_consultation) {
    // Which of the two parties receives an offerless INVITE depends on the references of their
    // channels.
    for (const auto& [consults, step] : {std::pair(false, 1), {false, -1}, {true, 1}, {true, -1}}) {
        SCOPED_TRACE(lib_string("%u %i", consults, step));
        gateway_rig rig;
        rig.kernel.unique_id = 1'000'000;
        rig.kernel.unique_id_step = step;
        rig.start({"gateway GW1 - /prot SIP /addr 192.0.2.3 /port 5060",
                   "gateway GW2 - /prot SIP /addr 192.0.2.4 /port 5062",
                   "gateway GW3 - /prot SIP /addr 192.0.2.5 /port 5064",
                   "route RT0 /from GW1 GW2 /to GW2 4->4 /to GW3 5->5"});
        app_line& phone = rig.phone.add_line({.addr = gateway_addr, .port = 5060});
        app_line& first = rig.first.add_line({.addr = gateway_addr, .port = 5060});
        app_line& second = rig.second.add_line({.addr = gateway_addr, .port = 5060});
        app_call& user = phone.dial(offer_to("40"));
        app_call& transferred = first.accept();
        transferred.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});

        // Plays the media of a phone: sends an offer when requested, and answers offers.
        const auto reply_to = [](const call_media& media, uint16_t port) {
            const bool offered = media.command == channels_command::proposal;
            return app_media(offered ? channels_command::select : channels_command::proposal, port);
        };
        const auto negotiate = [&](app_call& end, uint16_t port) {
            if (!str::contains(end.received(), "SIG_CHANNELS"))
                return;
            const call_media got = end.last<sig_event_channels>().media;
            if (got.command != channels_command::select)
                end.send(sig_event_channels{reply_to(got, port)});
        };
        fty_event_ct_initiate request{.rerouting = party_number::from_text("50")};
        app_call* consultation = consults ? &phone.dial(offer_to("50")) : nullptr;
        if (!consults)
            user.send_facility(request);
        negotiate(transferred, 5002);
        ASSERT_EQ(second.listener.received(), consults ? "SIG_SETUP" : "SIG_SETUP(FTY_CT_SETUP)");
        app_call& target = second.accept();
        target.send(sig_event_conn{.media = reply_to(second.offer().media, 6000)});
        if (consults) {
            consultation->send_facility(fty_event_ct_identify{});
            request.id = consultation->last<fty_event_ct_identify_result>().id;
            user.send_facility(request);
            EXPECT_TRUE(consultation->received_until_release().ends_with("SIG_REL"));
        }
        negotiate(target, 6000);
        negotiate(transferred, 5002);
        negotiate(target, 6000);
        const bool in_setup =
            !consults && second.offer().media.command == channels_command::proposal;
        EXPECT_EQ(first_port_of(in_setup ? second.offer().media
                                         : target.last<sig_event_channels>().media),
                  5002);
        EXPECT_EQ(first_port_of(transferred.last<sig_event_channels>().media), 6000);
        EXPECT_TRUE(user.received_until_release().ends_with("SIG_REL"));
        EXPECT_TRUE(mem_client_count_is("relay_entity", 1));
        target.send(sig_event_rel{});
        EXPECT_TRUE(transferred.received_until_release().ends_with("SIG_REL"));
        EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
    }
}

TEST(relay_stacks, a_call_from_sip_to_h323_carries_facilities_only_if_its_map_translates_them) {
    for (const bool translates : {true, false}) {
        gateway_rig rig;
        rig.start({"gateway GW1 - /prot SIP /addr 192.0.2.4 /port 5060",
                   "gateway GW2 - /prot H323 /addr 192.0.2.1",
                   lib_string("route RT0 /from GW1 /to GW2 0->,,,,GW2,%s", translates ? "i" : "")});
        app_line& from = rig.first.add_line({.addr = gateway_addr, .port = 5060});
        app_line& to = rig.a.add_line({.port = 1720, .options = voip_option::send_facilities});
        app_call& caller = from.dial(offer_to("012"));
        ASSERT_EQ(to.listener.received(), "SIG_SETUP");
        EXPECT_EQ(to.offer().cdpn.digits(), "12");
        EXPECT_EQ(first_port_of(to.offer().media), 4000);
        app_call& callee = to.accept();
        callee.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
        EXPECT_EQ(first_port_of(caller.last<sig_event_conn>().media), 5000);

        caller.send_facility(fty_event_remote_hold{});
        const auto has_facility = [](const event& e) {
            return e.is<sig_event_facility>() && !e.as<sig_event_facility>()->facilities.empty();
        };
        EXPECT_EQ(std::ranges::any_of(callee.events, has_facility), translates);
        caller.send(sig_event_rel{});
        EXPECT_TRUE(callee.received_until_release().ends_with("SIG_REL"));
        EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
    }
}

TEST(relay_stacks, a_sip_phone_does_not_ring_for_a_service_that_its_map_does_not_translate) {
    gateway_rig rig;
    rig.start({"gateway GW1 - /prot H323 /addr 192.0.2.1",
               "gateway GW2 - /prot SIP /addr 192.0.2.5", "route RT0 /from GW1 /to GW2 ->"});
    app_line& pbx = rig.a.add_line(
        {.addr = gateway_addr, .port = 1720, .options = voip_option::send_facilities});
    app_line& phone = rig.second.add_line({.addr = gateway_addr, .port = 5060});
    const auto entity = pbx.sig().create_facility_entity(pbx, 0, 0, "FTY", false);
    app_call& lamp = pbx.dial({.cdpn = party_number::from_text("20"),
                               .sending_complete = true,
                               .facilities = {{entity->encode(fty_event_mwi_activate{})}}},
                              with_channel::no);
    EXPECT_EQ(phone.listener.received(), "");
    EXPECT_EQ(lamp.last<sig_event_rel>().cause.value(), cause_facility_not_implemented);
}

// A transferred caller arrives without an offer. A conference answers without media, and then asks
// for an offer.
TEST(relay_stacks, a_transferred_sip_caller_hears_an_h323_conference) {
    gateway_rig rig;
    rig.start({"gateway GW1 - /prot SIP /addr 192.0.2.4 /port 5060",
               "gateway GW2 - /prot H323 /addr 192.0.2.1", "route RT0 /from GW1 /to GW2 0->"});
    app_line& from = rig.first.add_line({.addr = gateway_addr, .port = 5060});
    app_line& to = rig.a.add_line({.port = 1720});
    sig_event_setup setup = offer_to("012");
    setup.media = {.channel = any_channel};
    app_call& caller = from.dial(std::move(setup));
    const packet no_media = packet_from_type(channels_type::remote);
    caller.send(sig_event_channels{.media = {no_media}});

    app_call& conference = to.accept();
    conference.send(sig_event_conn{.media = {no_media, channels_command::select, any_channel}});
    conference.send(sig_event_channels{.media = {.command = channels_command::request}});
    EXPECT_HAS(caller.received(), "SIG_CONN SIG_CHANNELS");
    caller.send(sig_event_channels{.media = app_media(channels_command::select, 4000)});
    EXPECT_EQ(caller.last<sig_event_channels>().media.command, channels_command::request);
    caller.send(sig_event_channels{.media = app_media(channels_command::proposal, 4002)});
    EXPECT_EQ(first_port_of(conference.last<sig_event_channels>().media), 4002);
    conference.send(sig_event_channels{.media = app_media(channels_command::select, 5000)});
    EXPECT_EQ(first_port_of(caller.last<sig_event_channels>().media), 5000);
}

// A DECT system requests an offer when it joins two calls, even if it hasn't answered one of them.
TEST(relay_stacks, an_h323_callee_gets_the_offer_it_requests_before_the_answer) {
    constexpr void (*requests[])(app_call&, const call_media&) = {
        [](app_call& callee, const call_media& media) { callee.send(sig_event_call_proc{media}); },
        [](app_call& callee, const call_media& media) {
            callee.send(sig_event_alert{.media = media});
        },
        [](app_call& callee, const call_media& media) {
            callee.send(sig_event_alert{});
            callee.send(sig_event_channels{media});
        }};
    for (const bool from_sip : {true, false})
        for (const auto& request : requests) {
            SCOPED_TRACE(lib_string("%u %i", from_sip, &request - requests));
            gateway_rig rig;
            rig.start({from_sip ? "gateway GW1 - /prot SIP /addr 192.0.2.4 /port 5060"
                                : "gateway GW1 - /prot H323 /addr 192.0.2.1",
                       "gateway GW2 - /prot H323 /addr 192.0.2.1",
                       "route RT0 /from GW1 /to GW2 0->"});
            app_line& to = rig.a.add_line({.addr = gateway_addr, .port = 1720});
            app_line& from =
                from_sip ? rig.first.add_line({.addr = gateway_addr, .port = 5060}) : to;
            agreeing_party caller{from.dial(offer_to("012")), 4000}, callee{to.accept(), 5000};
            request(callee.call, {packet_from_type(channels_type::remote),
                                  channels_command::request, any_channel});
            caller.follow();
            callee.follow();
            callee.call.send(sig_event_conn{.media = {.channel = any_channel}});
            caller.follow();
            EXPECT_EQ(callee.sends_to, 4000);
            EXPECT_EQ(caller.sends_to, 5000);
        }
}

// ---- Phones with their own media

call_media phone_media(app_call& phone, channels_command command) {
    phone.channel.send(
        channel_event_init{{.coder = coder::g711a, .frame = 20, .keying = srtp_keying::no_srtp}});
    return {channel_rig::own_media(), command, -1};
}

app_call& answer_with_media(app_line& line) {
    app_call& phone = line.accept();
    phone.send(sig_event_conn{.media = phone_media(phone, channels_command::select)});
    run_for(ticks_per_second);
    return phone;
}

void expect_joined(const app_call& one, const app_call& other) {
    const auto rtp_of = [](const app_call& phone) {
        return std::ranges::find_if(remembering_rtp::all, [&](const auto& rtp) {
            return rtp->owner == phone.channel.partner.get() && !rtp->closed;
        });
    };
    for (const auto& [from, to] :
         {std::pair{rtp_of(one), rtp_of(other)}, {rtp_of(other), rtp_of(one)}}) {
        ASSERT_TRUE(from != remembering_rtp::all.end() && to != remembering_rtp::all.end());
        EXPECT_EQ((*from)->remote.addr, (*to)->own.addr);
        EXPECT_EQ((*from)->remote.rtp_port, (*to)->own.rtp_port);
    }
}

TEST(relay_stacks, a_call_from_sip_to_h323_is_held_and_transferred) {
    constexpr uint32_t efc = call_option::faststart | call_option::h245_tunneling;
    for (const auto& [options, hangs_up] : {std::pair(efc, false),
                                            {efc, true},
                                            {efc | call_option::no_efc, false},
                                            {+call_option::faststart, false},
                                            {+call_option::h245_tunneling, false},
                                            {0u, false}}) {
        SCOPED_TRACE(lib_string("%u %u", options, hangs_up));
        const remembering_rtp::in_use rtp;
        gateway_rig rig;
        const auto media = start_module<module_entity>("media", "MEDIA");
        rig.start({"gateway GW1 - /prot SIP /addr 192.0.2.4 /port 5060",
                   "gateway GW2 - /prot H323 /addr 192.0.2.1",
                   "gateway GW3 - /prot SIP /addr 192.0.2.5 /port 5064",
                   "route RT0 /from GW1 /to GW2 0->,,,,GW2,i",
                   "route RT1 /from GW2 /to GW3 3->,,,,GW3,i"});
        app_line& from = rig.first.add_line({.addr = gateway_addr, .port = 5060});
        app_line& third = rig.second.add_line({.addr = gateway_addr, .port = 5060});
        app_line& to = rig.a.create_line({.port = 1720, .options = voip_option::send_facilities});
        to.call_options = options;
        to.listen();

        app_call& caller = from.new_call(with_channel::yes);
        sig_event_setup setup = offer_to("012");
        setup.media = phone_media(caller, channels_command::proposal);
        caller.send(std::move(setup));
        app_call& callee = answer_with_media(to);
        expect_joined(caller, callee);

        h450_entity services(callee, 0, 0, "H450", false);
        const auto asked_of_callee = [&] {
            std::string names;
            for (const event& e : std::exchange(callee.events, {}))
                if (const auto* facilities = e.as<sig_event_facility>())
                    for (const event& facility : services.decode_list(facilities->facilities))
                        (names += facility.type()->name) += ' ';
            return names;
        };
        asked_of_callee();
        caller.send_facility(fty_event_remote_hold{});
        EXPECT_EQ(asked_of_callee(), "FTY_REMOTE_HOLD ");

        caller.send_facility(fty_event_ct_initiate{.rerouting = party_number::from_text("30")});
        if (hangs_up) // without waiting for the target
            caller.send(sig_event_rel{});
        ASSERT_EQ(third.listener.received(), "SIG_SETUP(FTY_CT_SETUP)");
        app_call& target = answer_with_media(third);
        EXPECT_EQ(asked_of_callee(), "FTY_REMOTE_RETRIEVE FTY_CT_COMPLETE ");
        expect_joined(callee, target);

        callee.forget();
        callee.send(sig_event_rel{});
        for (app_call* phone : {&caller, &callee, &target}) {
            // The call layer doesn't borrow the RTP channel.
            phone->channel.send(channel_event_media_reject{});
            const std::string received = phone->received_until_release();
            EXPECT_TRUE(received.ends_with("SIG_REL")) << received;
        }
        EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
        EXPECT_TRUE(mem_client_count_is("h323_channel", 0));
    }
}

} // namespace
} // namespace tarv_os
