// The texts of UUIDs whose first three groups are numbers with the low byte first.
#pragma once

#include "common/lib/identifiers.h"

#include <string>
#include <string_view>

namespace tarv_os {

guid uuid_from_text(std::string_view text); // what is missing is zero
std::string create_name_based_sha1_uuid(std::string_view namespace_text, std::string_view name);

} // namespace tarv_os
