// A network interface of the IPv4 stack, and the functions that the stack offers to it.
#pragma once

#include "common/os/mib.h"
#include "common/protocol/inet/core/ip_log.h"
#include "common/protocol/inet/ip4/interface_address.h"
#include "common/protocol/inet/socket_event.h"

namespace tarv_os {

// The addresses that a point-to-point link has negotiated.
struct link_addresses {
    ip4_addr peer;
    ip4_addr local;
    ip4_addr dns1;
    ip4_addr dns2;
};

enum class link_cast : uint8_t { unicast, group };

class net_prot {
public:
    virtual void recv(packet datagram, int if_num, link_cast cast) = 0;
    virtual void if_state(int if_num, bool up) = 0;

    // Applies the addresses that a link has learned. `owner` marks the routes that this adds.
    virtual void set_dynamic(int if_num, const link_addresses& learned, const char* owner) = 0;
    virtual void clr_dynamic(int if_num, const link_addresses& released) = 0;
    virtual void add_route_list(int if_num, str::view routes, const char* owner) = 0;
    virtual void del_route_list(int if_num, str::view routes) = 0;
    virtual std::array<ip4_addr, 2> dns_servers() const = 0;

    virtual ip4_addr other_if_value(int except_if) const = 0;
    virtual bool reachable_elsewhere(int if_num, ip4_addr address) const = 0;
    virtual ip_log& get_log() = 0;

protected:
    ~net_prot() = default;
};

enum class netif_type : uint8_t { lan, isdn, pppoe, pptp };

// Measures how long an interface has been in its state. If the device has no date yet, the time of
// a change is converted to a date later.
class state_clock {
public:
    void record_change();                    // called when a link comes up or goes down
    std::optional<int64_t> date_of_change(); // null while the device has no date
    int64_t seconds_since_change() const;

private:
    int64_t changed_ = 0; // a date, or the uptime if the device had no date
    bool is_date_ = false;
};

// A LAN (ethernet/ethif.h) or a point-to-point link (ppp_factory.h). The interface table owns it.
class netif {
public:
    netif(const netif&) = delete;
    virtual ~netif() = default;

    virtual void transmit(packet datagram, uint8_t priority, ip4_addr next_hop) = 0;
    virtual bool connected() const = 0;
    virtual bool route_active() const = 0; // also true for a link that dials on demand
    virtual int mtu() const { return 1500; }
    // True if the address is outside the network that NAT translates.
    virtual bool is_outside(ip4_addr) const { return false; }

    virtual const char* state_text() const { return "disabled"; }
    virtual std::string connection_xml() const { return "<conn/>"; }
    virtual std::optional<mib_var> if_entry(uint32_t /*column*/) const { return {}; }

    bool is_lan() const { return type == netif_type::lan; }

    const netif_type type;
    const int index;
    const std::string name;
    interface_address ip;
    state_clock clock;

protected:
    netif(netif_type type, int index, std::string name)
        : type(type), index(index), name(std::move(name)) {}
};

} // namespace tarv_os
