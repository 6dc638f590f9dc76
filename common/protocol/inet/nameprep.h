// The mapping step of nameprep (RFC 3491, section 3), for the characters below U+10000.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

// Removes characters such as the soft hyphen, and converts capitals to small letters. The result
// isn't normalised.
std::u16string nameprep(std::u16string_view label);

} // namespace tarv_os
