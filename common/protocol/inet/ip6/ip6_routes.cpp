#include "common/protocol/inet/ip6/ip6_routes.h"

#include "common/protocol/inet/ip6/ip6_addr.h"
#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

// ---- One route

ip6_route::kind ip6_route::kind_of() const {
    return !prefix_length                    ? kind::default_route
           : prefix_length == 128 && !if_num ? kind::host
                                             : kind::net;
}

std::string ip6_route::flag_letters() const {
    std::string letters;
    for (int bit = 0; bit < 4; ++bit)
        if (flags & 1 << bit)
            letters += "PRDC"[bit];
    return letters;
}

std::string ip6_route::str() const {
    std::string text = lib_string("rt %4.4u %a/%i > if=%i gw=%a type=%i ", id & 0xffff, destination,
                                  prefix_length, if_num, gateway, kind_of());
    if (flags)
        text += lib_string("flag=%s ", flag_letters());
    if (expiry) {
        text += lib_string("exp-sec=%i ", static_cast<int32_t>(expiry));
        if (const uint32_t left = expiry - std::min(expiry, kernel::get_uptime()))
            text += lib_string("rem=%i ", static_cast<int32_t>(left));
    }
    return text;
}

// ---- The table

int ip6_routes::rank_of(const ip6_route& route) {
    return route.prefix_length + (route.kind_of() == ip6_route::kind::host);
}

// Of equal nets, the oldest route is used; of default routes, the newest.
const ip6_route* ip6_routes::lookup(const ip_addr& destination) const {
    for (const auto& [rank, routes] : routes_) {
        if (!rank && !routes.empty())
            return routes.rbegin()->second.get();
        const ip_addr net = ip6_masked(destination, rank);
        if (const auto found = routes.lower_bound(net);
            found != routes.end() && found->first == net)
            return found->second.get();
    }
    return nullptr;
}

ip6_route* ip6_routes::find(const ip6_route& like) const {
    const auto routes = routes_.find(rank_of(like));
    if (routes == routes_.end())
        return nullptr;
    const ip_addr net = ip6_masked(like.destination, like.prefix_length);
    for (auto [at, end] = routes->second.equal_range(net); at != end; ++at) {
        ip6_route& route = *at->second;
        const bool has_flags = !like.flags || route.flags & like.flags;
        if (has_flags && route.gateway == like.gateway && route.if_num == like.if_num)
            return &route;
    }
    return nullptr;
}

void ip6_routes::add(ip6_route route) {
    if (route.kind_of() == ip6_route::kind::host && route.has_gateway())
        assertion_failed("ip6: host route with gw set");
    if (route.prefix_length > 128 ||
        (!route.prefix_length && !ip_addr_is_unspecified(route.destination)))
        assertion_failed("ip6: rt_prefix out of range");
    if (ip6_route* known = find(route)) {
        known->users += known->kind_of() == ip6_route::kind::host;
        return IP6_TRACE("ip6:add duplicate route skipped %s", known->str());
    }
    static uint32_t last_id = 0;
    route.id = ++last_id;
    route.destination = ip6_masked(route.destination, route.prefix_length);
    IP6_TRACE("ip6:add %i %s", route.kind_of(), route.str());
    routes_[rank_of(route)].emplace(route.destination, std::make_unique<ip6_route>(route));
}

void ip6_routes::remove(const ip6_route& like) {
    const ip6_route wanted{like.destination, like.prefix_length, like.gateway, like.if_num};
    same_length& routes = routes_[rank_of(wanted)];
    for (auto [at, end] = routes.equal_range(ip6_masked(wanted.destination, wanted.prefix_length));
         at != end;) {
        ip6_route& route = *at->second;
        const bool goes =
            route.gateway == wanted.gateway && route.if_num == wanted.if_num && !--route.users;
        at = goes ? routes.erase(at) : std::next(at);
    }
}

template <class Condition>
void ip6_routes::remove_if(Condition condition) {
    for (auto& [rank, routes] : routes_)
        std::erase_if(routes, [&](const auto& entry) {
            const bool goes = condition(*entry.second);
            if (goes)
                IP6_TRACE("ip6:del %s", entry.second->str());
            return goes;
        });
}

void ip6_routes::remove_interface(int if_num) {
    remove_if([&](const ip6_route& route) { return route.if_num == if_num; });
}

void ip6_routes::expire() {
    std::optional<uint32_t> uptime;
    remove_if([&](const ip6_route& route) {
        if (route.expiry && !uptime)
            uptime = kernel::get_uptime();
        return route.expiry && route.expiry < *uptime;
    });
}

std::vector<const ip6_route*> ip6_routes::all() const {
    std::vector<const ip6_route*> list;
    for (const auto& [rank, routes] : routes_) {
        const size_t first = list.size();
        for (const auto& [destination, route] : routes)
            list.push_back(route.get());
        std::sort(list.begin() + first, list.end(), [](const ip6_route* a, const ip6_route* b) {
            return a->kind_of() == ip6_route::kind::net ? a->id < b->id : a->id > b->id;
        });
    }
    return list;
}

} // namespace tarv_os
