// Settings of the IPv4 stack that change while it runs.
#include "test/unit/hex.h"
#include "test/unit/protocol/inet/ip_rig.h"
#include "test/unit/rig/changed_settings.h"

namespace tarv_os {
namespace {

// The address of ETH0 is configured, and that of ETH1 leased.
struct ip4_with : ip_rig {
    static inline const settings_options options{
        {"/priority-tos 0x10,0x20", "/priority-tos1 4", "/rtp-base 20000 /rtp-range 200",
         "/udp-nat-base 30000 /udp-nat-range 100", "/local-nets 192.0.2.0:255.255.255.0",
         "/private-nets 10.0.0.0:255.0.0.0"},
        {"/proxy-arp", "/check-arp", "/mcast 0", "/bc-mcast", "/dns 192.0.2.53",
         "/dns 192.0.2.54 /dns2 192.0.2.55", "/rt 203.0.113.0:255.255.255.0:192.0.2.7",
         "/mtu 1400"},
        {"/mcast 0", "/dns 198.51.100.53", "/rt 203.0.113.0:255.255.255.0:198.51.100.7",
         "/disabled"},
        {"/gateway 192.0.2.254", "/net 198.18.0.0 /mask 255.255.0.0", "/if ETH1", "/metric 3"},
        {"/gateway 198.51.100.254", "/net 203.0.113.128 /mask 255.255.255.128", "/if NONE"},
        {"another subnet"}};

    explicit ip4_with(const settings_lines& lines) {
        ip = &start("ip", "IP0", "0 LOG SNMP" + lines[0]);
        attach("IP0", eth0, eth0_address + lines[1]);
        attach("IP0", eth1, lines[2]);
        set_routes(lines);
        lease(lines);
    }

    bool change(const settings_lines& lines) {
        std::string words = "IP0 0 LOG SNMP" + lines[0];
        module::find("ip")->update(lib_tokenize(words.data(), 100).words, *ip);
        line("IP0 ethif ETH0 " + eth0_address + lines[1]);
        line("IP0 ethif ETH1" + lines[2]);
        set_routes(lines);
        lease(lines);
        return !str::contains(command("IP0", "xml-info"), "reset=\"true\"");
    }

    std::string look() {
        eth1.take(); // announcements of the leased address
        std::string seen;
        for (const char* page : {"xml-info", "ETH0 xml-info", "ETH1 xml-info", "ip-routes"})
            seen += command("IP0", page) + "\n";
        for (const char* name : {"DNS0", "DNS1", "ADDR"})
            seen += vars.value("IP0", name) + "\n";
        for (const char* to : {"192.0.2.20", "198.51.100.20", "203.0.113.5", "203.0.113.200",
                               "198.18.0.5", "10.0.0.1", "239.1.1.1"}) {
            socket_end sender(ip4(), socket_type::rtp);
            sender.bind(0);
            sender.send(socket_event_sendto{addr_of(to), 9, packet("x")});
            for (wired_port* port : {&eth0, &eth1})
                for (const std::string& frame : port->take())
                    seen += lib_string("%s to %s: %s\n", port->instance_name(), to, hex(frame));
        }
        return seen;
    }

private:
    void lease(const settings_lines& lines) {
        const uint8_t subnet = lines[5].empty() ? 100 : 101;
        tell("IP0", socket_event_if_config{.ifname = str::to_id8("ETH1"),
                                           .action = socket_event_if_config::bound,
                                           .addr = {198, 51, subnet, 1},
                                           .mask = {255, 255, 255, 0},
                                           .gateway = {198, 51, subnet, 254},
                                           .routes = "203.0.113.0:255.255.255.0:198.51.100.8"});
    }
    void set_routes(const settings_lines& lines) {
        line("IP0 rtadd RT0" + lines[3]);
        line("IP0 rtadd RT1" + lines[4]);
    }

    const std::string eth0_address = "/addr 192.0.2.1 /mask 255.255.255.0";
    module_entity* ip = nullptr;
};

TEST(ip4_settings, hold_at_once_or_ask_for_a_restart) {
    expect_changes_hold<ip4_with>(300);
}

} // namespace
} // namespace tarv_os
