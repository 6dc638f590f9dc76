// One SIP dialog as a call. Its functions stand in call/, each section in the file that it names;
// those of its media in negotiation/. What peer and call layer do to it is the work of its
// endpoint, in session/ and service/.
#pragma once

#include "common/lib/text_index.h"
#include "common/protocol/sip/call/sip_call_invites.h"
#include "common/protocol/sip/call/sip_call_protection.h"
#include "common/protocol/sip/call/sip_call_route.h"
#include "common/protocol/sip/call/sip_transfer.h"
#include "common/protocol/sip/dialog/sip_app_queue.h"
#include "common/protocol/sip/dialog/sip_call_dialog.h"
#include "common/protocol/sip/dialog/sip_call_offer.h"
#include "common/protocol/sip/dialog/sip_call_parties.h"
#include "common/protocol/sip/dialog/sip_call_reading.h"
#include "common/protocol/sip/dialog/sip_call_service.h"
#include "common/protocol/sip/dialog/sip_dialling.h"
#include "common/protocol/sip/dialog/sip_open_requests.h"
#include "common/protocol/sip/dialog/sip_postponed_facilities.h"
#include "common/protocol/sip/dialog/sip_reliability.h"
#include "common/protocol/sip/dialog/sip_session_timer.h"
#include "common/protocol/sip/endpoint/sip_client_calls.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/negotiation/sip_app_media.h"
#include "common/protocol/sip/negotiation/sip_call_hold.h"
#include "common/protocol/sip/negotiation/sip_call_media.h"
#include "common/protocol/sip/negotiation/sip_call_sdp.h"
#include "common/protocol/sip/negotiation/sip_late_answer.h"
#include "common/protocol/sip/negotiation/sip_media_agreement.h"
#include "common/protocol/sip/negotiation/sip_postponed_channels.h"
#include "common/protocol/sip/negotiation/sip_security_budget.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

enum class sip_call_state : uint8_t {
    idle,
    initiated, // incoming: the call layer has accepted it
    ringback,  // incoming: it rings here
    waiting,   // outgoing: the INVITE is sent or due
    alerting,  // outgoing: it rings there
    connected,
    suspended, // the peer holds this side
    holding,   // this side holds the peer
    disconnected,
};

// What the call layer's SIG_SETUP wants the INVITE to say.
struct sip_call_setup {
    sip_call_party diverting, first_called;
    unsigned diversion_reason = 0, first_diversion_reason = 0;
    text replaces, referred_by, refer_to, raw_headers;
    octets user_user;
    uint8_t hops = 0;
    std::optional<uint16_t> answer_mode;

    // Some peers name the tags of a Replaces from the other side's point of view.
    bool swap_replaces_tags(); // false without one in the usual order
};

// The call layer reaches it through its call object, the network through the endpoint to which it
// is bound. Its interface owns it; it has itself deleted when it has lost both and no listener has
// it on offer.
class sip_call final : public serial,
                       public sip_bound_to_endpoint,
                       public sip_owned_by_interface,
                       public sip_dns_asker {
public:
    MEM_CLASS_DESCRIBED(sip_call, "sip_call", describe)

    // ---- Life: call/sip_call.cpp

    static sip_call& create_incoming(sip_signaling& sig_app, sip_route_kind route);
    static sip_call& create_outgoing(sip_call_user& user);
    ~sip_call() override;

    bool is_control() const { return is_control_; }
    decltype(sig_event_setup::bc) bearer_capability() const;
    sip_client* client() const { return client_; }          // null when it is not bound
    sip_call_user* call_user() const { return call_user_; } // null until a listener has accepted it
    sip_channel* channel() const;                           // null without one
    // That reports to the call, or takes its digits; null for none.
    sip_subscription* subscription() const { return subscription_; }
    sip_inbound_subscription* inbound_subscription() const; // null also for one of this side
    void try_delete();                                      // something that held it has let go

    void serial_timeout(context_t timer) override;
    void dns_result(const dns_event_query_result& answer,
                    const sip_dns_query_context& query) override; // call/sip_call_setup.cpp

    void set_call_id(const text& id);           // by which the endpoint finds it
    void take_dialog(const SIPMessage& invite); // that the peer has opened with it

    // ---- State: call/sip_call_state.cpp

    sip_call_state state() const { return state_; }
    void change_state(sip_call_state next);
    bool was_connected() const { return was_connected_; }
    bool waits() const { return waits_; } // its 180 says that the called party is in a call
    // It was redirected, so its release sends no BYE.
    void reroute() { rerouted_ = true; }
    bool is_rerouted() const { return rerouted_; }
    uint8_t disconnect_cause() const { return disconnect_cause_; } // in place of the call layer's

    // ---- Events: call/sip_call_events.cpp

    void serial_event(serial* sender, event& e) override;
    void process_app_event(event e);    // from the call layer
    void process_net_event(event e);    // towards it
    void give_facility(event facility); // towards it, in a SIG_FACILITY
    // By way of the queue and the call object, as if the call layer had sent it.
    void send_to_call_user(event e);
    void send_facility_to_call_user(event facility);
    bool awaits_ports() const; // events of the call layer wait for PRIVATE_MEDIA
    void give_up_ports();      // the channel starts anew: they wait for SIG_CHANNELS instead
    // Those that waited for an INVITE transaction: each returns to the call, or the chain runs.
    void resume_postponed_facilities();

    // ---- The session: call/sip_call_session.cpp

    sip_tac& send_update(const text& sdp = {}); // its response is for the caller
    void doubt_session();                       // asks soon whether the peer still has it
    void lose_session(); // it wasn't refreshed: the call layer gets SIG_DISC, the BYE tells why
    void replace();      // by a new dialog with the same peer
    void give_security_info(); // SIG_SECURITY_INFO

    trace_switch note; // with the provider's "/dbg-trace"

    // ---- Its parts. Scripts see in which order they ask the system for timers.

private:
    sip_descriptions said_; // for those that negotiate

public:
    sip_call_media media{*this, said_}; // offer and answer
    sip_call_sdp sdp{*this, said_};
    sip_app_media app_media{*this, said_};
    sip_media_agreement agreement{*this, said_};
    sip_late_answer late_answer{*this, media_timer_id};
    sip_call_hold hold{*this};
    sip_postponed_channels postponed_channels{*this};
    sip_security_budget security_budget;

    sip_provider& provider;
    sip_signaling& sig_app;
    const uint32_t call_number; // in traces, and its SDP session id
    const bool outgoing;
    const call_identifier conf_guid, call_guid; // the "conf_id" and "call_id" of the call layer

    sip_call_dialog dialog;
    sip_call_parties parties{outgoing};
    sip_call_setup setup;
    sip_dialling dialling;
    sip_reliability reliability; // of provisional responses
    sip_session_timer session_timer;
    sip_call_invites invites{*this, retry_timer_id};
    sip_open_requests requests; // all others that are unanswered
    sip_auth_data auth;         // for its requests
    sip_call_route route{*this};
    sip_call_transfer transfer{*this, transfer_timer_id};
    sip_call_protection protection{*this};
    sip_postponed_facilities postponed_facilities;
    sip_allowed_events peer_allows;
    sip_call_service service; // of a control call

private:
    friend class sip_client_calls; // binds and unbinds it
    friend class sip_call_user;    // takes it, or has it on offer
    friend class sip_subscription; // links itself with it

    enum timer_id : context_t {
        state_timer_id = 1,
        guard_timer_id,
        media_timer_id,
        session_timer_id,
        retry_timer_id,
        transfer_timer_id,
    };

    // What the call layer sent while the host of its SIG_SETUP is being looked up.
    struct pending_setup {
        event setup;
        std::vector<event> later;
    };

    sip_call(sip_signaling& sig_app, sip_call_user* user);
    static sip_call& create(sip_signaling& sig_app, sip_call_user* user);
    static void describe(const void* call, packet& into);

    // call/sip_call.cpp
    void lose_call_user(event held_release);
    void file_by_id();

    // call/sip_call_state.cpp, and recv_facility() in call/sip_call_facilities.cpp
    void process_event(sip_side from, event& e);
    void take_stateless_event(const event& e);
    void step_from_app(event& e);
    void step_towards_app(event& e);
    void recv_facility(const std::vector<event>& facilities);
    void on_state_timer();

    // call/sip_call_events.cpp
    void take_while_waiting(event e);
    void postpone(event e);
    void on_guard_timer();
    void give_release(event release);
    void notify_sig_app(event e);
    void offer_to_listeners(event setup);
    bool listener_answers(const sip_call_user& listener, sip_call_user* taker,
                          const sig_event_accept& answer);
    void accepted_by(sip_call_user& taker);
    void refused(const sig_event_accept& refusal);

    // call/sip_call_setup.cpp
    void sig_setup(event& e);
    void resume_setup(const sip_socket_addr& found, const text& host);
    void begin_dialog(sip_client& client, const event& e);

    // call/sip_call_session.cpp
    void refresh_session(); // by UPDATE or re-INVITE
    void on_session_timer();
    void take_security_info(const sig_event_security_info& info);

    sip_call_state state_ = sip_call_state::idle;
    bool was_connected_ = false;
    bool is_control_ = false;
    bool released_ = false; // its SIG_REL has passed
    bool rerouted_ = false;
    bool waits_ = false;
    uint8_t disconnect_cause_ = 0;
    bool deleting_ = false;
    cause_ie announced_cause_; // of the call layer's SIG_DISC
    sip_client* client_ = nullptr;
    sip_call_user* call_user_ = nullptr;
    sip_subscription* subscription_ = nullptr;
    text_index<sip_call>::entry by_id_; // at the port of its endpoint
    p_timer state_timer_{*this, state_timer_id};

    sip_call_offer offer_;
    sip_app_queue queue_{*this, guard_timer_id};
    std::unique_ptr<pending_setup> pending_setup_;
};

} // namespace tarv_os
