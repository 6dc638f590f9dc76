#include "common/relay/routing/gk_route_table.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/relay/interface/gk_interface_table.h"

namespace tarv_os {

const gk_map* gk_to::find_map(uint16_t map_id) const {
    const auto found = std::ranges::find(maps, map_id, &gk_map::id);
    return found == maps.end() ? nullptr : found->get();
}

const gk_to* gk_route_table::find(const id8& id) const {
    const auto found = std::ranges::find(routes_, id, &gk_to::id);
    return found == routes_.end() ? nullptr : found->get();
}

// ---- Reading

void gk_route_table::clear() {
    routes_.clear();
    counters_.clear();
    lines_in_use_ = 0;
    has_unsaved_ = false;
}

std::unique_ptr<gk_map> gk_route_table::read_map(std::string_view text, map_destination dst,
                                                 uint32_t cause) {
    auto map = gk_map::read(text, dst, cause);
    if (dst.is == map_destination::kind::reroute) {
        map->dst = {map_destination::kind::map};
        map->flags.set_letters("f");
    }
    if (const gk_interface* to = interfaces_.find(map->dst.id))
        map->dst_name = to->settings().name;
    if (!map->counter.empty() && !counters_.contains(map->counter))
        counters_[map->counter] = std::make_unique<gk_call_counter>();
    return map;
}

// Adds the maps after "/to DESTINATION[,CAUSE]", and returns their destination.
map_destination gk_route_table::read_maps(arguments values, gk_to& route) {
    std::string_view word = values[0];
    const map_destination to = map_destination::take(word);
    const uint32_t cause = word.starts_with(',') ? str::to_unsigned(word.substr(1)) : 0;
    for (const char* text : values.subspan(1)) {
        auto map = read_map(text, to, cause);
        map->id = static_cast<uint16_t>(route.maps.size()); // identifies the map in forms
        route.maps.push_back(std::move(map));
    }
    return to;
}

void gk_route_table::read_line(arguments words) {
    auto route = std::make_unique<gk_to>(str::to_id8(words[1]));
    if (route->id == str::to_id8("REG"))
        return add_registration_routes();
    const size_t line = std::ranges::find(line_ids_, route->id) - line_ids_.begin();
    if (line == max_routes)
        return;
    if (line == line_ids_.size())
        line_ids_.push_back(route->id);
    lines_in_use_ = std::max(lines_in_use_, line + 1);

    map_destination to;
    bool unknown_reg = false;
    for (size_t at = 2; const auto group = str::args_next(words, at, {});) {
        const arguments values = words.subspan(group->index + 1, at - group->index - 1);
        if (values.empty())
            continue;
        if (str::equal_nocase(group->first, "/from")) {
            for (const char* id : values)
                if (const gk_interface* source = interfaces_.find(str::to_id8(id)))
                    route->sources |= source->slot_bit();
        } else if (str::equal_nocase(group->first, "/reg")) {
            route->reg = str::to_id8(values[0]);
            unknown_reg = !interfaces_.find(route->reg);
        } else if (str::equal_nocase(group->first, "/to")) {
            to = read_maps(values, *route);
        }
    }
    if (!route->sources || to.is == map_destination::kind::none || unknown_reg)
        return debug::printf("error, from_mask=%x, to_id=%s, reg_nok=%u", route->sources, to.text(),
                             unknown_reg);
    mark_shadows(*routes_.emplace_back(std::move(route)));
}

void gk_route_table::mark_shadows(gk_to& added) const {
    using enum map_destination::kind;
    // The sources of earlier maps. The key is `in`, and whether the map is only for reverse
    // mapping.
    std::map<std::pair<std::string_view, bool>, uint64_t> earlier_sources;
    for (const auto& route : routes_) {
        for (const auto& each : route->maps) {
            uint64_t& sources = earlier_sources[{each->in, each->dst.is == reverse}];
            if (route.get() == &added && each->dst.is != map)
                each->shadow = sources & added.sources;
            sources |= route->sources;
        }
    }
}

// Adds the routes between ports and their registrations. Each gets the id of the next line without
// a route, and so keeps its id when a form stores it in that line.
void gk_route_table::add_registration_routes() {
    for (const gk_interface* owner : interfaces_.all()) {
        const gk_interface* reg = owner->registration();
        if (!reg || std::ranges::count(routes_, reg->id(), &gk_to::reg))
            continue;
        size_t line = 0;
        if (!routes_.empty())
            line = std::ranges::find(line_ids_, routes_.back()->id) - line_ids_.begin() + 1;
        if (line + 2 > max_routes)
            continue;
        for (const auto& [from, to] : {std::pair(owner, reg), {reg, owner}}) {
            const id8 id = line < line_ids_.size() ? line_ids_[line++] : id8();
            routes_.emplace_back(new gk_to{id, from->slot_bit(), reg->id()})
                ->maps.push_back(read_map("->", map_destination::of(to->id()), 0));
        }
        lines_in_use_ += 2;
        has_unsaved_ = true;
    }
}

// ---- Writing

std::string gk_route_table::write_route(const gk_to& route, uint64_t sources,
                                        const std::optional<map_edit>& edit) const {
    std::string line = "/from";
    for (const gk_interface* interface : interfaces_.all())
        if (interface->slot_bit() & (sources ? sources : route.sources))
            line += lib_string(" %I", interface->id());
    if (route.reg != id8())
        line += lib_string(" /reg %I", route.reg);
    line += " /to TEST"; // unused, because each map has its own destination

    const gk_map* const edited = edit ? route.find_map(edit->id) : nullptr;
    const std::string added = edit && !edit->text.value_or("").empty() ? " " + *edit->text : "";
    for (const auto& map : route.maps) {
        if (map.get() != edited) {
            line += " " + map->route_text();
            continue;
        }
        const bool keeps_old = !edit->text || edit->where != map_edit::place::instead;
        const std::string old = keeps_old ? " " + map->route_text(edit->cgpn_maps) : "";
        line += edit->where == map_edit::place::after ? old + added : added + old;
    }
    return route.maps.empty() ? line + added : line;
}

// ---- Counters

uint16_t gk_route_table::calls_on(const std::string& counter) const {
    const auto found = counters_.find(counter);
    return found == counters_.end() ? 0 : found->second->calls;
}

void gk_route_table::count_call(const std::string& counter) {
    if (const auto found = counters_.find(counter); found != counters_.end())
        ++found->second->calls;
}

// The counter may already be 0: after a reconfiguration, a call may end that was never counted.
void gk_route_table::release_call(const std::string& counter) {
    if (calls_on(counter))
        --counters_[counter]->calls;
}

void gk_route_table::reset_counters() {
    for (const auto& [name, counter] : counters_)
        counter->calls = 0;
}

std::string gk_route_table::counters_text() const {
    std::string lines;
    for (const auto& [name, counter] : counters_)
        lines += lib_string("%E %u\r\n", name, counter->calls);
    return lines;
}

} // namespace tarv_os
