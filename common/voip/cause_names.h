// The names of causes.
#pragma once

#include <cstdint>
#include <string>

namespace tarv_os {

std::string cause_text(uint8_t value);

// The text of a cause for SIP peers and call records. Their readers compare these texts, so the
// typing errors in them must stay. A cause without a name gives its number.
std::string external_cause_text(uint8_t value);

} // namespace tarv_os
