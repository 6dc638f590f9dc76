// XML that comes from outside and goes on to clients.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

// The first element with all that is in it, written anew, so that it can't break the document that
// takes it in; empty when it isn't sound.
std::string sound_xml(std::string_view text);

} // namespace tarv_os
