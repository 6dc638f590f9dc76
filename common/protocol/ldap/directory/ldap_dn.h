// Distinguished names in the directory of the device, where every step of a path is a "cn".
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

// The names from the innermost on: cn="Anna",cn=PBX0. Each may stand in quotes; '\' escapes. None
// for anything else.
std::optional<std::vector<std::string>> ldap_split_dn(std::string_view dn);

std::string ldap_join_dn(const std::vector<std::string>& names); // in the form of RFC 4514

std::string ldap_context_name(std::string_view name_or_dn); // "PBX0" of "PBX0" and of "cn=PBX0"

} // namespace tarv_os
