// Hides passwords in listings and logs.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

// A form that sends this text keeps the password.
constexpr std::string_view hidden_password = "********";

// Replaces the value of each attribute whose name ends in "pw", "pwd" or "pwdx" by
// `hidden_password`.
std::string without_passwords(std::string xml);

} // namespace tarv_os
