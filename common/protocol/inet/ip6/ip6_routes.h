// Selects the interface for a packet. A route to interface 0 marks an address of the device.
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
    // A host route leads to an address of this device, or to a group that it has joined.
    enum class kind : uint8_t { net, default_route, host };

    ip_addr destination;
    int prefix_length = 0;
    ip_addr gateway; // unspecified: the destination is on the link
    int if_num = 0;
    uint32_t flags = 0;
    uint32_t expiry = 0; // uptime in seconds at which the route expires; 0: never
    uint32_t id = 0;     // the table assigns it
    int users = 1;       // number of interfaces that use this address: several can join one group

    kind kind_of() const;
    bool has_gateway() const { return !ip_addr_is_unspecified(gateway); }
    std::string flag_letters() const;
    std::string str() const;
};

// The route table. Routes that its functions return are valid until they are removed.
class ip6_routes {
public:
    const ip6_route* lookup(const ip_addr& destination) const;
    // Finds the route with the same destination, prefix length, gateway and interface. If `like`
    // has flags, the route must have one of them, too.
    ip6_route* find(const ip6_route& like) const;

    void add(ip6_route route);          // does nothing if find() finds the route
    void remove(const ip6_route& like); // keeps a route that has further users
    void remove_interface(int if_num);
    void expire();

    // Returns the addresses of the device, then nets by descending prefix length, then default
    // routes.
    std::vector<const ip6_route*> all() const;

private:
    // Routes with one prefix length; of equal ones, the oldest first.
    using same_length = std::multimap<ip_addr, std::unique_ptr<ip6_route>>;
    static int rank_of(const ip6_route& route);
    template <class Condition>
    void remove_if(Condition condition);

    std::map<int, same_length, std::greater<>> routes_; // routes by their rank, the highest first
};

} // namespace tarv_os
