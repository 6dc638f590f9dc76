// What offer and answer have in common, and what follows from it.
#pragma once

#include "common/protocol/sip/negotiation/sip_call_media.h"

#include <utility>

namespace tarv_os {

class sip_media_agreement {
public:
    sip_media_agreement(sip_call& call, sip_descriptions& said) : call_(call), said_(said) {}

    void begin_exchange() { refuses_fax_ = collision_ = false; }
    // Selects the coders as soon as both sides have spoken, and tells the call layer.
    void settle();
    void revert(); // both sides are back at what they had agreed on before

    // The call layer's media haven't moved since then.
    bool is_where_it_was(const coder_entry& of_app) const;

    // The peer's switch to T.38 has failed: it gets 488.
    bool take_refusal();

    // The call layer's offer has met the peer's, and stands for its answer. That comes all the same
    // when the call layer gets the peer's offer.
    void offers_collide() { collision_ = true; }
    bool take_crossed_answer() { return std::exchange(answer_has_crossed_, false); }

private:
    bool select_coders(sip_channel& channel); // false without one for audio
    void take_coders(const channels_descriptor& offer, const channels_descriptor& answer);
    bool leaves_caller_without_srtp() const;
    bool revert_fax_switch(const channels_descriptor& offer);

    sip_call& call_;
    sip_descriptions& said_;
    std::vector<coder_entry> app_coders_; // of the last exchange that found a coder
    bool refuses_fax_ = false;
    bool collision_ = false;
    bool answer_has_crossed_ = false;
};

} // namespace tarv_os
