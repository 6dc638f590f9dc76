#pragma once

#include <string_view>

namespace tarv_os {

// Shown in place of a password by forms, listings and traces. A form that sends this text back
// keeps the password.
constexpr std::string_view hidden_password = "********";

} // namespace tarv_os
