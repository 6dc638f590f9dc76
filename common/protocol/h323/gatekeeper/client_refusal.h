// What the users that have refused a request want the endpoint to hear.
#pragma once

#include "common/protocol/h323/h225/ras_message.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct client_refusal {
    void add_alternate(const ip_addr& address, const ucs2_text& id); // the first one counts
    void add(const ras_event_registration_reject& refused);

    ras::registration_reject message() const;
    std::string described_as(const char* what) const; // for the log

    std::optional<alternate_gatekeeper> alternate;
    uint8_t reason = 0;
    bool silent = false;
    bool decided = false; // by one whose role the endpoint is

private:
    void add_cause(uint16_t cause);
};

} // namespace tarv_os
