#include "common/dect/radio/master_leg/party_lookup.h"

#include "common/dect/radio/registration/dectradio_reg_if.h"
#include "common/lib/str.h"

namespace tarv_os {

party_lookup::party_lookup(const serial& owner, bool trace, const master_settings& settings,
                           std::function<void(const std::string& name)> tell)
    : settings_(settings), tell_(std::move(tell)),
      database_(owner, trace, [this](const auto& result) { found(result); }) {}

static std::vector<std::string> attribute_names(std::string_view list) {
    std::vector<std::string> names;
    while (!list.empty())
        names.emplace_back(str::take_until(list, ","));
    return names;
}

// The number as directories may write it, with any separators; one that doesn't follow the dialling
// conventions as it is. Whatever a caller sends stays a value.
static std::string number_value(const party_number& number, const number_settings& dialling) {
    constexpr size_t max_digits = 62;
    const std::string_view digits = number.digits().substr(0, max_digits);
    const auto pattern = dialling.convert(digits, number_form::pattern);
    return pattern ? ldap_filter_escape_keep_wildcards(*pattern) : ldap_filter_escape(digits);
}

void party_lookup::start(const party_number& number) {
    give_up();
    const directory_settings& directory = settings_.directory;
    const std::vector<std::string> in = attribute_names(directory.number_attributes);
    if (directory.base.empty() || directory.name_attributes.empty() || in.empty() ||
        !number.digit_count())
        return;
    const std::string value = number_value(number, settings_.numbers);
    std::string filter;
    for (const std::string& attribute : in)
        filter += lib_string("(%s=%s)", attribute, value);
    if (in.size() > 1)
        filter = lib_string("(|%s)", filter);
    database_.search({directory.server, directory.user, directory.password},
                     {.base = directory.base,
                      .scope = 2,
                      .filter = filter,
                      .attributes = attribute_names(directory.name_attributes),
                      .context = last_search_,
                      .size_limit = 1});
}

void party_lookup::found(const ldap_event_search_result& result) {
    const bool ok =
        result.result == ldap_result::success || result.result == ldap_result::size_limit_exceeded;
    if (!ok || result.context != last_search_ || result.entries.empty())
        return;
    constexpr size_t max_name = 255;
    std::string name;
    for (const ldap_attribute& part : result.entries.front().attributes)
        if (!part.value.empty())
            name += (name.empty() ? "" : " ") + part.value;
    if (!name.empty())
        tell_(str::copy_utf8(name, max_name));
}

} // namespace tarv_os
