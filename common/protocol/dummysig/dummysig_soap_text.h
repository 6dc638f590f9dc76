// Conversion of call elements to and from the texts that SOAP clients of the internal endpoint use.
#pragma once

#include "common/lib/str.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// The text of a display element, without control characters.
std::string printable_text(const octets& display);

// Converts a user-user element. The text starts with "!" for protocol discriminator 3, with "*" for
// any other.
std::string user_user_text(const octets& user_user);
octets user_user_from_text(str::view text);

// Returns the keys of a keypad element, with "R" for the recall key.
std::string keypad_text(const octets& keypad);
octets keypad_from_text(str::view text);

// Returns texts like "handover:0handover-complete:0". Facilities that clients don't know are left
// out.
std::string facility_text(const packet_list& facilities);
// Reads texts like "leg1:3:0:123.Anna:456,handover:", in which groups of items follow each name.
packet_list facilities_from_text(str::view text);

constexpr uint16_t no_number = 0xffff; // result for an unknown name

// Convert T.38 control values to names such as "t38-ind-cng", and back. The name of an unknown
// value is empty. "r-dtmf", the name for a DTMF digit, is written but not read.
constexpr uint16_t dtmf_control = 4096;
const char* t38_control_name(uint16_t control);
uint16_t t38_control_from_name(str::view name);

uint16_t soap_coder_from_name(str::view name); // `name` is a text like "coder_g711_a"

} // namespace tarv_os
