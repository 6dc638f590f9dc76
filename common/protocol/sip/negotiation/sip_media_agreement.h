// Selects the codecs that offer and answer have in common, and starts the media.
#pragma once

#include "common/protocol/sip/description/sip_coder_selection.h"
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

    // True if the entry has the call layer's media address from the last agreement.
    bool is_agreed_address(const coder_entry& of_app) const;

    // Puts the call layer's address and key from the last agreement into an answer that we create.
    void insert_app_address(channels& answer) const;

    // True if the peer's switch to T.38 has failed. The peer then gets a 488.
    bool take_refusal();

    // Both sides have made an offer, and the call layer's offer counts as its answer. The call
    // layer still gets the peer's offer and answers it: take_crossed_answer() recognises that
    // answer.
    void offers_collide() { collision_ = true; }
    bool take_crossed_answer() { return std::exchange(answer_has_crossed_, false); }

private:
    bool select_coders(sip_channel& channel); // returns false if no audio codec was selected
    void run_coders(const channels_descriptor& offer, const channels_descriptor& answer);
    bool leaves_caller_without_srtp() const;
    bool revert_fax_switch(const channels_descriptor& offer, const sip_active_coders& running);

    sip_call& call_;
    sip_descriptions& descriptions_;
    // The call layer's codecs and key in the last successful exchange.
    std::vector<coder_entry> app_coders_;
    srtp_key app_key_;
    bool refuses_fax_ = false;
    bool collision_ = false;
    bool answer_has_crossed_ = false;
};

} // namespace tarv_os
