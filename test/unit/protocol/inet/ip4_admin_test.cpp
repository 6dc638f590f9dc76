#include "common/protocol/inet/ip4/admin/pppif_config.h"
#include "common/protocol/inet/ip4/ppp_factory.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/inet/ip_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

class ip4_admin : public testing::Test, protected ip_rig {};

// A link that dials on demand, and records its commands.
struct stub_link final : ppp_link {
    static inline std::string did;
    stub_link(int index, const char* name) : ppp_link(netif_type::isdn, index, name) {
        did += "made ";
    }

    void transmit(packet, uint8_t, ip4_addr next_hop) override {
        did += "to " + next_hop.str() + " ";
    }
    bool connected() const override { return false; }
    bool route_active() const override { return true; }
    const char* state_text() const override { return "idle"; }
    void disable() override { did += "disabled "; }
    void dial() override { did += "dialled "; }
};

struct stub_links final : ppp_factory {
    static inline net_prot* stack_of_links = nullptr;
    std::unique_ptr<ppp_link> create(int index, const char* name, net_prot& stack,
                                     const pppif_config& config) override {
        stack_of_links = &stack;
        stack.add_route_list(index, config.rt, name);
        return std::make_unique<stub_link>(index, name);
    }
    void configure(arguments) override {}
};

class ip4_links : public ip4_admin {
protected:
    ip4_links() {
        for (const char* port : {"BRI1", "BRI2", "PPPOE0", "PPTP"})
            start("test_recording_log", port);
        ppp_factory_create = [](serial&, serial*) -> std::unique_ptr<ppp_factory> {
            return std::make_unique<stub_links>();
        };
        start_ip4();
        ppp_factory_create = nullptr;
    }
    static std::string did() { return std::exchange(stub_link::did, {}); }
    ~ip4_links() override { did(); }
};

} // namespace

TEST_F(ip4_admin, options_reach_the_layers_and_dhcp_has_priority) {
    start_ip4("/addr 192.0.2.1",
              "/priority-tos 0x10;0x20 /priority-tos2 8 /rtp-base 20000 /rtp-range 201 "
              "/udp-nat-base 20100 /udp-nat-range 9 /local-nets 192.0.2.7:255.255.255.0,0.0.0.0");
    EXPECT_EQ(
        command("IP0", "xml-info /userlevel <1>"),
        R"(<info userlevel='&lt;1&gt;' priority-tos="0x10;0x20" priority-tos2="8" rtp-base="20000" )"
        R"(rtp-range="201" udp-nat-base="20100" udp-nat-range="9" manufacturer_name="MANUFACTURER">)"
        R"(<local-nets><net addr="192.0.2.7" mask="255.255.255.0"/><net addr="0.0.0.0"/></local-nets>)"
        R"(<act-priority-tos t0="0x10" t1="0x68" t2="0x8"/>)"
        R"(<udp-ports udp-low="2050" udp-high="65534" rtp-low="20000" rtp-high="20202" nat-low="0" )"
        R"(nat-high="0" nat-error="Invalid NAT port range!"/>)"
        R"(<active-local-nets><net addr="192.0.2.0" mask="255.255.255.0"/></active-local-nets>)"
        R"(<flags nat-present="false"/></info>)");
    EXPECT_TRUE(admin.ask(ip4(), socket_event_addr_check_local{addr_of("192.0.2.9")}).result);

    vars.publish("DYN-CONFIG", "DHCP", -1,
                 R"(<config rtp-base="30000" local-nets="198.51.100.9"/>)");
    serial_queue_run();
    EXPECT_HAS(command("IP0", "xml-info"),
               R"(rtp-low="30000" rtp-high="30202" nat-low="20100" nat-high="20109"/>)");
    EXPECT_FALSE(admin.ask(ip4(), socket_event_addr_check_local{addr_of("192.0.2.9")}).result);
    EXPECT_STREQ(vars.value("VOIP", "LOCAL-NETS").c_str(), "198.51.100.9:255.255.255.255");
}

TEST_F(ip4_admin, forms_are_stored_as_lines) {
    start_ip4(
        "/addr 192.0.2.1 /proxy-arp /mtu 1400 /rt 198.51.100.0:255.255.255.0:192.0.2.7,203.0.113.1",
        "/trace /rtp-base 20000");
    const struct {
        const char* form;
        std::string lines;
        const char* shown;
    } cases[] = {
        {"form /rtp-base /tcp-log on /ip-trace off /unknown 1 /local-nets.a-0 198.51.100.1 "
         "/local-nets.a-1 192.0.2.0 /local-nets.m-1 255.255.255.0 /admin-dialin on",
         "change IP0 RT1\nchange IP0 RT2 /net 192.168.0.254 /mask 255.255.255.255 /if local\n"
         "change IP0 /trace /tcp-log /local-nets 192.0.2.0:255.255.255.0,198.51.100.1\n",
         "<info trace="},
        {"ETH0 form /addr 192.0.2.2 /del %2Fproxy-arp+%2Fmtu /a-2 203.0.113.2 /a-0 198.18.0.0 /g-0 "
         "192.0.2.8 /gw 192.0.2.254",
         "change IP0 RT0 /gateway 192.0.2.254\nchange IP0 ETH0 /addr 192.0.2.2 /rt "
         "203.0.113.2,198.18.0.0::192.0.2.8\n",
         "<info primary=\"true\""},
        {"ETH0 form /host-if x%20/disabled%0Areset /gw 1%0Areset /a-0 nonsense",
         "change IP0 RT0 /gateway 1%0Areset\nchange IP0 ETH0 /addr 192.0.2.1 /proxy-arp /mtu 1400 "
         "/host-if x%20/disabled%0Areset\n",
         "error=\"bad routing info\""},
        {"ETH0 form /disabled on", "change IP0 ETH0 /addr 192.0.2.1 /proxy-arp /mtu 1400\n",
         "error=\"Disabling all interfaces is not permitted, enable another interface before\""},
        {"ETH0 form /addr 192.0.2.2 /userlevel 1", "", "<info userlevel='1' "},
        {"form /trace off /userlevel 1", "", "<info userlevel='1' "},
    };
    for (const auto& c : cases) {
        const std::string answer = command("IP0", c.form);
        EXPECT_HAS(answer, c.shown);
        EXPECT_EQ(stored, c.lines + (c.lines.empty() ? "" : "write\nactivate\n"));
    }
    EXPECT_EQ(command("IP0", "ETH1 form") + command("IP0", "XML-INFO") + command("IP0", ""), "");
}

TEST_F(ip4_admin, some_changes_wait_for_a_restart) {
    start_ip4();
    const auto needs_restart = [&] {
        return str::contains(command("IP0", "xml-info"), "reset=\"true\"");
    };
    for (const char* server : {"192.0.2.53", "192.0.2.54"}) {
        line(lib_string("IP0 ethif ETH0 /addr 192.0.2.1 /dns %s", server));
        EXPECT_STREQ(vars.value("IP0", "DNS0").c_str(), server);
    }
    EXPECT_TRUE(line("IP0 ethif ETH0 /addr 192.0.2.1 /rt 203.0.113.0:255.255.255.0:192.0.2.7"));
    EXPECT_FALSE(needs_restart());
    const std::string routes = command("IP0", "ip-routes");
    EXPECT_HAS(routes, "203.0.113.0");
    line("IP0 ethif ETH0 /addr 192.0.2.1 /vlan-id 5");
    EXPECT_TRUE(needs_restart());
    EXPECT_FALSE(line("IP0 ethif ETH1 /addr 198.51.100.1"));
    EXPECT_TRUE(line("IP0 rtadd RT0 /gateway 192.0.2.254"));
    EXPECT_EQ(command("IP0", "ip-routes"), routes);
    EXPECT_FALSE(line("IP0 rtadd RT4") || line("IP0 pppif PPP0") || line("IP0 ethif NOWHERE"));
}

TEST_F(ip4_admin, lines_are_applied_after_a_return_to_the_usual_mtu) {
    start_ip4("/addr 192.0.2.1 /mtu 1400");
    line("IP0 ethif ETH0 /addr 192.0.2.1");
    line("IP0 rtadd RT0 /gateway 192.0.2.254");
    EXPECT_HAS(command("IP0", "ip-routes"), "192.0.2.254");
}

TEST_F(ip4_admin, dns_servers_come_from_a_line_that_has_some) {
    start_ip4("/addr 192.0.2.1 /dns 192.0.2.53");
    attach("IP0", eth1, "/addr 198.51.100.1 /dns 198.51.100.53");
    EXPECT_STREQ(vars.value("IP0", "DNS0").c_str(), "192.0.2.53");
    line("IP0 ethif ETH0 /addr 192.0.2.1");
    EXPECT_STREQ(vars.value("IP0", "DNS0").c_str(), "198.51.100.53");
    line("IP0 ethif ETH1 /addr 198.51.100.1");
    EXPECT_STREQ(vars.value("IP0", "DNS0").c_str(), "0.0.0.0");
}

TEST_F(ip4_admin, the_configured_dns_servers_return_when_a_lease_has_ended) {
    start_ip4("/addr 192.0.2.1 /dns 192.0.2.53");
    attach("IP0", eth1, "");
    socket_event_if_config lease{.ifname = str::to_id8("ETH1"),
                                 .action = socket_event_if_config::bound,
                                 .addr = {198, 51, 100, 1},
                                 .dns1 = {198, 51, 100, 53}};
    tell("IP0", lease);
    EXPECT_STREQ(vars.value("IP0", "DNS0").c_str(), "198.51.100.53");
    lease = {.ifname = lease.ifname, .action = socket_event_if_config::lost};
    tell("IP0", lease);
    EXPECT_STREQ(vars.value("IP0", "DNS0").c_str(), "192.0.2.53");
}

TEST_F(ip4_admin, a_gateway_from_dhcp_replaces_the_configured_one) {
    start_ip4();
    attach("IP0", eth1, "");
    line("IP0 rtadd RT0 /if ETH1 /gateway 198.51.100.7");
    constexpr std::array<uint8_t, 4> none{}, leased{198, 51, 100, 254};
    for (const auto& gateway : {leased, none, leased}) {
        tell("IP0", socket_event_if_config{.ifname = str::to_id8("ETH1"),
                                           .action = socket_event_if_config::bound,
                                           .addr = {198, 51, 100, 1},
                                           .gateway = gateway});
        const std::string routes = command("IP0", "ip-routes");
        EXPECT_EQ(str::contains(routes, "gw='198.51.100.254'"), gateway == leased);
        EXPECT_EQ(str::contains(routes, "gw='198.51.100.7'"), gateway == none);
    }
}

TEST_F(ip4_links, texts_are_read_and_written) {
    using rows = std::initializer_list<std::pair<const char*, const char*>>;
    const ppp_ports ports;
    for (const auto& [given, written] : rows{{"PPPOE", "PPPOE0"},
                                             {"BRI1:b2,PPTP,BRI9,BRI2", "BRI1:b2,BRI2"},
                                             {"PPTP,BRI1", "PPTP"}})
        EXPECT_EQ(ppp_port_list::read(given, ports).str(), written);
    EXPECT_HAS(kernel.debug, "ip_config: illegal port 'PPTP'\nip_config: unknown port 'BRI9'");
    for (const auto& [given, written] : rows{{"MPPE", "mppe,key-40"},
                                             {"mppe,key-128,stateless", "mppe,stateless,key-128"},
                                             {"key-40", ""}})
        EXPECT_EQ(ppp_compression::read(given).str(), written);
    for (const auto& [given, written] :
         rows{{"100,a%2Cb,secret,192.0.2.1,,1,,,0,100", "100,a%2Cb,,192.0.2.1,,1,,,0,100"},
              {"100,,,,,7,,,1,576", "100"},
              {",,,,,,,,,31", ""}})
        EXPECT_EQ(ppp_link_end::read(given).str(), written);
}

TEST_F(ip4_links, follow_their_lines_and_commands) {
    const std::string own_line = "IP0 pppif PPP0 /name Head+office /port BRI1:b1 /rt "
                                 "203.0.113.0:255.255.255.0 /local ,anna,secret";
    EXPECT_TRUE(line(own_line));
    line(own_line);
    line(own_line + " /disable");
    line(own_line + " /disable /mtu 600");
    EXPECT_EQ(did(), "made disabled made ");
    EXPECT_STREQ(vars.value("PPP0", "LOCAL-AUTH").c_str(), "secret");
    EXPECT_FALSE(line("IP0 pppif TOOLONG0") || line("IP0 pppif ETH0"));

    socket_end own(ip4(), socket_type::datagram);
    own.send(socket_event_sendto{addr_of("203.0.113.5"), 9});
    tell("IP0", module_event_stop{.what = 1});
    tell("IP0", module_event_stop{.what = 0});
    EXPECT_HAS(command("IP0", "ip-routes"), "id='PPP0' state='idle (route active)'");
    EXPECT_EQ(command("IP0", "ip-interfaces /id PPP0 /op dial"),
              "<info op='dial'><ni ifnum='2' id='PPP0' name='Head office' type='ISDN' ip='0.0.0.0' "
              "state='idle' time='**.**.** **:**'/></info>");
    EXPECT_EQ(command("IP0", "ip-interfaces /op '><x").substr(0, 31),
              "<info op='&apos;&gt;&lt;x'><ni ");
    command("IP0", "ip-interfaces /id PPP0 /op dial /userlevel 1");
    EXPECT_EQ(did(), "to 203.0.113.5 disabled dialled ");
    command("IP0", "ip-interfaces /id PPP0 /op enable");
    EXPECT_EQ(stored, "rem IP0 PPP0 /disable\nwrite\nactivate\n");
    EXPECT_EQ(command("IP0", "ip-pppconfig"), "<info><x id='PPP0' name='Head office'/></info>");
}

TEST_F(ip4_links, give_the_configured_dns_servers_back) {
    line("IP0 ethif ETH0 /addr 192.0.2.1 /dns 192.0.2.53");
    line("IP0 pppif PPP0 /port BRI1:b1");
    const link_addresses learned{.dns1 = ip4_addr::parse("203.0.113.53")};
    stub_links::stack_of_links->set_dynamic(2, learned, "PPP0");
    EXPECT_STREQ(vars.value("IP0", "DNS0").c_str(), "203.0.113.53");
    stub_links::stack_of_links->clr_dynamic(2, learned);
    EXPECT_STREQ(vars.value("IP0", "DNS0").c_str(), "192.0.2.53");
}

TEST_F(ip4_links, have_a_form) {
    line("IP0 pppif PPP0 /autodial /mtu 600 /port BRI1:b1 /rt 203.0.113.0:255.255.255.0 /local "
         ",anna,secret");
    EXPECT_EQ(
        command("IP0", "ip-pppif /id PPP0"),
        "<info id='PPP0' if='idle' box='0' isdn-link='b1' enable='true' autodial='true' mtu='600'>"
        R"(<routes><route addr="203.0.113.0" mask="255.255.255.0"/></routes>)"
        "<local number-dial='' user='anna' password='********' number-orig='' multilink='false' "
        "number-dial2='' number-orig2='' shortseqno='true' fraglen='576'/>"
        "<remote number-dial='' user='' password='' number-orig='' multilink='false' "
        "number-dial2='' number-orig2='' shortseqno='true' fraglen='576'/>"
        "<port id='BRI1' ch='B1'/><ccp stateless='true' key-40='true' key-128='true'/>"
        "<port-list><x id='&lt;none&gt;'/><x id='BRI1' type='isdn' rate='basic'/>"
        "<x id='BRI2' type='isdn' rate='basic'/><x id='BRI1...2' type='isdn' rate='basic' "
        "group='true'/>"
        "<x id='PPPOE0' type='pppoe'/><x id='PPTP' type='pptp'/></port-list>"
        "<netif-list><x id='&lt;none&gt;'/><x id='ETH0'/><x id='PPP0'/></netif-list></info>");

    EXPECT_HAS(command("IP0",
                       "ip-pppif /id PPP0 /op OK /name A+%26+B /isdn-link 2 /port.id BRI1...2 "
                       "/local.password ******** /remote.user b%2Cb /remote.password new "
                       "/ccp.mppe on /ccp.key-128 1 /a-1 203.0.113.7"),
               " state='ok'");
    EXPECT_EQ(
        stored,
        "change IP0 PPP0 /autodial /mtu 600 /port BRI1,BRI2 /rt 203.0.113.7 /local ,anna,,,,1 "
        "/name A+%26+B /disable /remote ,b%2Cb,,,,1 /ccp mppe,key-128\nwrite\nactivate\n");
    EXPECT_STREQ(vars.value("PPP0", "LOCAL-AUTH").c_str(), "secret");
    EXPECT_STREQ(vars.value("PPP0", "REMOTE-AUTH").c_str(), "new");
    command("IP0", "ip-pppif /id PPP0 /op delete");
    EXPECT_EQ(stored + vars.value("PPP0", "LOCAL-AUTH"),
              "change IP0 PPP0\nwrite\nactivate\n(none)");
}

TEST_F(ip4_links, keep_their_texts_unchanged) {
    line("IP0 pppif PPP0 /port PPPOE0");
    for (const std::string text : {"Head office", "a+b & 100%", "%41%2B", "\"<x>', {y}",
                                   "M\xc3\xbcller \xe4\xbd\xa0", "/trace"}) {
        for (const char* field : {"name", "ac-name", "dyndns-arg", "restart", "local.user",
                                  "local.number-dial", "remote.user"}) {
            const std::string given = text.substr(0, 29);
            const std::string_view name = field;
            command("IP0", lib_string("ip-pppif /id PPP0 /op OK /enable on /%s %E", field, given));
            const std::string written = stored.substr(0, stored.find('\n'));
            line("IP0 pppif " + written.substr(strlen("change IP0 ")));
            const std::string page = command("IP0", "ip-pppif /id PPP0");
            EXPECT_HAS(page, lib_string(" %s='%s'", name.substr(name.rfind('.') + 1),
                                        str::xml_escape(given)))
                << written;
        }
    }
}
