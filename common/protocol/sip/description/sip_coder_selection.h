// Selects the codecs and the keying method that an offer and its answer share.
#pragma once

#include "common/protocol/sip/description/channels_descriptor.h"

namespace tarv_os {

// The selected codecs, with the peer's addresses. Coder 0 means none.
struct sip_active_coders {
    coder_entry audio, video;
};

// Selects the codecs after an offer of the call layer.
sip_active_coders sip_select_from_answer(const channels& offer, const channels& answer);

enum class sip_coder_order : uint8_t { of_offer, of_answer };

// Selects the codecs after an offer of the peer. Removes from the answer all codecs that the same
// stream of the offer doesn't have.
sip_active_coders sip_select_for_offer(const channels_descriptor& offer,
                                       channels_descriptor& answer, sip_coder_order order);

struct sip_keying_rules {
    uint8_t keying = srtp_keying::none;
    bool own_fingerprint = false;
    bool own_key = false;
};
// Reduces offer and answer to one keying method, or none. An answer that another device has made
// keeps its keys and fingerprints.
void sip_settle_keying(channels& offer, channels& answer, const sip_keying_rules& rules);

} // namespace tarv_os
