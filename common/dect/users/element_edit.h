// Changes a stored XML element and keeps the rest of it.
#pragma once

#include "common/lib/bytes.h"
#include "common/os/memory.h"

#include <string>
#include <utility>
#include <vector>

namespace tarv_os {

// An attribute and its new value; none removes it.
using attribute_edits = std::vector<std::pair<const char*, text>>;

// New attributes follow the existing ones. An unreadable element is replaced by a new one of that
// name.
std::string edit_element(std::string_view element, const char* name, const attribute_edits& edits);

} // namespace tarv_os
