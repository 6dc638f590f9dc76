// Reverse mapping: follows the maps backwards, from the one that leads to the interface, through
// "TRY" maps, to the first.
#include "common/relay/interface/gk_interface_table.h"
#include "common/relay/routing/routing.h"

namespace tarv_os {

namespace {

bool admits_caller(const gk_map& map, const party_number& calling) {
    return !map.flags.has(map_flag::verify_cgpn) ||
           std::ranges::any_of(map.cgpn_maps, [&](const auto& each) {
               return match_map_completely(*each, calling).has_value();
           });
}

// Whether a call like the requested one reaches the destination through that map.
bool leads_to(const map_destination& wanted, const gk_map& map, const reverse_request& request) {
    return map.dst == wanted && !map.flags.has(map_flag::not_reversed) &&
           (!map.name || map.name == request.reg_name) && admits_caller(map, request.calling);
}

// Undoes the maps that only rewrite numbers, from the last to the first. If a map stops the
// rewriting, the maps after it had no effect, so the number is restored to its value before they
// were undone.
class rewriting_undone {
public:
    void undo(const gk_map& map, party_number& number) {
        if (!map.flags.has(map_flag::stop))
            before_ = before_.value_or(number);
        else if (before_)
            number = *before_;
        if (!map.flags.has(map_flag::not_reversed))
            number = rewrite_backwards(map, number);
    }

private:
    std::optional<party_number> before_;
};

std::vector<const gk_map*> maps_for(const gk_route_table& routes, uint64_t sources) {
    std::vector<const gk_map*> maps;
    for (const auto& route : routes.routes())
        if (route->sources & sources)
            for (const auto& map : route->maps)
                maps.push_back(map.get());
    return maps;
}

struct backward_match {
    size_t at;
    party_number number; // the number after this map
};

// Returns the first map that leads to the destination with this number. A map that is hidden by an
// earlier one counts only if there is no other. Undoes the maps that only rewrite numbers.
std::optional<backward_match> find_backwards(const std::vector<const gk_map*>& maps,
                                             const map_destination& wanted,
                                             const reverse_request& request, party_number& number) {
    using enum map_destination::kind;
    const auto is_hidden = [&](size_t at) { return (maps[at]->shadow & request.sources) != 0; };
    std::optional<backward_match> found;
    rewriting_undone rewriting;
    for (size_t at = maps.size(); at-- > 0;) {
        const gk_map& each = *maps[at];
        if (!matches_backwards(each, number))
            continue;
        if (each.dst.is == map && wanted.is != interface)
            rewriting.undo(each, number);
        else if (leads_to(wanted, each, request) &&
                 (!found || is_hidden(found->at) || !is_hidden(at)))
            found = {at, number};
    }
    return found;
}

} // namespace

party_number reverse_map(const gk_route_table& routes, const gk_interface_table& interfaces,
                         const reverse_request& request) {
    party_number number = request.number;
    if (const gk_interface* at = number ? nullptr : interfaces.find(request.interface))
        if (const gk_alias* alias = at->aliases().by_name(request.reg_name))
            number = party_number(party_number::unknown, alias->number);

    using enum map_destination::kind;
    std::vector<const gk_map*> maps = maps_for(routes, request.sources);
    for (const map_destination& wanted :
         {map_destination::of(request.interface), {reverse}, {none}}) {
        const std::optional<backward_match> found = find_backwards(maps, wanted, request, number);
        if (!found)
            break;
        number = rewrite_backwards(*maps[found->at], found->number);
        maps.resize(found->at);
    }
    return number;
}

} // namespace tarv_os
