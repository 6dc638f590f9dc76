#include "common/dect/radio/master_leg/remote_party.h"

#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/lib/str.h"

namespace tarv_os {

remote_party::remote_party(const serial& owner, bool trace, const master_settings* settings,
                           std::function<void(const std::string& name)> on_name)
    : settings_(settings), on_name_(std::move(on_name)),
      database_(owner, trace, [this](const auto& result) { found(result); }) {}

void remote_party::set(const party_number& number, const ucs2_text& alias) {
    if (number)
        address_.set_number(number);
    if (alias)
        address_.h323 = alias;
}

// ---- Party data from the master

void remote_party::on_facility(event& facility) {
    dispatch<&remote_party::on_transferred, &remote_party::on_picked_up, &remote_party::on_name>(
        *this, facility);
}

void remote_party::on_transferred(fty_event_ct_complete& e) {
    address_.set_number(e.redirection.number);
    address_.h323 = e.redirection.name;
    address_.dn = e.redirection_info ? text(e.redirection_info.utf8()) : text();
    query_unknown_name();
}

void remote_party::on_picked_up(fty_event_cp_pick_exe& e) {
    address_.set_number(e.party_to_retrieve.number);
    address_.h323 = e.party_to_retrieve.name;
    address_.dn = {};
    query_directory();
}

void remote_party::on_name(fty_event_name_identification& e) {
    give_up();
    if (!e.restricted)
        address_.dn = e.name.empty() ? text(e.name_ucs2.utf8()) : e.name;
}

// ---- Name lookup

static std::vector<std::string> attribute_names(std::string_view list) {
    std::vector<std::string> names;
    while (!list.empty())
        names.emplace_back(str::take_until(list, ","));
    return names;
}

// The PBX gives international numbers as "+04940777", where 0 is the access code.
static std::string digits_to_dial(const party_number& number, const number_settings& dialling) {
    constexpr size_t max_digits = 62;
    const std::string digits(number.digits().substr(0, max_digits));
    if (number.type() != party_number::international_type || !digits.starts_with(dialling.cor))
        return digits;
    return dialling
        .make_dialable("+" + digits.substr(dialling.cor.size()), own_extensions::as_others)
        .value_or(digits);
}

// The search value for a number: a pattern that also finds numbers written with separators. If the
// number doesn't follow the dialling conventions, its plain digits. These are escaped, since
// callers can send any characters.
static std::string number_value(const party_number& number, const number_settings& dialling) {
    const std::string digits = digits_to_dial(number, dialling);
    const auto pattern = dialling.convert(digits, number_form::pattern);
    return pattern ? ldap_filter_escape_keep_wildcards(*pattern) : ldap_filter_escape(digits);
}

void remote_party::query_unknown_name() {
    if (address_.dn.empty())
        query_directory();
}

void remote_party::query_directory() {
    if (!settings_)
        return;
    give_up(); // gives this search a new context
    const directory_settings& directory = settings_->directory;
    number_attributes_ = attribute_names(directory.number_attributes);
    // A party that withholds its number doesn't want its name to be shown either.
    if (directory.base.empty() || directory.name_attributes.empty() || number_attributes_.empty() ||
        !address_.number.digit_count() || address_.number.is_restricted())
        return;
    constexpr uint32_t max_entries = 25;
    const std::string value = number_value(address_.number, settings_->numbers);
    std::vector<std::string> attributes = attribute_names(directory.name_attributes);
    attributes.insert(attributes.end(), number_attributes_.begin(), number_attributes_.end());
    std::string filter;
    for (const std::string& attribute : number_attributes_)
        filter += lib_string("(%s=%s)", attribute, value);
    if (number_attributes_.size() > 1)
        filter = lib_string("(|%s)", filter);
    database_.search({directory.server, directory.user, directory.password},
                     {.base = directory.base,
                      .scope = ldap_scope::subtree,
                      .filter = filter,
                      .attributes = attributes,
                      .context = last_search_,
                      .size_limit = max_entries});
}

// Returns an empty text if the entry has only other numbers: the pattern for 7770 also finds
// 777-10.
std::string remote_party::name_in(const ldap_entry& entry) const {
    std::string name;
    std::vector<std::string_view> numbers;
    for (const auto& [attribute, value] : entry.attributes) {
        const auto same = [&](const std::string& one) { return str::equal_nocase(one, attribute); };
        if (value.empty())
            continue;
        if (std::ranges::any_of(number_attributes_, same))
            numbers.push_back(value);
        else
            name += (name.empty() ? "" : " ") + value;
    }
    const std::string digits = digits_to_dial(address_.number, settings_->numbers);
    const auto is_partys = [&](std::string_view number) {
        return settings_->numbers.is_same(digits, number);
    };
    return numbers.empty() || std::ranges::any_of(numbers, is_partys) ? name : "";
}

void remote_party::found(const ldap_event_search_result& result) {
    const bool ok =
        result.result == ldap_result::success || result.result == ldap_result::size_limit_exceeded;
    if (!ok || result.context != last_search_)
        return;
    constexpr size_t max_name = 255;
    for (const ldap_entry& entry : result.entries)
        if (const std::string name = name_in(entry); !name.empty()) {
            address_.dn = str::copy_utf8(name, max_name);
            return on_name_(std::string(address_.dn));
        }
}

} // namespace tarv_os
