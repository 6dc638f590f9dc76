// Call routing, and the map of this folder.
//
// How a call is routed: a phone's setup creates a leg (incoming). A call_attempt on that leg finds
// the dialled object, follows its diversions, and places a leg for each phone and fork. These are
// its called legs until one of them answers and becomes its peer (call_flow).
//
//   call_attempt.h      digits, diversions, forks and their timers
//   routed_setup.h      a setup on its way, and the leg that takes it to an endpoint
//   call_flow.h         passes an endpoint's events on to the other side
//   joining.h           joins two legs as peers
//   visible_parties.h   the numbers and names that others see
//   hold.h              hold and retrieve; tone.h for the music and tones heard meanwhile
//   transfer.h          transfer and redirection; pbx_transfering.h for a blind transfer under way
//   pickup.h            park and pickup
//   forwarding.h        a user's diversion rules
//   wakeup_clock.h      wake-up calls
//   pbx_mobility_api.h  forks that ring a mobile phone
#pragma once

#include "common/voip/call_handle.h"

#include <map>

namespace tarv_os {

class pbx_api;
class pbx_connector_api;
class pbx_registration;
class pbx_transfering;
class pbx_user;

// Success, or the cause why no call was placed. A failure leaves the leg unchanged.
struct route_result {
    cause_ie cause;

    static route_result placed() { return {}; }
    static route_result refused(uint8_t cause) { return {cause_ie::of(cause)}; }
    explicit operator bool() const { return cause.empty(); }
};

// Places calls for a leg. The observers of the called users are notified of the new legs before a
// function returns. The calling leg's xmit gets the answers, and SIG_REL when all called legs have
// failed. A setup has all numbers as the leg's user dials them (visible_parties.h). Only api_call
// sends the `facilities` in a setup.
class call_router {
public:
    explicit call_router(pbx_api& pbx) : pbx_(pbx) {}

    // Takes a call that was offered to a listener. `caller` is null for an unregistered endpoint.
    void incoming(shared_signaling sig, serial& listener, sig_event_setup& setup,
                  pbx_registration* caller);

    // Calls the party that the setup names, with the user's number plan and number filter.
    route_result route(pbx_user& by, pbx_connector_api& leg, sig_event_setup setup,
                       std::vector<event> facilities = {});
    // Like route(), but calls `object`, if given. With FTY_CP_PICK_EXE the leg leaves the phones
    // that it rings, or the place where it is parked. Otherwise a leg with a peer keeps that peer,
    // and only listens to the called party.
    route_result route_call(pbx_user& by, pbx_connector_api& leg, sig_event_setup setup,
                            std::vector<event> facilities = {}, pbx_user* object = nullptr);
    // Calls the PBX's source of tones and announcements, which gets the object's name.
    route_result call_tone_source(pbx_connector_api& leg, sig_event_setup setup,
                                  const pbx_user* object = nullptr);
    // Calls one endpoint, with the setup unchanged.
    route_result call_registration(pbx_connector_api& leg, const pbx_registration& to,
                                   sig_event_setup setup, std::vector<event> facilities = {});
    // Calls an endpoint from a leg without a peer: its intercepts handle the endpoint's events.
    // Null if no call could be created.
    pbx_connector_api* api_call(const pbx_registration& to, sig_event_setup setup,
                                std::vector<event> facilities = {});

    // State shared by all transfers.
    struct transfer_book {
        std::map<uint32_t, uint32_t> identified; // leg ids by transfer identity
        unsigned last_identity = 0;
        std::multimap<const pbx_user*, pbx_transfering*> under_way; // each user's, oldest first
    };
    transfer_book& transfers() { return transfers_; }

private:
    pbx_api& pbx_;
    transfer_book transfers_;
};

} // namespace tarv_os
