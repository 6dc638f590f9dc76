// A call leg: one party's side of a call, and the map of this folder.
//
//     endpoint  <-- xmit --  [ intercepts | state ]  <-- peer, or the legs placed for its call
//               --- recv ->                          -->
//
//   leg_owner.h            the user whose call it is
//   leg_state.h            the state of that call
//   pbx_intercept.h        hooks that watch or steer the call
//   leg_links.h            its peer, and the calling and called legs before the answer
//   leg_media.h            the leg with which it exchanges media
//   leg_table.h            the owner of all legs
//   pbx_connector.h        the leg of a call on a protocol stack; all others end inside the PBX
//   endpoint_facilities.h  checks what that stack's endpoints claim
//
// Operations on legs (routing, hold, transfer, park) are in routing/call_router.h.
//
// Between legs, facilities travel as events (event_to_packet), the same for all stacks.
#pragma once

#include "common/pbx/legs/leg_links.h"
#include "common/pbx/legs/leg_media.h"
#include "common/pbx/legs/leg_owner.h"
#include "common/pbx/legs/leg_state.h"
#include "common/pbx/legs/pbx_intercept.h"
#include "common/voip/sig_event.h"

#include <set>

namespace tarv_os {

class pbx_api;

struct leg_parties {
    endpoint_addr own;         // the party at the leg's endpoint
    endpoint_addr remote;      // the party at the other end; until the answer, the dialled party
    std::string device;        // the hardware id
    uint32_t replaced_leg = 0; // the id of the leg whose call it takes over
    // Numbers and names that were withheld from the party at the endpoint; see keep_withheld().
    std::set<std::string, std::less<>> withheld;
};

enum class hold_request : uint8_t { none, hold, retrieve };
enum class former_hold : uint8_t { none, notified, requested };

struct leg_marks {
    bool has_media = false;   // false: a call for signalling only
    bool is_ordinary = false; // shown by listings and clients
    bool accepts_key_presses = false;
    // The call comes from a system at which the PBX has registered.
    bool from_outgoing_registration = false;
    // The user has called with an announcement or intercom key; see endpoint_facilities.h.
    bool announces = false, is_intercom = false;
    bool api_disconnect = false;       // an application wants its disconnect events
    bool no_name = false;              // the name of the leg's party is withheld
    bool calling_number_given = false; // the leg calls with another number than its user's
    bool holds_by_pbx = false;  // holds its peer by an application or a mobile, not by its phone
    bool plays_tone = false;    // a source of tones; ends when no leg listens any more
    bool is_conference = false; // a conference: never hangs up, and must not get music on hold
    int32_t line_index = -1;    // a trunk's line, or a park position
    uint8_t indication = 0;     // the type of call that group indications show
    bool is_parked_elsewhere = false; // the PBX to which it leads has parked the call
    // Transfers that another PBX has reported, and the device's uptime when they were last checked.
    uint32_t transfers = 0, transfers_checked_at = 0;
    // The endpoint's last request to its present peer, by FTY_REMOTE_HOLD or FTY_REMOTE_RETRIEVE.
    // Independent of call_flag::holding: FTY_RETRIEVE_NOTIFY clears that flag, but a SIP peer stays
    // on hold until it receives FTY_REMOTE_RETRIEVE.
    hold_request last_request = hold_request::none;
    bool has_held = false; // the endpoint has put a party on hold during this call
    // The endpoint has a new party, and the former one left the peer on hold.
    former_hold left_on_hold = former_hold::none;
    // The peer's phone has described its media while it held the endpoint, perhaps as closed.
    bool got_media_on_hold = false;
};

struct leg_setup {
    std::vector<event> facilities; // facilities to send when the call is routed
    // The endpoint's setup, while it is held back from routing. The next SIG_INFO starts the
    // routing, to the remote address.
    std::unique_ptr<sig_event_setup> held;
    // Media that the leg's phone offered before it rang, and may not offer again. Kept until they
    // can be used.
    call_media early_media;
    std::vector<event> early_media_events; // events about those media, kept together with them
};

struct call_ids { // an id of zeros means none
    call_identifier call{};
    call_identifier conference{};
};

// Owned by the leg_table. A leg may end in any call of an observer or intercept. It then leaves all
// lists and ignores events, but stays valid until the running handler returns. To refer to a leg
// for longer, keep its id, or be its intercept.
class pbx_connector_api : public retirable {
public:
    ~pbx_connector_api() override;

    pbx_api& pbx() const { return pbx_; }
    uint32_t id() const { return id_; }
    uint32_t start_time() const { return start_time_; } // the device's uptime when the leg began
    pbx_user* user() const { return owner_.user(); }

    leg_owner& owner() { return owner_; }
    leg_state& state() { return state_; }
    const leg_state& state() const { return state_; }
    intercept_chain& intercepts() { return intercepts_; }
    const intercept_chain& intercepts() const { return intercepts_; }
    leg_links& links() { return links_; }
    const leg_links& links() const { return links_; }
    leg_media& media() { return media_; }
    leg_parties& parties() { return parties_; }
    const leg_parties& parties() const { return parties_; }
    leg_marks& marks() { return marks_; }
    const leg_marks& marks() const { return marks_; }
    leg_setup& setup() { return setup_; }
    const leg_setup& setup() const { return setup_; }
    const call_ids& ids() const { return ids_; }
    void set_ids(const call_ids& ids);

    // ---- Release

    void release(const cause_ie& cause = {});   // sends SIG_REL; may end the leg at once
    bool released() const { return released_; } // SIG_REL has passed, in either direction
    void end();                                 // releases the legs that are still linked with it
    bool ended() const { return ended_; }

    // ---- Events

    // Sends an event towards the endpoint: through the intercepts to on_xmit(). Nothing passes
    // after SIG_REL.
    void xmit(event e);
    void xmit_fty(event facility);
    // Sends an event directly to the endpoint. If the leg has no endpoint, SIG_REL ends the leg,
    // and other events are dropped.
    virtual void send(event e);
    // Handles an event from the endpoint: passes it through the intercepts and the call state to
    // the other side.
    virtual void recv(event e);

    // Whether the leg takes part in the media negotiation.
    virtual bool is_media_end() const { return false; }
    virtual void channel_xmit(event) {}    // an event from its media partner's channel
    virtual void media_peer_xmit(event e); // a command for the source of its tone
    // Handles a digit as if the endpoint had sent it, but bypasses the intercepts.
    virtual void receive_dtmf(char digit);
    virtual const sig_event_media_info* media_info() const { return nullptr; }
    // True if the endpoint can't change from another party's early media to a SIP party's.
    virtual bool keeps_early_media() const { return false; }

    // ---- Requests of an application for the party at the endpoint (routing/hold.cpp)

    virtual void hold_request();
    virtual void retrieve_request();

    // Plays music or a dialogue to a newly connected peer. False: the peer gets this leg's media.
    virtual bool play_to_peer() { return false; }

    // ---- Delayed ringing of a called leg

    virtual bool is_delayed() const { return false; }
    virtual void start_now() {} // called when no other leg rings any more

protected:
    explicit pbx_connector_api(pbx_api& pbx);

    virtual void on_xmit(event& e); // updates the call state, and sends the event
    virtual void on_end() {}        // called after intercepts and observers are notified

private:
    pbx_api& pbx_;
    const uint32_t id_;
    const uint32_t start_time_;
    leg_owner owner_{*this};
    leg_state state_{intercepts_, owner_};
    intercept_chain intercepts_{*this};
    leg_links links_{*this};
    leg_media media_{*this};
    leg_parties parties_;
    leg_marks marks_;
    leg_setup setup_;
    call_ids ids_;
    bool released_ = false;
    bool ended_ = false;
};

inline sig_party party_of(const endpoint_addr& address) {
    return {address.number, address.h323};
}

} // namespace tarv_os
