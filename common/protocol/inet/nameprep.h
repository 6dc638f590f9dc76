// The mapping step of nameprep (RFC 3491, section 3), for the characters below U+10000.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

// Without the characters that stand for nothing, and with its case folded. It isn't normalised.
std::u16string nameprep(std::u16string_view label);

} // namespace tarv_os
