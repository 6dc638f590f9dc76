// What stands for passwords where they are not to be seen.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

constexpr std::string_view hidden_password = "********"; // shown for one, and given to keep it

// XML in which it is the value of each attribute whose name ends in "pw", "pwd" or "pwdx".
std::string without_passwords(std::string xml);

} // namespace tarv_os
