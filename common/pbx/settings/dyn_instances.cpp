#include "common/pbx/settings/dyn_instances.h"

#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

arguments before_options(arguments args) {
    return {args.begin(), std::ranges::find(args, '/', [](const char* word) { return word[0]; })};
}

// The word at parent_position is a number, or the name of the parent PBX, such as "PBX0" for
// "PBX0-1".
bool dyn_instances::store_start_line(std::string_view own_name, arguments positions) {
    constexpr size_t parent_position = 6;
    std::vector<std::string> words(positions.begin(), positions.end());
    words.resize(std::max(words.size(), parent_position + 1), ".");
    std::string& parent = words[parent_position];
    const bool is_instance =
        parent[0] != '.' && (str::to_unsigned(parent) || own_name.starts_with(parent + "-"));
    if (!is_instance)
        parent = own_name;
    for (const std::string& word : words)
        positions_ += word + ' ';
    return is_instance;
}

void dyn_instances::cmd(arguments args) {
    std::string line;
    for (const char* word : before_options(args))
        line += lib_string(" %s", word);
    if (!std::ranges::count(commands_, line))
        commands_.push_back(std::move(line));
}

std::string dyn_instances::dyn_start_format(std::string_view instance) const {
    return lib_string("start pbx %s 0 %s", instance, positions_);
}

std::vector<std::string> dyn_instances::dyn_extra_cmds(std::string_view instance) const {
    std::vector<std::string> lines;
    for (const std::string& command : commands_)
        lines.push_back(lib_string("cmd %s%s", instance, command));
    return lines;
}

} // namespace tarv_os
