// Rows of a table whose fields are separated by ';'.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

std::string csv_field(std::string_view value); // quoted where it must be; on one line in any case
std::vector<std::string> csv_fields(std::string_view row); // at most 100

} // namespace tarv_os
