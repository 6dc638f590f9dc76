// The character set of Kelto handsets.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

std::string latin1_to_handset_page(std::string_view text); // '?' for missing characters
std::string handset_page_to_latin1(std::string_view text); // '_' for missing characters

} // namespace tarv_os
