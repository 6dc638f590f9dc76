// Reads and makes the text form of UUIDs. The bytes of the first three groups are in little-endian
// order.
#pragma once

#include "common/lib/identifiers.h"

#include <string>
#include <string_view>

namespace tarv_os {

guid uuid_from_text(std::string_view text); // missing digits become zeros
std::string create_name_based_sha1_uuid(std::string_view namespace_text, std::string_view name);

} // namespace tarv_os
