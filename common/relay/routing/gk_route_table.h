// The routes of a relay with their configuration lines, and the counters that limit calls.
//
//     route ID /from INTERFACE ... /to DESTINATION[,CAUSE] MAP ...
#pragma once

#include "common/lib/command_line.h"
#include "common/relay/routing/gk_map.h"

#include <map>
#include <utility>

namespace tarv_os {

class gk_interface_table;

struct gk_to {
    MEM_CLASS(gk_to, "gk_to")
    id8 id{};
    uint64_t sources = 0; // interfaces whose calls use the route: a bit for each slot
    id8 reg{};            // the registration for which the relay has created the route
    gk_map_list maps;

    const gk_map* find_map(uint16_t map_id) const; // null if there is none
};

struct gk_call_counter {
    MEM_CLASS(gk_call_counter, "gk_call_counter")
    uint16_t calls = 0;
};

// A change to one map of a route.
struct map_edit {
    enum class place : uint8_t { instead, before, after };
    uint16_t id = 0;
    // Text of the new map. If it is empty, the old map is deleted; without it, the old map stays.
    std::optional<std::string> text;
    place where = place::instead;
    std::optional<std::string> cgpn_maps; // new maps for the calling number in the old map
};

class gk_route_table {
public:
    static constexpr size_t max_routes = 64;

    explicit gk_route_table(const gk_interface_table& interfaces) : interfaces_(interfaces) {}

    void read_line(arguments words); // the id "REG" adds routes between ports and registrations
    void clear();

    const std::vector<std::unique_ptr<gk_to>>& routes() const { return routes_; }
    const gk_to* find(const id8& id) const; // null if there is none

    // ---- For forms, which move routes from one line to the next

    // Returns the ids in the order in which they were first read.
    const std::vector<id8>& line_ids() const { return line_ids_; }
    size_t lines_in_use() const { return std::min(lines_in_use_, line_ids_.size()); }
    // Returns true once if there are new routes without a configuration line.
    bool take_unsaved() { return std::exchange(has_unsaved_, false); }
    // Returns the text of a route, "/from A B /to TEST MAP ...". If `sources` is 0, writes those of
    // the route.
    std::string write_route(const gk_to& route, uint64_t sources = 0,
                            const std::optional<map_edit>& edit = {}) const;

    // ---- Counters. Unknown names are ignored

    uint16_t calls_on(const std::string& counter) const;
    void count_call(const std::string& counter);
    void release_call(const std::string& counter);
    void reset_counters();
    std::string counters_text() const;

private:
    void add_registration_routes();
    map_destination read_maps(arguments values, gk_to& route);
    std::unique_ptr<gk_map> read_map(std::string_view text, map_destination dst, uint32_t cause);
    void mark_shadows(gk_to& added) const;

    const gk_interface_table& interfaces_;
    std::vector<std::unique_ptr<gk_to>> routes_;
    std::map<std::string, std::unique_ptr<gk_call_counter>> counters_;
    std::vector<id8> line_ids_;
    size_t lines_in_use_ = 0;
    bool has_unsaved_ = false;
};

} // namespace tarv_os
