// Hides passwords in listings and logs.
#pragma once

#include "common/os/hidden_password.h"

#include <string>
#include <string_view>

namespace tarv_os {

// Replaces the value of each attribute whose name ends in "pw", "pwd" or "pwdx" by
// `hidden_password`.
std::string without_passwords(std::string xml);

} // namespace tarv_os
