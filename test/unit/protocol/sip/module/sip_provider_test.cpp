// The SIP module itself: its start line, its commands and its services.
#include "common/protocol/sip/module/sip_module.h"

#include "common/os/log_events.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_cause_map.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

struct words_of {
    explicit words_of(std::string text) : line(std::move(text)) {}
    operator arguments() const { return cut.words; }

    std::string line;
    command_words cut = lib_tokenize(line.data(), 1024);
};

struct module_rig : sip_rig {
    using sip_rig::sip_rig;
    ~module_rig() {
        sip_q931_map = sip_code_map = {};
        sip_host_cache::instance() = {};
    }

    sip& module() const { return static_cast<sip&>(provider()); }
    std::string command(const std::string& line) {
        admin.forget();
        admin.send(module_event_cmd{.data = packet(line)});
        const auto* answer = admin.events.back().as<module_event_cmd_result>();
        return answer ? answer->data.str() : "no answer";
    }
};

} // namespace

// ---- The start line

TEST(sip_provider, reads_its_start_line) {
    const struct {
        const char* behind_providers;
        uint32_t limit;
        bool tcp, log, traced;
    } cases[] = {
        {"", 0x80000},
        {"0", 0x80000},
        {"1000000", 0x1000000},
        {"2000000", 0x80000},
        {"/trace", 0x80000, false, false, true},
        {"TCP", 0x80000, true},
        {"a000 TCP /log", 0xa000, true, true},
        {"0 /log TCP", 0x80000, false, true},
        {"0 /unknown word TCP /log /trace", 0x80000, true, true, true},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.behind_providers);
        const sip_start_line line(
            words_of(std::string("SIP0 0 UDP UDP6 LOG DNS ") + expected.behind_providers));
        EXPECT_EQ(line.dns_provider, "DNS");
        EXPECT_EQ(line.overload_limit, expected.limit);
        EXPECT_EQ(line.tcp, expected.tcp);
        EXPECT_EQ(line.traces.log, expected.log);
        EXPECT_EQ(line.traces.message && line.traces.dtls, expected.traced);
    }
}

TEST(sip_provider, a_new_line_replaces_all_options) {
    module_rig rig("/pai /uri-scheme sips /nat-keepalive-interval 0x10 /fixed-media-addr 10.1.1.1 "
                   "/pcap /q931-maps 01930015");
    const sip_settings& settings = rig.module().settings;
    EXPECT_TRUE(settings.pai && rig.module().trace);
    EXPECT_EQ(settings.uri_scheme, "sips");
    EXPECT_EQ(settings.nat_keepalive_interval, 16u);
    EXPECT_EQ(settings.fixed_media_addr, ip_addr::v4(10, 1, 1, 1));
    signaling& gateway = rig.add_gateway();
    EXPECT_TRUE(gateway.trace);

    rig.reconfigure("TCP /epid");
    EXPECT_TRUE(settings.epid);
    EXPECT_FALSE(settings.pai || gateway.trace);
    EXPECT_EQ(settings.uri_scheme, "sip");
    EXPECT_EQ(settings.nat_keepalive_interval, 30u);
    EXPECT_EQ(rig.module().map_q931_to_sip(21), 603u);
    EXPECT_EQ(rig.module().get_protocol(), voip_protocol::sip);
}

TEST(sip_provider, uses_the_protocol_of_its_provider_and_line) {
    const std::tuple<const char*, sip_protocol, voip_protocol, const char*> cases[] = {
        {"", sip_protocol::udp, voip_protocol::sip, "_sip._udp."},
        {"/microsoft-stuff", sip_protocol::tcp, voip_protocol::tsip, "_sip._tcp."},
        {"TCP", sip_protocol::tls, voip_protocol::sips, "_sips._tcp."},
        {"/microsoft-stuff", sip_protocol::tls, voip_protocol::sips, "_sipinternaltls._tcp."},
    };
    for (const auto& [options, network, protocol, prefix] : cases) {
        module_rig rig(options, network);
        EXPECT_EQ(rig.module().get_protocol(), protocol);
        EXPECT_STREQ(rig.module().srv_prefix(), prefix);
    }
}

// Scripts choose TLS by this name, because their doubles of a network have no TLS.
TEST(sip_provider, uses_tls_if_its_first_provider_is_named_so) {
    stack_kernel kernel;
    running_time time;
    const auto tls = start_module<fake_network>("test_fake_network", "TLS0");
    const auto plain = start_module<fake_network>("test_fake_network", "NET");
    const std::pair<const char*, voip_protocol> cases[] = {
        {"TLS0 NET", voip_protocol::sips},
        {"- TLS0", voip_protocol::sips},
        {"NET TLS0", voip_protocol::sip},
    };
    for (const auto& [providers, protocol] : cases) {
        const auto module = std::make_unique<sip>(words_of(lib_string("SIP0 0 %s", providers)));
        EXPECT_EQ(module->get_protocol(), protocol) << providers;
    }
}

TEST(sip_provider, runs_without_providers) {
    stack_kernel kernel;
    running_time time;
    const auto alone = std::make_unique<sip>(words_of("ALONE"));
    EXPECT_EQ(kernel.debug, "SIP: IP4 provider not found!\nSIP: IP6 provider not found!\n"
                            "SIP: Log provider not found!\nSIP: DNS provider not found!\n");
    EXPECT_FALSE(alone->is_local_addr(ip_addr::v4(10, 0, 0, 1)));
    EXPECT_FALSE(alone->dns().ask("example.com", {.owner = alone.get()}));
}

TEST(sip_provider, all_its_memory_classes_can_be_counted) {
    for (const char* name : {"sip", "sip_call", "sip_call_user", "sip_channel", "sip_client",
                             "sip_context", "sip_dns_query_context", "sip_gpi_ctx", "sip_reg",
                             "sip_registrar", "sip_signaling", "sip_subscription"})
        EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
}

// ---- Cause maps

TEST(sip_provider, maps_causes) {
    const std::string forty_rows = [] {
        std::string rows;
        for (int n = 0; n < 40; ++n)
            rows += "01940001";
        return rows;
    }();
    const std::tuple<std::string, uint8_t, unsigned> cases[] = {
        {"", 17, 486},
        {"", 99, 603},
        {"/q931-maps 01930015", 21, 403},
        {"/q931-maps 00150193", 21, 603},
        {"/q931-maps 01e0001501930015", 21, 480},
        {"/q931-maps 01e00015 /cause-21-to-403", 21, 403},
        {"/q931-maps 0193001", 1, 404},   // incomplete row
        {"/q931-maps 00000000", 0, 603},  // empty row
        {"/q931-maps 01f30011", 17, 486}, // ignored: 499 isn't a known response code
        {"/q931-maps " + forty_rows + "01930015", 21, 603},
    };
    for (const auto& [options, cause, code] : cases)
        EXPECT_EQ(module_rig(options).module().map_q931_to_sip(cause), code) << options;

    module_rig rig("/sip-maps 00150193");
    // A second module without maps doesn't change the maps of the first.
    const auto second = std::make_unique<sip>(words_of("SIP1"));
    EXPECT_EQ(sip_cause_of_code(403), 21);
    EXPECT_EQ(sip_cause_of_code(486), 17);
    EXPECT_EQ(sip_cause_of_code(402), 0);
}

TEST(sip_provider, a_form_stores_its_maps) {
    module_rig rig("/pai /product-id a&b /sip-maps 00150193");
    const std::string shown = "pai=\"true\" product-id=\"a&amp;b\"><q931-cause-mappings/>"
                              "<sip-code-mappings><map sip-code=\"403\" sip-cause=\"21\"/>"
                              "</sip-code-mappings></info>";
    EXPECT_EQ(rig.command("xml-info"), "<info " + shown);

    rig.command("form /userlevel 1 /q931-cause 21 /q931-code 0x193 /q931-cause 0 /q931-code 404 "
                "/sip-code 404 /q931-cause 017 /q931-code 480 /sip-code 486 /sip-cause");
    std::string lines;
    for (const event& e : rig.admin.events)
        lines += e.as<module_event_config>()->data.str() + '\n';
    EXPECT_EQ(lines, "rem SIP0 /q931-maps /sip-maps\n"
                     "add SIP0 /q931-maps 0193001501e0000f /sip-maps \nwrite\nactivate\n");

    EXPECT_EQ(rig.command("form /userlevel 2"), "<info userlevel=\"2\" " + shown);
    rig.admin.forget();
    for (const char* received : {"", "", "", "MODULE_CMD_RESULT", ""}) {
        rig.admin.send(module_event_config_result{});
        EXPECT_EQ(rig.admin.received(), received);
    }
    EXPECT_EQ(rig.admin.last<module_event_cmd_result>().data.str(),
              "<info userlevel=\"1\" " + shown);
}

// ---- Commands

TEST(sip_provider, answers_commands) {
    module_rig rig;
    const std::pair<const char*, const char*> cases[] = {
        {"", "ok\r\n"},
        {"auto_answer=1 silent_mode=0 cw_disabled= re_keying", "ok\r\n"},
        {"re_keying now", "Syntax error!\r\n"},
        {"replace", "ok\r\n"},
        {"nat-type", "NAT type discovered: Unknown\r\n"},
        {"trans", ""},
    };
    for (const auto& [line, answer] : cases)
        EXPECT_EQ(rig.command(line), answer) << line;

    rig.add_gateway();
    rig.request("OPTIONS");
    EXPECT_TRUE(rig.command("trans").starts_with(" [1] o<- OPTIONS state=Completed seq=1 "));
}

TEST(sip_provider, reports_its_state) {
    module_rig rig;
    event_recorder<> gatekeeper;
    rig.add_registrar(gatekeeper, "pbx.example.com");
    rig.add_interface({.voip_type = as_registrar});
    rig.add_gateway();
    rig.connect_incoming();
    rig.add_started({.addr = rig.peer.addr.addr,
                     .voip_type = as_endpoint,
                     .alias = sip_aliases_of_user("anna")});
    rig.pass(1);
    sip_host_cache::instance().add_srv("example.com", "proxy.example.com", 5061);
    sip_host_cache::instance().add("proxy.example.com", ip_addr::v4(192, 0, 2, 1), 5061);

    const std::string proxies = "\t\t Proxy[0]: 10.0.0.9 (10.0.0.9:5060 ) [00000000]\r\n"
                                "\t\t Proxy[1]:  () [00000000]\r\n"
                                "\t\t Proxy[2]:  () [00000000]\r\n"
                                "\t\t Proxy[3]:  () [00000000]\r\n";
    const std::string addresses = "\t\t STUN: [::]:0\r\n"
                                  "\t\t Local: 10.0.0.1:5060\r\n"
                                  "\t\t Mapped: [::]:0\r\n";
    EXPECT_EQ(rig.command("info"), lib_string("General:\r\n"
                                              "\t Allocations: %u/%u (Bytes)\r\n"
                                              "Interfaces:\r\n",
                                              SIPMessage::allocations().alloc_size,
                                              SIPMessage::allocations().alloc_size_max) +
                                       "\t [SIG.0]\r\n"
                                       "\t\t Type: Registrar Signaling\r\n" +
                                       addresses +
                                       "\t\t Domain: pbx.example.com\r\n"
                                       "\t [SIG.0]\r\n"
                                       "\t\t Type: Without Registration\r\n"
                                       "\t\t Federation: 0\r\n"
                                       "\t\t Local-Domain: \r\n" +
                                       addresses + proxies +
                                       "\t\t Filter: 10.0.0.9/::\r\n"
                                       "\t\t STUN:  ()\r\n"
                                       "\t\t Outbound Subscriptions:\r\n"
                                       "\t [SIG.0]\r\n"
                                       "\t\t Type: Register as Endpoint\r\n"
                                       "\t\t init_state: 5(0)\r\n"
                                       "\t\t State: Registering\r\n"
                                       "\t\t AOR: sip:anna@10.0.0.9\r\n"
                                       "\t\t Contact: sip:anna@10.0.0.1:40001;transport=UDP\r\n"
                                       "\t\t Local: 10.0.0.1:40001\r\n"
                                       "\t\t Mapped: [::]:0\r\n"
                                       "\t\t Remote: 10.0.0.9:5060 (Primary)\r\n" +
                                       proxies +
                                       "\t\t STUN:  ()\r\n"
                                       "\t\t Outbound Subscriptions:\r\n"
                                       "Registrars:\r\n"
                                       "\t [SIP_RAS_APP.0]\r\n"
                                       "\t\t Domain: pbx.example.com\r\n"
                                       "\t\t Port: 5060\r\n"
                                       "Clients:\r\n"
                                       "\t [SIP-CLIENT.0]\r\n"
                                       "\t\t AOR: sip:100@10.0.0.9\r\n"
                                       "\t\t Contact: (NULL)\r\n"
                                       "\t\t Local: 10.0.0.1:5060\r\n"
                                       "\t\t Remote: 10.0.0.9:5060\r\n"
                                       "\t\t Product: (NULL) / (NULL)\r\n"
                                       "\t\t State: Unregistered\r\n"
                                       "\t\t Timer: off\r\n"
                                       "\t\t Inbound Subscriptions:\r\n"
                                       "DNS Cache: 2 entries\r\n"
                                       "\texample.com = proxy.example.com:5061\r\n"
                                       "\tproxy.example.com = 192.0.2.1:5061\r\n");
}

TEST(sip_provider, lists_subscriptions_found_by_their_dialog) {
    module_rig rig;
    rig.add_gateway();
    const sip_extra lamp{"Event: message-summary\r\nExpires: 600\r\n"};
    rig.request("SUBSCRIBE", lamp);
    rig.accept().send(sig_event_conn{});
    rig.peer.join(rig.last("200"));
    rig.peer.addr.port = 5070; // from this port, only the dialog identifies the sender
    rig.request("SUBSCRIBE", lamp);
    rig.pass(2 * ticks_per_second);

    const std::string info = rig.command("info");
    const size_t begin = info.find("\t\t Inbound");
    EXPECT_EQ(info.substr(begin, info.find("DNS Cache") - begin),
              lib_string("\t\t Inbound Subscriptions:\r\n"
                         "\t\t\t [message-summary]\r\n"
                         "\t\t\t\t Local-URI:  %s \r\n"
                         "\t\t\t\t Remote-URI: <sip:100@10.0.0.9>;tag=p \r\n"
                         "\t\t\t\t Call-ID:    c1 \r\n"
                         "\t\t\t\t Call:       0 \r\n"
                         "\t\t\t\t Eventlist:  0 \r\n"
                         "\t\t\t\t Timer:      600/602\r\n",
                         rig.peer.other));
}

TEST(sip_provider, replaces_outgoing_calls_on_command) {
    module_rig rig;
    rig.add_gateway();
    rig.connect_incoming();
    rig.peer = {};
    rig.connect_outgoing();
    EXPECT_EQ(rig.command("replace"), "ok\r\n");
    ASSERT_EQ(rig.sent(), "INVITE");
    EXPECT_TRUE(rig.last("INVITE").header("Replaces").starts_with(rig.peer.call_id + ";to-tag=p;"));
}

// ---- Interfaces

TEST(sip_provider, reuses_an_interface_with_an_unchanged_configuration) {
    module_rig rig("/ice-disabled");
    const signaling_config first{.addr = rig.peer.addr.addr, .gk_id = "bücher.example"};
    auto& old = static_cast<sip_signaling&>(rig.add_interface(first));
    EXPECT_EQ(old.config.domain, "xn--bcher-kva.example");

    const std::pair<void (*)(signaling_config&), bool> cases[] = {
        {[](signaling_config& c) { c.port = 5060; }, true},
        {[](signaling_config& c) { c.options = 1; }, true},
        {[](signaling_config& c) { c.port = 5070; }, false},
        {[](signaling_config& c) { c.voip_type = as_enum_gateway; }, false},
        {[](signaling_config& c) { c.gk_id = "example.com"; }, false},
        {[](signaling_config& c) { c.authorization_name = "anna"; }, false},
    };
    for (const auto& [change, taken] : cases) {
        signaling_config config = first;
        config.existing = &old;
        config.user = &rig.admin;
        change(config);
        signaling* made = rig.provider().create_voip_signaling(config);
        EXPECT_EQ(made == &old, taken);
        EXPECT_EQ(made->user(), &rig.admin);
        if (!taken)
            rig.admin.send(serial_event_close{.closing = made});
    }
    EXPECT_EQ(old.config.options, 0x101u);
    EXPECT_TRUE(mem_client_count_is("sip_signaling", 1));

    rig.admin.send(serial_event_close{.closing = &old});
    EXPECT_TRUE(mem_client_count_is("sip_transport", 0));
}

// ---- Services

TEST(sip_provider, a_nonce_lasts_five_minutes) {
    module_rig rig;
    const std::string first = rig.module().nonce();
    EXPECT_EQ(first.size(), 32u);
    rig.pass(299 * ticks_per_second);
    rig.module().refresh_nonce();
    EXPECT_EQ(rig.module().nonce(), first);
    rig.pass(2 * ticks_per_second);
    rig.module().refresh_nonce();
    EXPECT_NE(rig.module().nonce(), first);
}

TEST(sip_provider, logs_registrations_on_demand) {
    packet aliases = sip_aliases_of_user("jürgen\r\n");
    sip_alias_list_merge(aliases, sip_aliases_of_user("+49"));
    sip_alias_list_merge(aliases, sip_aliases_of_user("+49"));
    const sip_log_entry entry{"GK",    "REGISTER-REJ",
                              "pbx",   {ip_addr::v4(10, 0, 0, 9), 5060},
                              aliases, "Authentication failed"};
    for (const bool wanted : {false, true}) {
        module_rig rig(wanted ? "/log" : "");
        rig.module().log_line(entry);
        rig.pass(0);
        ASSERT_EQ(rig.log.received(), wanted ? "LOG_PACKET" : "");
        if (wanted) {
            EXPECT_EQ(rig.log.last<log_event_packet>().data.str(),
                      "GK 0 REGISTER-REJ(10.0.0.9:5060),DOMAIN=pbx,NAME:jürgen  ,NUMBER:+49,"
                      "Reason=Authentication failed");
        }
    }
}

TEST(sip_provider, a_dns_answer_for_a_deleted_user_is_dropped) {
    module_rig rig;
    signaling& gateway = rig.add_started({.gk_id = "example.com"});
    const context_t query = rig.dns.last<dns_event_query>().context;
    rig.admin.send(serial_event_close{.closing = &gateway});
    rig.forget();
    rig.dns.send(dns_event_query_result{.context = query});
    EXPECT_EQ(rig.kernel.debug, "sip::serial_event(DNS_QUERY_RESULT) Not found\n");
    EXPECT_TRUE(mem_client_count_is("sip_dns_query_context", 0));
}

TEST(sip_provider, a_corrected_stun_server_is_asked_for_the_type_of_nat) {
    module_rig rig;
    const sip_socket_addr wrong{ip_addr::v4(192, 0, 2, 1), 3478};
    const sip_socket_addr right{ip_addr::v4(192, 0, 2, 2), 3478};
    rig.module().nat().start(wrong);
    rig.pass(60 * ticks_per_second);
    EXPECT_EQ(rig.command("nat-type"), "NAT type discovered: Blocked\r\n");
    rig.module().nat().start(right);
    rig.pass(60 * ticks_per_second);
    EXPECT_TRUE(std::ranges::any_of(rig.net.take_sent(),
                                    [&](const auto& request) { return request.to == right; }));
}

TEST(sip_provider, blocked_nat_discovery_raises_one_alarm_and_tries_both_servers) {
    module_rig rig;
    const sip_socket_addr first{ip_addr::v4(192, 0, 2, 1), 3478};
    const sip_socket_addr reserve{ip_addr::v4(192, 0, 2, 2), 3479};
    rig.module().nat().start(first, reserve);
    rig.module().nat().start(reserve); // ignored, because a discovery is running

    std::vector<sip_socket_addr> asked;
    for (int second = 0; second < 60 && asked.size() < 3; ++second) {
        for (const auto& request : rig.net.take_sent())
            if (asked.empty() || asked.back() != request.to)
                asked.push_back(request.to);
        rig.pass(ticks_per_second);
    }
    EXPECT_EQ(asked, (std::vector{first, reserve, first}));
    ASSERT_EQ(rig.log.received(), "LOG_ALARM");
    const auto& alarm = rig.log.last<log_event_alarm>();
    EXPECT_EQ(lib_string("%x %s %s %s %s", alarm.code, alarm.source, alarm.message,
                         alarm.details.str(), alarm.style_sheet),
              "70001 SIP0 NAT discovery failed <stun addr='192.0.2.1' port='3478'/> fault_sip.xsl");

    rig.admin.send(stun_event_discovery_result{.nat_type = stun_nat_type::full_cone_nat});
    EXPECT_EQ(rig.log.received(), "LOG_ALARM_CLEAR");
    EXPECT_EQ(rig.command("nat-type"), "NAT type discovered: Full cone NAT\r\n");
    rig.net.take_sent();
    rig.module().nat().start(reserve); // ignored, because the type is known
    EXPECT_TRUE(rig.net.take_sent().empty());
}
