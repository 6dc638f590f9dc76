// The names of causes.
#pragma once

#include <cstdint>
#include <string>

namespace tarv_os {

std::string cause_text(uint8_t value);

// For SIP peers and readers of call records, which compare these texts, including their typing
// errors. A cause without a name gives its number.
std::string external_cause_text(uint8_t value);

} // namespace tarv_os
