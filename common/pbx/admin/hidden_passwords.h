// Hides passwords in listings and logs.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

constexpr std::string_view hidden_password = "********"; // a form that sends it keeps the password

// Replaces the value of each attribute whose name ends in "pw", "pwd" or "pwdx" by that text.
std::string without_passwords(std::string xml);

} // namespace tarv_os
