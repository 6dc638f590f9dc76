// Applies maps to numbers.
#pragma once

#include "common/relay/routing/gk_map.h"

namespace tarv_os {

// ---- Maps of routes, and their maps for the calling number

struct map_match {
    size_t rest = 0;         // position of the digits that are kept
    bool incomplete = false; // the number may match when it has more digits
    std::string captured;    // digits matched by "?"
};
std::optional<map_match> match_map(const gk_map& map, const party_number& number);
std::optional<map_match> match_map_completely(const gk_map& map, const party_number& number);

struct rewritten_number {
    party_number number;
    std::string post_dial;
};
// If the number has no octet 3, the result has `octet3`.
rewritten_number rewrite(const gk_map& map, const party_number& number, const map_match& match,
                         uint8_t octet3);

// Reverse mapping: from the rewritten number back to the original.
bool matches_backwards(const gk_map& map, const party_number& number);
party_number rewrite_backwards(const gk_map& map, const party_number& number);

party_number with_digits(const party_number& number, std::string_view digits);

// ---- The maps of interfaces

enum class map_direction : uint8_t { in, out }; // calls from the interface, and calls to it

class interface_maps {
public:
    static constexpr const char* list_names[] = {"cgpn-in", "cdpn-in", "cgpn-out", "cdpn-out"};
    std::array<gk_map_list, std::size(list_names)> lists;

    gk_map_list& calling(map_direction way) { return lists[first_of(way)]; }
    gk_map_list& called(map_direction way) { return lists[first_of(way) + 1]; }

    party_number map_cgpn(map_direction way,
                          const party_number& number) const; // maps the diverting number, too
    party_number map_cdpn(map_direction way, const party_number& number) const;

    std::string text() const; // " /cgpn-in i->00 n->0 /cdpn-out ..."

private:
    static size_t first_of(map_direction way) { return way == map_direction::in ? 0 : 2; }
};

} // namespace tarv_os
