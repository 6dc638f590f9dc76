// The names of causes. `cause_text`, for the own users, stands with them in cause.h.
#pragma once

#include <cstdint>
#include <string>

namespace tarv_os {

// As SIP peers and those who read call records know it. They match these texts, slips of the pen
// included. The number for a cause without a name.
std::string cause_text_for_others(uint8_t value);

} // namespace tarv_os
