// By which interface a packet leaves. A route to interface 0 marks an address of the device.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/memory.h"

#include <map>
#include <memory>

namespace tarv_os {

namespace ip6_route_flag {
enum : uint32_t { own_prefix = 1, advertised = 2, dynamic = 4, configured = 8 };
}

struct ip6_route {
    MEM_CLASS(ip6_route, "ip6_route")
    enum class kind : uint8_t { net, default_route, host };

    ip_addr destination;
    int prefix_length = 0;
    ip_addr gateway; // unspecified: on the link
    int if_num = 0;
    uint32_t flags = 0;
    uint32_t expiry = 0; // in seconds of uptime; 0: never
    uint32_t id = 0;     // the table gives it
    int users = 1;       // of an address of the device: interfaces may share a group

    kind kind_of() const;
    bool has_gateway() const { return !ip_addr_is_unspecified(gateway); }
    std::string flag_letters() const;
    std::string str() const;
};

// What it hands out is valid until that route is removed.
class ip6_routes {
public:
    const ip6_route* lookup(const ip_addr& destination) const;
    // The one that is like this in destination, length, gateway and interface, and shares one of
    // its flags if it has any.
    ip6_route* find(const ip6_route& like) const;

    void add(ip6_route route); // unless it is found
    void remove(const ip6_route& like);
    void remove_interface(int if_num);
    void expire();

    // Those of the device, the nets from the longest prefix down, the default routes.
    std::vector<const ip6_route*> all() const;

private:
    using same_length = std::multimap<ip_addr, std::unique_ptr<ip6_route>>; // the oldest first
    static int rank_of(const ip6_route& route);
    template <class Condition>
    void remove_if(Condition condition);

    std::map<int, same_length, std::greater<>> routes_; // by rank
};

} // namespace tarv_os
