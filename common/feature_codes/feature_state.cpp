#include "common/feature_codes/feature_state.h"

#include "common/lib/str.h"

namespace tarv_os {

static bool is_item(std::string_view item, std::string_view name) {
    return item.substr(0, item.find('=')) == name;
}

static std::string without_item(std::string_view state, std::string_view name) {
    std::string rest;
    for (const std::string_view item : str::split(state))
        if (!is_item(item, name))
            (rest += rest.empty() ? "" : ",") += item;
    return rest;
}

std::optional<std::string> feature_state::get_feature(std::string_view name) {
    const std::string state = read_state();
    for (const std::string_view item : str::split(state))
        if (is_item(item, name))
            return std::string(item.substr(std::min(name.size() + 1, item.size())));
    return std::nullopt;
}

bool feature_state::set_feature(std::string_view name, std::optional<std::string_view> value) {
    constexpr size_t full = 240; // the limit is 255 characters; the rest is for the item's name
    const std::string old = read_state();
    if (old.size() + value.value_or("").size() >= full)
        return false;
    std::string state = without_item(old, name);
    (state += state.empty() ? "" : ",") += name;
    if (value)
        (state += '=') += *value;
    write_state(state);
    return true;
}

void feature_state::remove_feature(std::string_view name) {
    const std::string old = read_state();
    if (const std::string state = without_item(old, name); state != old)
        write_state(state);
}

} // namespace tarv_os
