// A call leg: one party's share in a call, and the map of this folder.
//
//     endpoint  <-- xmit --  [ intercepts | state ]  <-- peer, or the legs placed for its call
//               --- recv ->                          -->
//
//   leg_owner.h       whose call it is
//   leg_state.h       how far that has come
//   pbx_intercept.h   what hooks into it
//   leg_links.h       its peer, the leg that it serves, those that serve it
//   leg_media.h       with whom it exchanges media
//   leg_table.h       who owns all legs
//   pbx_connector.h   the leg of a call on a protocol stack; all others end inside the PBX
//   endpoint_claims.h what that stack's endpoints may say
//
// What is done with legs (routing, hold, transfer, park) stands in routing/call_router.h.
//
// Between legs, facilities travel as events (event_to_packet), whatever a stack makes of them.
#pragma once

#include "common/pbx/legs/leg_links.h"
#include "common/pbx/legs/leg_media.h"
#include "common/pbx/legs/leg_owner.h"
#include "common/pbx/legs/leg_state.h"
#include "common/pbx/legs/pbx_intercept.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class pbx_api;

struct leg_parties {
    endpoint_addr own;         // the party at its endpoint
    endpoint_addr remote;      // whom that talks to; what it has dialled, until somebody answers
    std::string device;        // the hardware id
    uint32_t replaced_leg = 0; // the id of the leg whose call it takes over
};

struct leg_marks {
    bool has_media = false; // else it is a call for signalling only
    bool shown = false;     // an ordinary call, which listings and clients show
    bool accepts_key_presses = false;
    bool from_elsewhere = false;       // from a system at which the PBX has registered its user
    bool announces = false;            // by a key for that; see endpoint_claims.h
    bool is_intercom = false;          // its key orders the called phone to answer
    bool api_disconnect = false;       // an application has asked for its disconnects
    bool no_name = false;              // its party's name is given to nobody
    bool calling_number_given = false; // its own address is not its user's
    bool is_away = false;              // it holds by an application or a mobile, and hears nobody
    bool asked_to_hold = false;        // while holding: its peer's endpoint, by FTY_REMOTE_HOLD
    bool plays_tone = false;           // without a partner it lives only while its media are joined
    bool is_conference = false;        // it never hangs up, and all in it would hear music
    int32_t line_index = -1;           // a trunk's line, or a park position
    uint8_t indication = 0;            // the type of call that group indications are to name
    bool is_parked_elsewhere = false;  // by the other PBX, to which it leads
    uint32_t mute_parties = 0;         // told by another PBX since one of them had media
};

struct leg_setup {
    std::vector<event> facilities; // routed with it
    // The endpoint's, while it isn't to be routed. A SIG_INFO that passes sends it on its way, to
    // the remote address.
    std::unique_ptr<sig_event_setup> held;
    // What its phone has told before it rings, and may not repeat. Kept until it is to be heard.
    call_media told_media;
    std::vector<event> told_by_channel; // about those media, meanwhile
};

struct call_ids { // zeros stand for none
    call_identifier call{};
    call_identifier conference{};
};

// Belongs to the leg_table. A leg may end in any call of an observer or intercept; it is then out
// of all lists and ignores events, but stays valid until the running handler has returned. Keep its
// id for longer than that, or be its intercept.
class pbx_connector_api : public retirable {
public:
    ~pbx_connector_api() override;

    pbx_api& pbx() const { return pbx_; }
    uint32_t id() const { return id_; }
    uint32_t start_time() const { return start_time_; } // the uptime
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

    // ---- Its end

    void release(const cause_ie& cause = {});   // sends it SIG_REL; its own ends it, maybe at once
    bool released() const { return released_; } // SIG_REL has passed, in either direction
    void end();                                 // and releases the legs that are still tied to it
    bool ended() const { return ended_; }

    // ---- Events

    // Towards the endpoint: through the intercepts to on_xmit. Nothing passes after SIG_REL.
    void xmit(event e);
    void xmit_fty(event facility);
    // Straight to the endpoint. Where there is none, SIG_REL ends the leg and the rest is dropped.
    virtual void send(event e);
    // From the endpoint: through the intercepts and the state to the other side.
    virtual void recv(event e);

    virtual bool is_media_end() const { return false; } // it takes part in the choice of media
    virtual void channel_xmit(event) {}                 // what its media partner's channel says
    virtual void media_peer_xmit(event e);              // a command for the source of its tone
    virtual void receive_dtmf(char digit); // as if from its endpoint, past the intercepts
    virtual const sig_event_media_info* media_info() const { return nullptr; }

    // ---- What an application asks on behalf of the party at its endpoint (routing/hold.cpp)

    virtual void hold_request();
    virtual void retrieve_request();

    // Has a peer that begins to listen hear music or a dialogue. False: it is to hear the leg.
    virtual bool entertain_peer() { return false; }

    // ---- For a dependent that has yet to ring

    virtual bool is_delayed() const { return false; }
    virtual void start_now() {} // nothing else rings any more

protected:
    explicit pbx_connector_api(pbx_api& pbx);

    virtual void on_xmit(event& e); // notes it in the state, and sends it
    virtual void on_end() {}        // after its intercepts and observers have been told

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
