#include "common/pbx/record/user_record.h"

#include "common/lib/enum_words.h"
#include "common/pbx/record/record_xml.h"

namespace tarv_os {

constexpr enum_words<admin_level> admin_level_names{nullptr,        "full",   "all-objects",
                                                    "non-critical", "cf-grp", "view"};

const char* admin_level_name(admin_level level) {
    return admin_level_names[level];
}

admin_level admin_level_from_name(std::string_view name) {
    return admin_level_names.value_of(name).value_or(admin_level::none);
}

static std::vector<std::string> items_of(std::string_view list, char separator) {
    std::vector<std::string> items;
    for (const std::string_view item : str::split(list, separator))
        if (!str::trim(item).empty())
            items.emplace_back(str::trim(item));
    return items;
}

std::string user_record::pseudo_type() const {
    return pseudo.empty() ? "" : stored_xml(pseudo).root().text_attribute("type");
}

std::vector<device_record> user_record::all_devices() const {
    std::vector<device_record> all;
    const auto put = [&](const device_record& device) {
        const auto same = std::ranges::find(all, device.hw, &device_record::hw);
        if (same != all.end())
            *same = device;
        else if (!device.hw.empty())
            all.push_back(device);
    };
    if (!no_dev) {
        put({.hw = hw_id});
        put({.hw = h323});
    }
    std::ranges::for_each(devices, put);
    return all;
}

void user_record::unlist_derived_devices() {
    if (no_dev)
        return;
    for (const std::string& derived : {hw_id, h323})
        std::erase(devices, device_record{.hw = derived});
}

std::vector<std::string> user_record::template_names() const {
    constexpr size_t max_templates = 4;
    std::vector<std::string> names = items_of(config, ',');
    names.resize(std::min(names.size(), max_templates));
    return names;
}

std::string user_record::email_text() const {
    std::string list = h323_email ? "." : "";
    for (const std::string& address : emails)
        list.append(list.empty() ? "" : ";").append(address);
    return list;
}

void user_record::set_email_text(std::string_view list) {
    emails = items_of(list, ';');
    h323_email = std::erase(emails, ".");
}

// ---- Templates

std::vector<const user_record*> templates_of(const user_record& user, const template_finder& find) {
    const auto last_first = [&](const user_record& of) {
        std::vector<const user_record*> found;
        for (const std::string& name : of.template_names())
            if (const user_record* each = find(name))
                found.insert(found.begin(), each);
        return found;
    };
    std::vector<const user_record*> all;
    for (const user_record* own : last_first(user)) {
        all.push_back(own);
        std::ranges::copy(last_first(*own), std::back_inserter(all));
    }
    return all;
}

user_settings inherited_settings(const user_record& user, const template_finder& find) {
    user_settings inherited;
    for (const user_record* each : templates_of(user, find))
        inherited.inherit(each->settings);
    return inherited;
}

user_settings effective_settings(const user_record& user, const template_finder& find) {
    user_settings effective = user.settings;
    effective.inherit(inherited_settings(user, find));
    return effective;
}

} // namespace tarv_os
