// The keys of a handset, as its calls report them.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

// Makes a dialled number the keypad, and drops a keypad with anything that is no key.
void normalise_keypad(sig_event_info& info);

// The first key of a keypad as the tone that the handset hears; none without any.
event keypad_tone(const sig_event_info& info);

} // namespace tarv_os
