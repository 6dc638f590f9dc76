// The names of causes.
#pragma once

#include <cstdint>
#include <string>

namespace tarv_os {

std::string cause_text(uint8_t value);

// As SIP peers and those who read call records know it. They match these texts, slips of the pen
// included. The number for a cause without a name.
std::string cause_text_for_others(uint8_t value);

} // namespace tarv_os
