// The refusal of a request, combined from the answers of all gatekeeper users that refused it.
#pragma once

#include "common/protocol/h323/h225/ras_message.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct client_refusal {
    // Stores an alternate gatekeeper. Only the first one counts.
    void add_alternate(const ip_addr& address, const ucs2_text& id);
    void add(const ras_event_registration_reject& refused);

    ras::registration_reject message() const;
    std::string described_as(const char* what) const; // text for the log

    std::optional<alternate_gatekeeper> alternate;
    uint8_t reason = 0;
    bool silent = false;
    // Several users of the gatekeeper may refuse. One of them is responsible for the endpoint, so
    // the others' reasons no longer count.
    bool decided = false;

private:
    void add_cause(uint16_t cause);
};

} // namespace tarv_os
