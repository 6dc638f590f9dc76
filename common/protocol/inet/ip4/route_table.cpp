#include "common/protocol/inet/ip4/route_table.h"

#include <set>

namespace tarv_os {

// ---- Changes

void route_table::add(ip_route route) {
    if (!route.destination && route.mask) // a default route has no mask
        return;
    if (auto& index = destinations_[route.destination]; !index)
        index = std::make_unique<ip_route_lex>();
    if (!route.destination)
        return add_default(std::move(route));
    same_mask& routes = by_mask_[route.mask];
    const rank place{route.net(), route.if_num, route.gateway, route.destination};
    for (auto [equal, end] = routes.equal_range(place); equal != end; ++equal)
        if (equal->second->owner == route.owner)
            return;
    routes.emplace(place, std::make_unique<ip_route>(std::move(route)));
}

void route_table::add_default(ip_route route) {
    const auto rank_of = [&](const ip_route& of) {
        const netif* interface = interfaces_.at(of.if_num);
        return std::tuple(!interface || !interface->is_lan(), -of.if_num, of.gateway);
    };
    auto before = defaults_.begin();
    for (; before != defaults_.end() && rank_of(**before) <= rank_of(route); ++before)
        if (rank_of(**before) == rank_of(route) && (*before)->owner == route.owner)
            return;
    defaults_.insert(before, std::make_unique<ip_route>(std::move(route)));
}

void route_table::remove(ip4_addr net, ip4_addr mask, int if_num) {
    if (!net && !mask) {
        const auto found = std::ranges::find(defaults_, if_num, &ip_route::if_num);
        if (found != defaults_.end())
            defaults_.erase(found);
    } else if (const auto routes = by_mask_.find(mask); routes != by_mask_.end()) {
        const auto found = routes->second.lower_bound({net & mask, if_num, {}, {}});
        if (found != routes->second.end() && found->second->net() == (net & mask) &&
            found->second->if_num == if_num)
            routes->second.erase(found);
    }
    if (net ? !route_to(net) : defaults_.empty())
        destinations_.erase(net);
}

void route_table::remove_owned_by(std::string_view owner, std::optional<int> if_num) {
    const auto is_gone = [&](const ip_route& route) {
        return route.owner == owner && (!if_num || route.if_num == if_num);
    };
    std::erase_if(defaults_, [&](const auto& route) { return is_gone(*route); });
    for (auto& [mask, routes] : by_mask_)
        std::erase_if(routes, [&](const auto& entry) { return is_gone(*entry.second); });
    std::erase_if(destinations_, [&](const auto& entry) {
        return entry.first ? !route_to(entry.first) : defaults_.empty();
    });
}

void route_table::prefer_defaults_of(std::string_view owner) {
    std::set<int> preferred;
    for (const auto& route : defaults_)
        if (route->owner == owner)
            preferred.insert(route->if_num);
    std::erase_if(defaults_, [&](const auto& route) {
        return route->owner != owner && preferred.contains(route->if_num);
    });
}

// ---- Lookups

template <class Accept>
const ip_route* route_table::first_match(ip4_addr destination, Accept accept) const {
    for (const auto& [mask, routes] : by_mask_) {
        const ip4_addr net = destination & mask;
        for (auto at = routes.lower_bound({net, 0, {}, {}});
             at != routes.end() && at->second->net() == net; ++at)
            if (accept(*at->second))
                return at->second.get();
    }
    for (const auto& route : defaults_)
        if (accept(*route))
            return route.get();
    return nullptr;
}

bool route_table::is_usable(const ip_route& route) const {
    const netif* interface = interfaces_.at(route.if_num);
    return !route.if_num || (interface && interface->route_active());
}

route_table::match route_table::lookup(ip4_addr destination) const {
    match found;
    found.route = first_match(destination, [&](const ip_route& route) {
        const bool usable = is_usable(route);
        found.skipped |= !usable && interfaces_.at(route.if_num);
        return usable;
    });
    return found;
}

const ip_route* route_table::find_gateway(ip4_addr destination, int if_num) const {
    return first_match(destination, [&](const ip_route& route) {
        return route.if_num == if_num && route.gateway;
    });
}

const ip_route* route_table::default_route() const {
    for (const auto& route : defaults_)
        if (is_usable(*route))
            return route.get();
    return nullptr;
}

// ---- Lists

std::vector<const ip_route*> route_table::all() const {
    std::vector<const ip_route*> list;
    for (const auto& [mask, routes] : by_mask_) {
        const size_t first = list.size();
        for (const auto& [place, route] : routes)
            list.push_back(route.get());
        std::ranges::stable_sort(list.begin() + first, list.end(), {}, &ip_route::if_num);
    }
    for (const auto& route : defaults_)
        list.push_back(route.get());
    return list;
}

std::optional<ip4_addr> route_table::next_destination(std::optional<ip4_addr> after) const {
    const auto next = after ? destinations_.upper_bound(*after) : destinations_.begin();
    return next == destinations_.end() ? std::nullopt : std::optional(next->first);
}

const ip_route* route_table::route_to(ip4_addr destination) const {
    if (!destination)
        return default_route();
    return first_match(destination, [&](const ip_route& route) {
        return route.destination && route.net() == destination;
    });
}

} // namespace tarv_os
