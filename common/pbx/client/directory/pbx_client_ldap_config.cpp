#include "common/pbx/client/directory/pbx_client_ldap_config.h"

#include "common/lib/str.h"
#include "common/pbx/phone/phone_settings.h"
#include "common/protocol/ldap/ldap_event.h"
#include "common/voip/number_settings.h"

namespace tarv_os {

constexpr char number_from_root_attribute[] = "otherTelephoneNumber";

// ---- From the phone's configuration

pbx_client_ldap_config::pbx_client_ldap_config(directory_kind kind,
                                               const phone_ldap_config& settings,
                                               std::string_view pbx_name)
    : kind(kind), addr(settings.addr), port(settings.port), tls(settings.tls.on), dn(settings.dn),
      password(settings.pw.secret), base(settings.base), scope(settings.scope),
      object_class(settings.obj) {
    constexpr uint16_t unset = 0xffff;
    const bool internal = kind == directory_kind::internal;
    on_server = !internal || !ip_addr_is_unspecified(addr);
    if (internal)
        base = "cn=" + (base.empty() ? std::string(pbx_name) : base);
    if (!on_server) {
        dn = std::exchange(base, {});
        password.clear();
    }
    if (scope == unset)
        scope = on_server ? ldap_scope::subtree : ldap_scope::base;

    const auto setting = [](const std::string& given, const char* otherwise) {
        return given.empty() ? otherwise : given;
    };
    read_names(setting(settings.attr, internal ? "cn" : "sn,givenName,company"));
    read_numbers(internal ? "e164"
                          : setting(settings.phone, "telephoneNumber:D,homePhone:P,mobile:M,:@"));
    mail = internal ? "h323" : settings.mail;
    if (!internal)
        read_details(settings.detail);
}

void pbx_client_ldap_config::read_names(std::string_view list) {
    constexpr size_t max_names = 3;
    while (!list.empty() && names.size() < max_names)
        if (const std::string_view name = str::take_until(list, ","); !name.empty())
            names.emplace_back(name);
}

// The list is written as "telephoneNumber:D,mobile:M".
void pbx_client_ldap_config::read_numbers(std::string_view list) {
    constexpr size_t max_numbers = 10;
    while (!list.empty() && numbers.size() < max_numbers) {
        std::string_view type = str::take_until(list, ",");
        if (type.empty())
            continue;
        const std::string_view name = str::take_until(type, ":");
        numbers.push_back({std::string(name), std::string(type)});
    }
}

// The list is written as "street,zip city", which means two lines.
void pbx_client_ldap_config::read_details(std::string_view list) {
    constexpr size_t max_attributes = 10;
    size_t count = 0;
    while (!list.empty()) {
        std::string_view line = str::take_until(list, ",");
        std::vector<std::string>& attributes = details.emplace_back();
        while (!line.empty() && count < max_attributes)
            if (const std::string_view name = str::take_until(line, " "); !name.empty()) {
                attributes.emplace_back(name);
                ++count;
            }
    }
}

std::vector<std::string> pbx_client_ldap_config::attributes() const {
    std::vector<std::string> all = names;
    for (const number_attribute& each : numbers)
        all.push_back(each.name);
    if (kind == directory_kind::internal)
        all.push_back(number_from_root_attribute);
    if (!mail.empty())
        all.push_back(mail);
    for (const std::vector<std::string>& line : details)
        all.insert(all.end(), line.begin(), line.end());
    return all;
}

// ---- Filters

static std::string equals(std::string_view attribute, std::string_view value) {
    return attribute.empty() ? "" : lib_string("(%s=%s)", attribute, value);
}

static std::string begins(std::string_view attribute, std::string_view value) {
    return attribute.empty() ? "" : lib_string("(%s=%s*)", attribute, value);
}

// Splits at blanks. The last word is the rest of the text. A blank text has no words.
static std::vector<std::string_view> words_of(std::string_view text, size_t max) {
    std::vector<std::string_view> words;
    if (str::trim(text).empty())
        return words;
    while (!text.empty() && words.size() + 1 < max)
        words.push_back(str::take_until(text, " "));
    words.push_back(text);
    return words;
}

std::string pbx_client_ldap_config::terms_for_names(std::string_view text) const {
    std::string terms;
    const std::vector<std::string_view> words = words_of(text, names.size());
    for (size_t i = 0; i < std::min(words.size(), names.size()); ++i)
        if (!words[i].empty())
            terms += begins(names[i], words[i]);
    return terms;
}

std::string pbx_client_ldap_config::terms_for_any(std::string_view text) const {
    constexpr size_t max_words = 3;
    std::string terms;
    for (const std::string_view word : words_of(text, max_words)) {
        if (word.empty())
            continue;
        std::string places;
        for (const std::string& name : names)
            places += begins(name, word);
        places += equals(mail, word);
        if (word.find_first_not_of("0123456789+") == word.npos)
            for (const number_attribute& each : numbers)
                places += equals(each.name, word);
        terms += "(|" + places + ")";
    }
    return terms;
}

std::string pbx_client_ldap_config::terms_for_number(const directory_query& query) const {
    std::string terms;
    for (const number_attribute& each : numbers) {
        for (const std::string& form : query.other_forms)
            terms += equals(each.name, form);
        terms += equals(each.name, query.text);
    }
    return terms.empty() ? "" : "(|" + terms + ")";
}

std::string pbx_client_ldap_config::filter(const directory_query& query) const {
    std::string terms;
    switch (query.by) {
    case directory_query::field::names:
        terms = terms_for_names(query.text);
        break;
    case directory_query::field::any:
        terms = terms_for_any(query.text);
        break;
    case directory_query::field::number:
        terms = terms_for_number(query);
        break;
    }
    if (terms.empty() || (object_class.empty() && query.by == directory_query::field::number))
        return terms;
    const bool is_condition = object_class.empty() || object_class.starts_with('(');
    return "(&" + (is_condition ? object_class : equals("objectClass", object_class)) + terms + ")";
}

// ---- Answers

// Returns the last of several values.
static std::string value_of(const ldap_entry& entry, std::string_view attribute) {
    std::vector<std::string> values = entry.values(attribute);
    return values.empty() ? "" : std::move(values.back());
}

static std::string joined_values(const ldap_entry& entry, const std::vector<std::string>& names) {
    std::string joined;
    for (const std::string& name : names)
        if (const std::string value = value_of(entry, name); !value.empty())
            joined.append(joined.empty() ? "" : " ").append(value);
    return str::copy_utf8(joined, pbx_client_directory_entry::max_text);
}

pbx_client_directory_entry pbx_client_ldap_config::read(const ldap_entry& entry) const {
    pbx_client_directory_entry found{.key = joined_values(entry, names)};
    const auto add_number = [&](pbx_client_directory_entry::number number) {
        constexpr size_t max_number = 31;
        number.from = kind;
        number.number = str::copy(number_normalize(number.number), max_number);
        found.numbers.push_back(std::move(number));
    };
    if (const std::string address = value_of(entry, mail); !address.empty())
        add_number({.name = address});

    const std::string from_root =
        kind == directory_kind::internal ? value_of(entry, number_from_root_attribute) : "";
    if (!from_root.empty())
        add_number({.number = from_root, .from_root = true});
    else
        for (const number_attribute& each : numbers)
            if (const std::string number = value_of(entry, each.name); !number.empty())
                add_number({.description = each.type, .number = number});

    for (const std::vector<std::string>& line : details)
        if (std::string text = joined_values(entry, line); !text.empty())
            found.details.push_back(std::move(text));
    return found;
}

} // namespace tarv_os
