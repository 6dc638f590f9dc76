// Selects the codecs that offer and answer have in common, and starts the media.
#pragma once

#include "common/protocol/sip/negotiation/sip_call_media.h"

#include <utility>

namespace tarv_os {

class sip_media_agreement {
public:
    sip_media_agreement(sip_call& call, sip_descriptions& descriptions)
        : call_(call), descriptions_(descriptions) {}

    void begin_exchange() { refuses_fax_ = collision_ = false; }
    // Selects the codecs once both descriptions are there, and notifies the call layer.
    void settle();
    void revert(); // restores what both sides had agreed on before

    // True if the call layer's media address is as last agreed.
    bool is_agreed_address(const coder_entry& of_app) const;

    // True if the peer's switch to T.38 has failed: it gets 488.
    bool take_refusal();

    // Both sides have made offers, and the call layer's counts as its answer. A real answer still
    // follows when the call layer gets the peer's offer.
    void offers_collide() { collision_ = true; }
    bool take_crossed_answer() { return std::exchange(answer_has_crossed_, false); }

private:
    bool select_coders(sip_channel& channel); // false if there is none for audio
    void run_coders(const channels_descriptor& offer, const channels_descriptor& answer);
    bool leaves_caller_without_srtp() const;
    bool revert_fax_switch(const channels_descriptor& offer);

    sip_call& call_;
    sip_descriptions& descriptions_;
    std::vector<coder_entry> app_coders_; // of the last exchange that found a codec
    bool refuses_fax_ = false;
    bool collision_ = false;
    bool answer_has_crossed_ = false;
};

} // namespace tarv_os
