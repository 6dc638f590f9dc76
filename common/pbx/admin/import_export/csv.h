// Rows of a table whose fields are separated by ';'.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

std::string csv_field(std::string_view value); // quoted if needed, and always on one line
std::vector<std::string> csv_fields(std::string_view row); // at most 100 fields

} // namespace tarv_os
