// Hides passwords in listings and logs.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

constexpr std::string_view hidden_password = "********"; // shown; submitting it keeps the password

// The XML with this text as the value of each attribute whose name ends in "pw", "pwd" or "pwdx".
std::string without_passwords(std::string xml);

} // namespace tarv_os
