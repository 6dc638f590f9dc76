// A setup on its way through the PBX, and the leg that takes it to an endpoint.
#pragma once

#include "common/voip/call_end.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_api;
class pbx_connector_api;
class pbx_registration;
class pbx_user;

struct call_offer {
    sig_event_setup setup; // its own list of facilities doesn't count
    std::vector<event> facilities;
    sig_party sent_by = {}; // who has transferred or diverted it last

    // For the party at a leg that has been answered. Its media are agreed when another answers.
    static call_offer of_party_at(const pbx_connector_api& leg);
    call_offer clone() const;

    void set_calling(const pbx_connector_api& leg); // with its name, unless that is withheld
    void set_called(const sig_party& party);        // which is complete
    // Records that the user has sent it on (H.450.3). The reason is 1 always, 2 busy, 3 no reply.
    void add_diversion(const pbx_user& by, uint16_t reason);

    // A call between people, not one that only carries a message or a subscription.
    bool is_ordinary() const;
    bool may_be_diverted() const; // such a call, unless its caller overrides diversions
};

// Where a leg is placed.
struct leg_target {
    shared_signaling sig;
    context_t reference = 0;
    pbx_user* user = nullptr;
    std::string device;
    bool accepts_key_presses = false;
    // Who is reached through the user, if that is another PBX.
    const endpoint_addr* called = nullptr;

    static leg_target of(const pbx_registration& registration);
};

// Makes a leg that serves the caller, if there is one, and sends it the setup. Null when the stack
// makes no call.
pbx_connector_api* place_leg(pbx_api& pbx, pbx_connector_api* caller, const leg_target& target,
                             call_offer offer);

} // namespace tarv_os
