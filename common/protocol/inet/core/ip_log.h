// Reports the connections and alarms of an IP stack to the system log.
#pragma once

#include "common/protocol/inet/core/ip_api.h"

#include <array>

namespace tarv_os {

class ip_socket;
struct socket_key;

// Alarms below 32 last until they are cleared. The others report a single incident.
enum class ip_alarm : uint8_t {
    interface_down = 0,
    not_configured = 1,
    dhcp_silent = 2,
    rtp_range = 25,
    udp_nat_range = 26,
    tcp_nat_range = 27,
    static_route = 28, // 28 to 31, one for each static route

    mac_changed = 65,
    out_of_tcp_nat_ports = 70,
    out_of_tcp_ports = 71,
    tcp_bind_error = 73,
    out_of_rtp_ports = 80,
    out_of_udp_ports = 81,
    no_route = 90,
    route_down = 91,
    unknown_interface = 92,
    unconfigured_interface = 93,
    no_gateway = 94,
    route_loop = 95,
};

// The state of an interface: connected, or else configured (it has an address), or neither.
enum class ip_if_state : uint8_t { none, connected, configured };

struct ip_deferred_log {
    MEM_CLASS(ip_deferred_log, "ip_deferred_log")
    int if_num;
    ip_alarm code;
    text message;
    packet details;
};

// Does nothing if there is no log to report to. Interface 0 stands for the whole stack.
class ip_log {
public:
    ip_log(serial& stack, const ip_api& api, serial* target)
        : stack_(stack), api_(api), target_(target) {}

    void connection(ip_socket& socket, const char* what, const socket_key& ends);

    void raise_alarm(int if_num, ip_alarm type, const char* text, packet details = {},
                     ip_if_state state = ip_if_state::none);
    void clear_alarm(int if_num, ip_alarm type, ip_if_state state = ip_if_state::none);

    // Incidents wait for the next flush, so that a flood of them can be dropped as a whole.
    void defer_alarm(int if_num, ip_alarm code, text message, packet details = {});
    void bind_error(ip_alarm code, const char* protocol, const ip_socket& socket,
                    const serial* holder);
    void out_of_ports(ip_alarm code, const char* use, uint32_t low, uint32_t high);
    void flush(); // must be called once a second

private:
    // Returns false if the alarm hasn't changed or can't be reported.
    bool set_raised(int if_num, ip_alarm type, bool raised);
    std::string source(int if_num) const;
    void send_alarm(int if_num, ip_alarm code, const char* text, uint32_t number, packet details);

    serial& stack_;
    const ip_api& api_;
    serial_ref target_;
    std::array<uint32_t, 3> raised_{}; // lasting alarms by interface, one bit for each type
    std::vector<std::unique_ptr<ip_deferred_log>> deferred_;
    uint32_t requests_ = 0; // incidents reported since the last flush()
};

} // namespace tarv_os
