// The bearer capability of a call: what its channel carries (Q.931, section 4.5.5).
#pragma once

#include "common/voip/element.h"

namespace tarv_os {

using bearer_element = element<15>;

// Speech and 3.1 kHz audio, both in A-law at 64 kbit/s
inline const bearer_element speech_bearer{0x80, 0x90, 0xa3};
inline const bearer_element audio_bearer{0x90, 0x90, 0xa3};
inline const bearer_element bearer_without_media{0xa8, 0x80};

} // namespace tarv_os
