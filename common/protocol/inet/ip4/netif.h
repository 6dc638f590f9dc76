// A network interface of the IPv4 stack, and what it sees of the stack.
#pragma once

#include "common/lib/document/xml.h"
#include "common/os/mib.h"
#include "common/protocol/inet/core/ip_log.h"
#include "common/protocol/inet/ip4/ip4_addr.h"
#include "common/protocol/inet/socket_event.h"

namespace tarv_os {

// What a link has learned of its two ends.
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

    // `owner` names the routes.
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
enum class multicast_mode : uint8_t { off, on, as_broadcast };

// The stack owns it, and keeps its addresses.
class netif {
public:
    netif(netif_type type, int index, std::string name)
        : type(type), index(index), name(std::move(name)) {}
    netif(const netif&) = delete;
    virtual ~netif() = default;

    virtual void transmit(packet datagram, uint8_t priority, ip4_addr next_hop) = 0;
    virtual bool connected() const = 0;
    virtual bool route_active() const = 0; // also a link that dials when it is needed

    virtual void announce() {} // its address, to those on the link
    // Whether a host on the link has the address, as far as is known; it is asked if that is not.
    virtual std::optional<mac_addr> probe(ip4_addr) { return {}; }
    virtual void set_multicast(const mac_addr&, bool /*receive*/) {}
    virtual bool is_outside(ip4_addr) const { return false; } // of the network that is translated
    virtual ip4_addr offered_address() const { return {}; }   // for other interfaces to proxy

    virtual void enable() {}
    virtual void disable() {}
    virtual void dial() {}
    virtual void drop() {}

    // ---- For the administration
    virtual const char* state_text() const { return "disabled"; }
    virtual std::string connection_xml() const { return "<conn/>"; }
    virtual void add_actual_values(xml_io&, xml_io::index) const {}
    virtual std::string address_table_xml() const { return {}; }
    virtual std::optional<mib_var> if_entry(uint32_t /*column*/) const { return {}; }
    // Of the hosts on the link: the first address above one, or the first of all; and their MACs.
    virtual std::optional<ip4_addr> next_neighbour(std::optional<ip4_addr>) const { return {}; }
    virtual std::optional<mac_addr> neighbour_mac(ip4_addr) const { return {}; }

    bool is_lan() const { return type == netif_type::lan; }
    ip4_addr subnet() const { return addr & mask; }
    ip4_addr subnet_broadcast() const { return {addr.value | ~mask.value}; }
    bool has_in_subnet(ip4_addr other) const { return addr && (other & mask) == subnet(); }
    ip_if_state alarm_state() const;

    // The time of a change becomes a date as soon as the clock has one.
    void note_state_change();
    std::optional<int64_t> date_of_state_change();
    int64_t seconds_in_state();

    const netif_type type;
    const int index;
    const std::string name;
    int mtu = 1500;
    multicast_mode multicast = multicast_mode::off;
    ip4_addr addr;
    ip4_addr mask;
    bool configured = false; // by its line or by a lease
    bool disabled = false;
    bool awaits_lease = false;
    socket_event_if_config lease{.action = socket_event_if_config::lost}; // the last one

private:
    int64_t state_changed_ = 0;
};

} // namespace tarv_os
