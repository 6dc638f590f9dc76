#include "common/protocol/ldap/directory/ldap_dn.h"

#include "common/lib/str.h"

namespace tarv_os {

// Removes the first name and the comma after it from the text, and returns its value.
static std::optional<std::string> take_dn_value(std::string_view& rest) {
    const bool quoted = rest.starts_with('"');
    const char end = quoted ? '"' : ',';
    if (quoted)
        rest.remove_prefix(1);
    std::string name;
    while (!rest.empty() && rest[0] != end) {
        size_t length = 1;
        char character = rest[0];
        if (character == '\\') {
            rest.remove_prefix(1);
            if (rest.empty())
                return std::nullopt;
            character = rest[0];
            uint8_t byte; // "\2c"
            if (!quoted && str::hex_to_bytes(rest.substr(0, 2), {&byte, 1})) {
                character = static_cast<char>(byte);
                length = 2;
            }
        }
        name += character;
        rest.remove_prefix(length);
    }
    if (name.empty() || (quoted && rest.empty()))
        return std::nullopt;
    if (quoted)
        rest.remove_prefix(1);
    return name;
}

std::optional<std::vector<std::string>> ldap_split_dn(std::string_view dn) {
    std::vector<std::string> names;
    while (!dn.empty()) {
        if (!names.empty()) {
            if (dn[0] != ',')
                return std::nullopt;
            dn.remove_prefix(std::min(dn.find_first_not_of(' ', 1), dn.size()));
        }
        const auto value = str::after_prefix(dn, "cn=");
        if (!value)
            return std::nullopt;
        dn = *value;
        auto name = take_dn_value(dn);
        if (!name)
            return std::nullopt;
        names.push_back(std::move(*name));
    }
    return names;
}

std::string ldap_join_dn(const std::vector<std::string>& names) {
    constexpr std::string_view special = "\"+,;<>\\";
    std::string dn;
    for (const std::string& name : names) {
        dn += dn.empty() ? "cn=" : ",cn=";
        for (size_t i = 0; i < name.size(); ++i) {
            const bool first = i == 0, last = i + 1 == name.size();
            if (special.find(name[i]) != special.npos || (name[i] == '#' && first) ||
                (name[i] == ' ' && (first || last)))
                dn += '\\';
            dn += name[i];
        }
    }
    return dn;
}

std::string ldap_context_name(std::string_view name_or_dn) {
    const auto names = ldap_split_dn(name_or_dn);
    return std::string(names && names->size() == 1 ? names->front() : name_or_dn);
}

} // namespace tarv_os
