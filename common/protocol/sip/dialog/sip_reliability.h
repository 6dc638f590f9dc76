// Reliable provisional responses (RFC 3262).
#pragma once

#include "common/protocol/sip/sip_forward.h"

#include <cstdint>

namespace tarv_os {

class sip_reliability {
public:
    // ---- Our responses

    // If the peer requires reliable responses, all provisional responses are sent reliably. If it
    // only supports them, responses with SDP are sent reliably if `wanted`.
    void read_invite(const SIPMessage& invite, bool wanted);
    // Returns 0 if the response needs no PRACK.
    uint32_t number_for(unsigned code, bool has_description);

    // ---- The peer's responses to the last INVITE

    void read_response(const SIPMessage& response);
    bool has_received() const { return received_ != 0; } // true if the last response was reliable
    bool prack_is_due() const { return received_ > acknowledged_; }
    uint32_t acknowledge() { return acknowledged_ = received_; } // returns the number for the PRACK
    void forget_received() { received_ = acknowledged_ = 0; }

private:
    uint32_t next_ = 0; // number of the next reliable response; 0 if no response is sent reliably
    bool all_ = false;
    uint32_t received_ = 0, acknowledged_ = 0;
};

} // namespace tarv_os
