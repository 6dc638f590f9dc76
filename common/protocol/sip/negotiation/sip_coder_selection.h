// What an offer and its answer agree on: the coders, and how their media are protected.
#pragma once

#include "common/protocol/sip/negotiation/channels_descriptor.h"

namespace tarv_os {

// With the network's addresses; coder 0 for none.
struct sip_active_coders {
    coder_entry audio, video;
};

// The call layer has offered.
sip_active_coders sip_select_from_answer(const channels& answer);

enum class sip_coder_order : uint8_t { of_offer, of_answer };

// The network has offered. The answer keeps what the offer has too, on the offer's streams.
sip_active_coders sip_select_for_offer(const channels_descriptor& offer,
                                       channels_descriptor& answer, sip_coder_order order);

// Leaves both with one way to get their keys, or none. What the answer has from elsewhere stays.
struct sip_keying_rules {
    uint8_t keying = srtp_keying::none;
    bool own_fingerprint = false;
    bool own_key = false;
};
void sip_settle_keying(channels& offer, channels& answer, const sip_keying_rules& rules);

} // namespace tarv_os
