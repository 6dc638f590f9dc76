// The identity of the other party, as given in a message.
#pragma once

#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

struct sip_identity {
    std::string address; // the header without its tag; empty if the message has none
    SIP_URI uri;
    bool restricted = false;

    explicit operator bool() const { return !address.empty(); }
    ucs2_text display_name() const;
    sig_party party() const; // a number, which may be restricted, or a name
    fty_event_name_identification name_facility(uint32_t kind) const;
    // Does nothing if the identity has no name.
    void add_name(packet_list& facilities, uint32_t kind) const;
};

// Reads the first of these headers that is present: P-Asserted-Identity, P-Preferred-Identity,
// Remote-Party-ID, `last_resort`.
sip_identity sip_read_identity(const SIPMessage& message, std::optional<sip_header> last_resort);

} // namespace tarv_os
