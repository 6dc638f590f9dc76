#include "common/pbx/admin/editors/form_options.h"

#include "common/lib/document/xml_body.h"

namespace tarv_os {

std::vector<form_option> form_options_of(arguments words) {
    std::vector<form_option> options;
    size_t at = 0;
    while (auto group = str::args_next(words, at, {}, str::args_form::url_decoded))
        if (*group->first == '/')
            options.push_back({group->first + 1, std::move(group->value).value_or("")});
    return options;
}

void form_entry::set(const form_option& option) {
    values_.insert_or_assign(std::string(option.name), option.value);
}

std::string_view form_entry::operator[](std::string_view name) const {
    const auto found = values_.find(name);
    return found == values_.end() ? std::string_view() : found->second;
}

bool form_entry::has_one_of(std::initializer_list<std::string_view> names) const {
    return std::ranges::any_of(names, [&](auto name) { return !(*this)[name].empty(); });
}

void form_entry::forget(std::initializer_list<std::string_view> names) {
    for (const std::string_view name : names)
        if (const auto found = values_.find(name); found != values_.end())
            values_.erase(found);
}

void form_entry::forget_all_but(std::initializer_list<std::string_view> names) {
    std::erase_if(values_, [&](const auto& value) {
        return std::ranges::find(names, value.first) == names.end();
    });
}

void form_entry::write(xml_body_node element, names attributes, std::string_view prefix) const {
    for (const char* name : attributes)
        element.text_if_any(name, (*this)[std::string(prefix) + name]);
}

void form_entry::write_flags(xml_body_node element, names attributes,
                             std::string_view prefix) const {
    for (const char* name : attributes)
        element.flag(name, !(*this)[std::string(prefix) + name].empty());
}

} // namespace tarv_os
