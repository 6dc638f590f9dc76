// Cleans XML from outside before it is passed to clients.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

// Rewrites the first element so that it can't break the document into which it is inserted. Empty
// if the text is malformed.
std::string clean_xml(std::string_view text);

} // namespace tarv_os
