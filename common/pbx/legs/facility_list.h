// The facilities of a message, as events.
#pragma once

#include "common/os/event.h"

#include <vector>

namespace tarv_os {

template <event_class Facility>
const Facility* find_facility(const std::vector<event>& list) { // the first, or null
    for (const event& each : list)
        if (const Facility* found = each.as<Facility>())
            return found;
    return nullptr;
}

template <event_class... Facilities>
void erase_facilities(std::vector<event>& list) {
    std::erase_if(list, [](const event& each) { return each.is<Facilities...>(); });
}

template <event_class... Facilities>
std::vector<event> facility_list(Facilities... each) {
    std::vector<event> list;
    (list.emplace_back(std::move(each)), ...);
    return list;
}

inline std::vector<event> clone_facilities(const std::vector<event>& list) {
    std::vector<event> copy;
    for (const event& each : list)
        copy.push_back(each.clone());
    return copy;
}

} // namespace tarv_os
