#include "common/relay/interface/alias_table.h"

namespace tarv_os {

static gk_alias* alias_in(const auto& index, const auto& key) {
    const auto found = index.find(key);
    return found == index.end() ? nullptr : found->second;
}

gk_alias& alias_table::add(const interface_alias& alias) {
    gk_alias& added = *aliases_.emplace_back(new gk_alias{alias, aliases_.size()});
    if (!alias.number.empty())
        numbers_.emplace(alias.number, &added);
    for (size_t length = 1; length < alias.number.size(); ++length)
        prefixes_.emplace(alias.number.substr(0, length), &added);
    if (!alias.name.empty())
        names_.emplace(alias.name, &added);
    return added;
}

gk_alias* alias_table::by_number(std::string_view digits) const {
    return alias_in(numbers_, digits);
}

gk_alias* alias_table::by_name(std::u16string_view name) const {
    return alias_in(names_, name);
}

gk_alias* alias_table::find(const alias_entry& entry) const {
    if (entry.type == alias_type::h323)
        return by_name(entry.name());
    return entry.type == alias_type::e164 ? by_number(entry.value) : nullptr;
}

alias_table::called_alias alias_table::by_prefix(std::string_view dialled) const {
    if (aliases_.size() == 1 && aliases_[0]->number.empty())
        return {aliases_[0].get()};
    if (dialled.empty())
        return {.incomplete = true};
    gk_alias* first = nullptr;
    for (size_t length = 1; length <= std::min(dialled.size(), gk_alias::max_digits); ++length)
        if (gk_alias* found = by_number(dialled.substr(0, length)))
            first = first && first->place < found->place ? first : found;
    const gk_alias* longer = alias_in(prefixes_, dialled);
    if (longer && (!first || longer->place < first->place))
        return {.incomplete = true};
    return {first};
}

} // namespace tarv_os
