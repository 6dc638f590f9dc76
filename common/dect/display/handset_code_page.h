// The character set of handsets of the make Kelto.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

std::string latin1_to_handset_page(std::string_view text); // '?' for what it lacks
std::string handset_page_to_latin1(std::string_view text); // '_'

} // namespace tarv_os
