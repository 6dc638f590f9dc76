// How the SOAP side of the internal endpoint writes the elements of calls as texts, and reads them.
#pragma once

#include "common/lib/str.h"
#include "common/voip/signaling.h"

namespace tarv_os {

std::string printable_text(const octets& display); // without control characters

// "!" stands for the protocol discriminator 3, "*" for any other one.
std::string user_user_text(const octets& user_user);
octets user_user_from_text(str::view text);

// "R" stands for the recall key.
std::string keypad_text(const octets& keypad);
octets keypad_from_text(str::view text);

// "handover:0handover-complete:0" for those that clients know.
std::string facility_text(const packet_list& facilities);
// "leg1:3:0:123.Anna:456,handover:": names with their groups of items.
packet_list facilities_from_text(str::view text);

constexpr uint16_t no_number = 0xffff; // for a name that is unknown

// The control values of T.38 data: "t38-ind-cng". Empty for an unknown one. That of a digit,
// "r-dtmf", is only written.
constexpr uint16_t dtmf_control = 4096;
const char* t38_control_name(uint16_t control);
uint16_t t38_control_from_name(str::view name);

uint16_t soap_coder_from_name(str::view name); // "coder_g711_a"

} // namespace tarv_os
