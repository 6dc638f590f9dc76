// An answer needs the streams of its offer, in the same order (RFC 3264, section 6), but the call
// layer knows nothing of streams.
#pragma once

#include "common/protocol/sip/description/channels_descriptor.h"

namespace tarv_os {

// Returns the answer with its entries assigned to the streams of the peer's offer. For a stream
// without an answer, adds an entry of the offer with port 0, which refuses the stream.
channels sip_shape_answer(const channels& answer, const channels_descriptor& offer);

} // namespace tarv_os
