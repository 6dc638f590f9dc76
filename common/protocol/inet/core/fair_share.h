// Fair use of a limited table whose entries any host can create and leave unfinished.
#pragma once

#include <algorithm>
#include <map>

namespace tarv_os {

// For a full table: returns the oldest entry of the source that has the most entries, which must
// give way to the newcomer. Returns the end if the newcomer's own source has that many; then the
// newcomer gets no room.
template <class Entries, class Source>
auto find_entry_to_evict(Entries& oldest_first, const Source& newcomer, auto source_of) {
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
