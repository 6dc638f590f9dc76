// Looks up entries of lists in which static objects register before main().
#pragma once

#include <string_view>
#include <unordered_map>

namespace tarv_os {

template <class T>
const T* find_registered(std::string_view name) {
    static const auto by_name = [] {
        std::unordered_map<std::string_view, const T*> all;
        for (const T* at = T::first(); at; at = at->next())
            all.emplace(at->name(), at);
        return all;
    }();
    const auto found = by_name.find(name);
    return found == by_name.end() ? nullptr : found->second;
}

} // namespace tarv_os
