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

} // namespace

party_number reverse_map(const gk_route_table& routes, const gk_interface_table& interfaces,
                         const reverse_request& request) {
    party_number number = request.number;
    if (const gk_interface* at = number ? nullptr : interfaces.find(request.interface))
        if (const gk_alias* alias = at->aliases().by_name(request.reg_name))
            number = party_number(party_number::unknown, alias->number);

    std::vector<const gk_map*> maps; // maps that aren't searched yet
    for (const auto& route : routes.routes())
        if (route->sources & request.sources)
            for (const auto& map : route->maps)
                maps.push_back(map.get());

    using enum map_destination::kind;
    for (const map_destination& wanted :
         {map_destination::of(request.interface), {reverse}, {none}}) {
        std::optional<size_t> last_match;
        party_number number_there;
        const auto is_shadowed = [&](size_t at) {
            return (maps[at]->shadow & request.sources) != 0;
        };
        rewriting_undone rewriting;
        for (size_t at = maps.size(); at-- > 0;) {
            const gk_map& each = *maps[at];
            if (!matches_backwards(each, number))
                continue;
            if (each.dst.is == map && wanted.is != interface) {
                rewriting.undo(each, number);
            } else if (leads_to(wanted, each, request) &&
                       (!last_match || is_shadowed(*last_match) || !is_shadowed(at))) {
                last_match = at;
                number_there = number;
            }
        }
        if (!last_match)
            break;
        number = rewrite_backwards(*maps[*last_match], number_there);
        maps.resize(*last_match);
    }
    return number;
}

} // namespace tarv_os
