// Selects the interface and the next hop of datagrams.
#pragma once

#include "common/protocol/inet/ip4/interface_table.h"

#include <map>

namespace tarv_os {

struct ip_route {
    MEM_CLASS(ip_route, "ip_route")

    ip4_addr destination; // destination as configured; 0: a default route
    ip4_addr mask;
    ip4_addr gateway; // 0: the net is on the link; all ones: link broadcast
    uint16_t metric = 0;
    int if_num = 0;
    std::string owner;

    ip4_addr net() const { return destination & mask; }
};

// Marks a destination as a row of the MIB's route table. Has no data: scripts count these objects.
struct ip_route_lex {
    MEM_CLASS(ip_route_lex, "ip_route_lex")
};

class route_table {
public:
    explicit route_table(const interface_table& interfaces) : interfaces_(interfaces) {}

    void add(ip_route route); // does nothing if the route's owner has already added it
    void remove(ip4_addr net, ip4_addr mask, int if_num); // removes only the first matching route
    void remove_owned_by(std::string_view owner, std::optional<int> if_num = {});
    // If this owner has a default route by an interface, removes those of others by it.
    void prefer_defaults_of(std::string_view owner);

    // The result of lookup(): the most specific route by a usable interface. It is valid until the
    // table changes.
    struct match {
        const ip_route* route = nullptr;
        bool skipped = false; // true if a route was skipped because its interface is unusable

        explicit operator bool() const { return route != nullptr; }
        const ip_route* operator->() const { return route; }
    };
    match lookup(ip4_addr destination) const;
    const ip_route* find_gateway(ip4_addr destination, int if_num) const;
    const ip_route* default_route() const; // the default route in use

    std::vector<const ip_route*> all() const; // all routes in the order of preference

    // For the MIB: the next destination, or the first without `after`, and the route shown for it.
    std::optional<ip4_addr> next_destination(std::optional<ip4_addr> after) const;
    const ip_route* route_to(ip4_addr destination) const;

private:
    // The sort key of a route: net, interface, gateway, destination.
    using rank = std::tuple<ip4_addr, int, ip4_addr, ip4_addr>;
    using same_mask = std::multimap<rank, std::unique_ptr<ip_route>>;

    void add_default(ip_route route);
    bool is_usable(const ip_route& route) const;
    template <class Accept>
    const ip_route* first_match(ip4_addr destination, Accept accept) const;

    const interface_table& interfaces_;
    std::map<ip4_addr, same_mask, std::greater<>> by_mask_;
    // Default routes over LANs, then those over point-to-point links. Each group is sorted by
    // descending interface index and ascending gateway.
    std::vector<std::unique_ptr<ip_route>> defaults_;
    std::map<ip4_addr, std::unique_ptr<ip_route_lex>> destinations_;
};

} // namespace tarv_os
