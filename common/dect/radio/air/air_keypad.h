// Key presses that the calls of a handset report.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

// Moves the called number into the keypad field, and drops a keypad with invalid characters.
void normalise_keypad(sig_event_info& info);

// The tone for the first key of a keypad; none if there is no key.
event keypad_tone(const sig_event_info& info);

} // namespace tarv_os
