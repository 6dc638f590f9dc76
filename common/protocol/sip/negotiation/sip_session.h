// The media session of a call, and the change of it that is under way. Only the negotiating classes
// change them.
#pragma once

#include "common/protocol/sip/description/sip_session_streams.h"
#include "common/protocol/sip/negotiation/sip_dtls_roles.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// During an exchange of offer and answer, this is the session that is being negotiated.
struct sip_session {
    channels_descriptor peer{sip_side::peer};
    channels_descriptor app{sip_side::app};
    sip_session_streams streams; // in the peer's latest description
};

// Each exchange begins a new change. When the exchange has ended, this is the last change.
struct sip_session_change {
    // The command with which the call layer gets the peer's answer; none if the call layer has
    // already chosen the codecs.
    channels_command wanted_answer = channels_command::select;
    // The peer has refused, or not given, its offer or answer, so we have assumed the earlier one.
    media_refusal refusal = media_refusal::none;
    // Both sides have made an offer, and the call layer's offer counts as its answer to the peer's
    // offer. The call layer still gets the peer's offer. Its answer to that ends this state.
    bool offers_cross = false;
    bool refuses_fax = false; // the peer's switch to T.38 has failed, and gets a 488
    bool has_failed = false;  // the change was undone, so answers that still come are outdated
};

struct sip_descriptions : sip_session {
    sip_session before; // both sides return to this session if the change fails
    sip_session_change change;
    sip_dtls_roles dtls_roles;
    bool message_session = false; // the call carries instant messages in place of media
    // The peer's key and codecs when both sides last agreed. Without them, the call layer gets the
    // peer's next offer even if it repeats the same media.
    channels agreed;
    bool agreed_on_hold = false; // the peer held the call then
    // The peer's answer to our hold, until either side offers something else. It is no hold by the
    // peer, even if the peer repeats it to refresh the session.
    text answer_to_hold;

    // True if the peer has refused the last change, and doesn't know these media of the call layer.
    bool has_refused(const channels& media) const {
        return change.refusal != media_refusal::none && !before.app.empty() &&
               !entries_share_address(media.coders.front(), before.app.record.coders.front());
    }
    void clear() {
        peer.clear();
        app.clear();
    }
};

} // namespace tarv_os
