// An answer has the streams of its offer, in their order (RFC 3264, section 6). The call layer
// knows nothing of streams.
#pragma once

#include "common/protocol/sip/negotiation/channels_descriptor.h"

namespace tarv_os {

// The call layer's answer with its entries on the streams of the network's offer. A stream for
// which it has nothing keeps an entry of the offer, without port.
channels sip_shape_answer(const channels& answer, const channels_descriptor& offer);

} // namespace tarv_os
