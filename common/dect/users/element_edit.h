// Changes of a stored XML element that leave the rest of it as it is.
#pragma once

#include "common/lib/bytes.h"
#include "common/os/memory.h"

#include <string>
#include <utility>
#include <vector>

namespace tarv_os {

// An attribute and its new value; none takes it out.
using attribute_edits = std::vector<std::pair<const char*, text>>;

// New attributes follow those that it has. What can't be read gives a new element of that name.
std::string edit_element(std::string_view element, const char* name, const attribute_edits& edits);

} // namespace tarv_os
