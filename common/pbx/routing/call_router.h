// Where calls go, and the map of this folder.
//
// The road of a call: a phone's setup makes a leg (incoming). A call_attempt on that leg finds the
// object that was dialled, follows its diversions, and places a leg for each phone and fork. These
// depend on the calling leg until one answers and becomes its peer (call_flow).
//
//   call_attempt.h   digits, diversions, forks and their timers
//   call_offer.h     a setup on its way, and the leg that takes it to an endpoint
//   call_flow.h      what an event from an endpoint does to the other side
//   joining.h        two legs become peers
//   hold.h           hold and retrieve; tone.h for what is heard meanwhile
//   transfer.h       transfer and redirection; pbx_transfering.h for one that takes its time
//   pickup.h         park and pickup
//   forwarding.h     a user's rules of diversion
//   wakeup_clock.h   calls at a time of day
//   pbx_mobility_api.h   forks that ring a mobile phone
#pragma once

#include "common/voip/call_end.h"

#include <map>

namespace tarv_os {

class pbx_api;
class pbx_connector_api;
class pbx_registration;
class pbx_transfering;
class pbx_user;

// Whether a call has been placed, and else why not. Its leg is left as it was then.
struct route_result {
    cause_ie cause;

    static route_result placed() { return {}; }
    static route_result refused(uint8_t cause) { return {cause_ie::of(cause)}; }
    explicit operator bool() const { return cause.empty(); }
};

// The legs that it places have been reported to their users' observers when it returns. What they
// answer comes to the calling leg's xmit, SIG_REL when all have failed. Setups keep their calling
// party, and get just the facilities that are given beside them.
class call_router {
public:
    explicit call_router(pbx_api& pbx) : pbx_(pbx) {}

    // A call that a listener was offered; null for a caller who isn't registered.
    void incoming(shared_signaling sig, serial& listener, sig_event_setup& setup,
                  pbx_registration* caller);

    // To what the setup names, as that user would dial it and if his filter allows.
    route_result route(pbx_user& by, pbx_connector_api& leg, sig_event_setup setup,
                       std::vector<event> facilities = {});
    // The same, or to the object. With FTY_CP_PICK_EXE the leg leaves what it rings or hangs at.
    // Else a leg that has a peer keeps it, and only hears what it has called.
    route_result route_call(pbx_user& by, pbx_connector_api& leg, sig_event_setup setup,
                            std::vector<event> facilities = {}, pbx_user* object = nullptr);
    // The same, to the PBX's source of tones and announcements, which speaks for that object.
    route_result call_tone_source(pbx_connector_api& leg, sig_event_setup setup,
                                  const pbx_user* object = nullptr);
    // To one endpoint, with the setup as it is.
    route_result call_registration(pbx_connector_api& leg, const pbx_registration& to,
                                   sig_event_setup setup, std::vector<event> facilities = {});
    // A leg without a peer, whose endpoint is heard by its intercepts. Null when there is none.
    pbx_connector_api* api_call(const pbx_registration& to, sig_event_setup setup,
                                std::vector<event> facilities = {});

    // What transfers share.
    struct transfer_book {
        std::map<uint32_t, uint32_t> identified; // the ids of legs, by their transfer identities
        unsigned last_identity = 0;
        std::multimap<const pbx_user*, pbx_transfering*> under_way; // each user's in their order
    };
    transfer_book& transfers() { return transfers_; }

private:
    pbx_api& pbx_;
    transfer_book transfers_;
};

} // namespace tarv_os
