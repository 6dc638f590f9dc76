// Selects the codecs that offer and answer have in common, and starts the media.
#pragma once

#include "common/protocol/sip/description/sip_coder_selection.h"
#include "common/protocol/sip/negotiation/sip_session.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_media_agreement {
public:
    sip_media_agreement(sip_call& call, sip_descriptions& descriptions)
        : call_(call), descriptions_(descriptions) {}

    // Selects the codecs once both descriptions are there, and notifies the call layer.
    void settle();

    // True if the peer's switch to T.38 has failed. The peer then gets a 488.
    bool take_refusal();

private:
    bool select_coders(sip_channel& channel); // returns false if no audio codec was selected
    void run_coders(const channels_descriptor& offer, const channels_descriptor& answer);
    bool leaves_caller_without_srtp() const;
    bool revert_fax_switch(const channels_descriptor& offer, const sip_active_coders& running);

    sip_call& call_;
    sip_descriptions& descriptions_;
};

} // namespace tarv_os
