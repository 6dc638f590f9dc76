// A setup on its way through the PBX, and the leg that takes it to an endpoint.
#pragma once

#include "common/pbx/users/pbx_user.h"
#include "common/voip/call_handle.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_api;
class pbx_connector_api;
class pbx_registration;

struct routed_setup {
    sig_event_setup setup; // its own `facilities` are ignored
    std::vector<event> facilities;
    // The user who has last transferred or redirected the call, and the users who have forked or
    // diverted it since, each with the new party.
    std::vector<std::pair<user_ref, sig_party>> sent_on = {};

    // A call for the party at a leg that is already answered. Its media are negotiated when the
    // called party answers.
    static routed_setup of_party_at(const pbx_connector_api& leg);
    routed_setup clone() const;

    void set_calling(const pbx_connector_api& leg); // number and name, unless the name is withheld
    void set_called(const sig_party& party);        // a complete number or name
    void send_on(const pbx_user& by, const sig_party& to);
    const pbx_user* last_diverter() const {
        return sent_on.empty() ? nullptr : sent_on.back().first.get();
    }
    // Records a diversion by a user (H.450.3). Reason: 1 unconditional, 2 busy, 3 no reply.
    void add_diversion(const sig_party& by, const std::string& name, uint16_t reason);
    // Converts the numbers of the caller and of others from what the caller dials to what the
    // viewer dials. Leaves out others who withhold their number.
    void show_to(const pbx_user* viewer, const pbx_connector_api& caller);

    // True for a call between people, false for one that only carries a message or a subscription.
    bool is_ordinary() const;
    bool may_be_diverted() const; // ordinary, and diversions aren't overridden
    // True if the call goes in circles: the user has already sent it to that party. Between PBXs
    // only the number of diversions is known, so there the call circles until a limit is reached.
    bool repeats_diversion(const pbx_user& by, const sig_party& target) const;
};

// The destination of a new leg.
struct leg_target {
    shared_signaling sig;
    context_t reference = 0;
    pbx_user* user = nullptr;
    std::string device;
    bool accepts_key_presses = false;
    // The party called through the user, if the user is another PBX.
    const endpoint_addr* called = nullptr;

    static leg_target of(const pbx_registration& registration);
};

// Creates a leg, links it with the calling leg, if there is one, and sends it the setup. Null if
// the protocol stack creates no call.
pbx_connector_api* place_leg(pbx_api& pbx, pbx_connector_api* caller, const leg_target& target,
                             routed_setup routed);

} // namespace tarv_os
