// A call leg: one party's share in a call, and the map of this folder.
//
//     endpoint  <-- xmit --  [ intercepts | state ]  <-- peer, or the legs placed for its call
//               --- recv ->                          -->
//
//   leg_state.h       how far its call has come
//   pbx_intercept.h   what hooks into it
//   leg_links.h       its peer, the leg that it serves, those that serve it
//   leg_media.h       with whom it exchanges media
//   call_record.h     its account
//   leg_table.h       who owns all legs
//   pbx_connector.h   the leg of a call on a protocol stack; all others end inside the PBX
//
// What is done with legs (routing, hold, transfer, park) stands in routing/call_router.h.
//
// Between legs, facilities travel as events (event_to_packet), whatever a stack makes of them.
#pragma once

#include "common/pbx/legs/leg_links.h"
#include "common/pbx/legs/leg_media.h"
#include "common/pbx/legs/leg_state.h"
#include "common/pbx/legs/pbx_intercept.h"
#include "common/pbx/pbx_observers.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class call_record;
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
    bool hidden = false;
    bool accepts_key_presses = false;
    bool api_disconnect = false;       // an application has asked for its disconnects
    bool no_name = false;              // its party's name is given to nobody
    bool calling_number_given = false; // its own address is not its user's
    bool asked_to_hold = false;        // while holding: its peer's endpoint, by FTY_REMOTE_HOLD
    bool plays_tone = false;           // without a partner it lives only while its media are joined
    int32_t line_index = -1;           // a trunk's line, or a park position
    uint8_t indication = 0;            // the type of call that group indications are to name
    cause_ie cause;                    // the first that was given for the end of its call
};

// Belongs to the leg_table. A leg may end in any call of an observer or intercept; it is then out
// of all lists and ignores events, but stays valid until the running handler has returned. Keep its
// id for longer than that, or be its intercept.
class pbx_connector_api : public retirable, private pbx_user_holder {
public:
    ~pbx_connector_api() override;

    pbx_api& pbx() const { return pbx_; }
    uint32_t id() const { return id_; }
    uint32_t start_time() const { return start_time_; } // the uptime
    pbx_user* user() const { return user_; } // null when it has none, or he has been removed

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
    std::vector<event>& facilities() { return facilities_; } // of its setup, and routed with it
    const std::vector<event>& facilities() const { return facilities_; }
    call_record* record() const { return record_.get(); } // null unless it has begun one
    void begin_record(std::unique_ptr<call_record> record);

    // Zeros stand for none.
    const call_identifier& call_id() const { return call_id_; }
    virtual const call_identifier& conference_id() const { return conference_id_; }
    void set_call_id(const call_identifier& id);
    void set_conference_id(const call_identifier& id);

    // ---- Its life

    void set_user(pbx_user& user); // whose it is; his removal releases it
    // Makes it one of his calls. Observers may change the setup, hold it, or release the leg.
    void add_to_user(const leg_start& start);
    void set_counted(bool on); // whether it makes him busy

    void release(const cause_ie& cause = {}); // sends it SIG_REL; its own ends it, maybe at once
    // The same for its peer and dependents, or for one of them. The leg that it serves loses it,
    // and is released when nothing else rings for it.
    void release_peers(const cause_ie& cause = {}, const pbx_connector_api* only = nullptr);
    bool released() const { return released_; } // SIG_REL has passed, in either direction
    void end();                                 // and releases the legs that are still tied to it
    bool ended() const { return ended_; }

    // ---- Events

    // Towards the endpoint: through the intercepts to on_xmit. Nothing passes after SIG_REL.
    void xmit(event e);
    void xmit_fty(event facility);
    void xmit_facilities(std::vector<event> facilities);
    // Straight to the endpoint. Where there is none, SIG_REL ends the leg and the rest is dropped.
    virtual void send(event e);
    // From the endpoint: through the intercepts and the state to the other side.
    virtual void recv(event e);

    // Keeps the endpoint's setup from being routed, until a SIG_INFO passes: then it goes to the
    // remote address.
    void hold_setup(sig_event_setup setup);
    std::unique_ptr<sig_event_setup> take_held_setup() { return std::move(held_setup_); }
    bool holds_setup() const { return held_setup_ != nullptr; }

    virtual bool is_media_end() const { return false; } // it takes part in the choice of media
    virtual void channel_xmit(event) {}                 // what its media partner's channel says
    virtual void media_peer_xmit(event e);              // a command for the source of its tone
    virtual void send_dtmf(char digit);                 // to its endpoint
    virtual void receive_dtmf(char digit);              // as if from there, past the intercepts
    virtual const sig_event_media_info* media_info() const { return nullptr; }

    // ---- Its state. Each reports it to the intercepts, by that text or by the message's name.

    void set_call_state(call_message message, const char* text = nullptr, bool repeat = false);
    void report_state(const char* text = "update", bool repeat = false);
    void set_flag(uint16_t call_flag, bool on); // if that changes it

    // ---- What an application asks on behalf of the party at its endpoint

    virtual void hold_request();
    virtual void retrieve_request();
    // Sends its call somewhere else, if that user may call there. False leaves all as it was.
    virtual bool reroute(pbx_user& by, const sig_party& to, std::vector<event> facilities = {});
    virtual void control(std::string_view /*command*/) {}

    // ---- What the other parts of the PBX tell it

    virtual void peer_changed() {}
    virtual bool is_delayed() const { return false; } // a dependent that has yet to ring
    virtual void start_now() {}                       // nothing else rings any more

protected:
    explicit pbx_connector_api(pbx_api& pbx);

    virtual void on_xmit(event& e); // sets the state, and sends it
    virtual void on_end() {}        // after its intercepts and observers have been told
    void set_parked();

private:
    void user_ends(pbx_user& user) override;
    void leave_user();
    void note(const event& e, std::optional<call_message> message);
    void count(call_message message);
    void count_busy(bool on);
    void count_alerting(bool on);

    pbx_api& pbx_;
    const uint32_t id_;
    const uint32_t start_time_;
    pbx_user* user_ = nullptr;
    leg_state state_;
    intercept_chain intercepts_{*this};
    leg_links links_{*this};
    leg_media media_{*this};
    leg_parties parties_;
    leg_marks marks_;
    std::vector<event> facilities_;
    call_identifier call_id_{};
    call_identifier conference_id_{};
    std::unique_ptr<sig_event_setup> held_setup_;
    std::unique_ptr<call_record> record_;
    bool leaving_user_ = false; // his observers are being told
    bool counted_ = false;
    bool counted_busy_ = false;
    bool counted_alerting_ = false;
    bool released_ = false;
    bool ended_ = false;
};

inline sig_party party_of(const endpoint_addr& address) {
    return {address.number, address.h323};
}

} // namespace tarv_os
