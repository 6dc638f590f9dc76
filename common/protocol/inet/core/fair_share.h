// Room for what anybody can begin and leave unfinished.
#pragma once

#include <algorithm>
#include <map>

namespace tarv_os {

// When all room is taken: the oldest entry of the source that has most, which gives way to a source
// that has less. The end when the newcomer has as much himself, and gets nothing.
template <class Entries, class Source>
auto find_surplus(Entries& oldest_first, const Source& newcomer, auto source_of) {
    std::map<Source, int> shares;
    int most = 0;
    for (const auto& entry : oldest_first)
        most = std::max(most, ++shares[source_of(*entry)]);
    return shares[newcomer] == most ? oldest_first.end()
                                    : std::ranges::find_if(oldest_first, [&](const auto& entry) {
                                          return shares[source_of(*entry)] == most;
                                      });
}

} // namespace tarv_os
