// Distinguished names in the directory of the device, which consist only of "cn" parts.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

// Splits a name such as cn="Anna",cn=PBX0, innermost first. Names may be quoted, and '\' escapes.
// None for any other form.
std::optional<std::vector<std::string>> ldap_split_dn(std::string_view dn);

std::string ldap_join_dn(const std::vector<std::string>& names); // in the form of RFC 4514

std::string ldap_context_name(std::string_view name_or_dn); // "PBX0" for both "PBX0" and "cn=PBX0"

} // namespace tarv_os
