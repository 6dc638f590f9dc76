// A call on one SIP dialog. Each section below names the file in call/ that has its functions. The
// call's media are in negotiation/. Messages of the peer and events of the call layer are handled
// in session/, and for control calls in service/.
#pragma once

#include "common/lib/text_index.h"
#include "common/protocol/sip/call/sip_call_invites.h"
#include "common/protocol/sip/call/sip_call_protection.h"
#include "common/protocol/sip/call/sip_call_route.h"
#include "common/protocol/sip/call/sip_transfer.h"
#include "common/protocol/sip/description/sip_encryption_grant.h"
#include "common/protocol/sip/dialog/sip_app_queue.h"
#include "common/protocol/sip/dialog/sip_call_dialog.h"
#include "common/protocol/sip/dialog/sip_call_distribution.h"
#include "common/protocol/sip/dialog/sip_call_parties.h"
#include "common/protocol/sip/dialog/sip_call_service.h"
#include "common/protocol/sip/dialog/sip_dialling.h"
#include "common/protocol/sip/dialog/sip_message_data.h"
#include "common/protocol/sip/dialog/sip_open_requests.h"
#include "common/protocol/sip/dialog/sip_postponed_facilities.h"
#include "common/protocol/sip/dialog/sip_reliability.h"
#include "common/protocol/sip/dialog/sip_session_timer.h"
#include "common/protocol/sip/endpoint/sip_client_calls.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/negotiation/sip_answer_deadline.h"
#include "common/protocol/sip/negotiation/sip_app_media.h"
#include "common/protocol/sip/negotiation/sip_call_hold.h"
#include "common/protocol/sip/negotiation/sip_call_media.h"
#include "common/protocol/sip/negotiation/sip_call_sdp.h"
#include "common/protocol/sip/negotiation/sip_media_agreement.h"
#include "common/protocol/sip/negotiation/sip_postponed_channels.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

enum class sip_call_state : uint8_t {
    idle,
    initiated, // incoming call that the call layer has accepted
    ringback,  // incoming call that rings here
    waiting,   // outgoing call whose INVITE is sent or due
    alerting,  // outgoing call that rings at the peer
    connected,
    suspended, // the peer has put this side on hold
    holding,   // this side has put the peer on hold
    disconnected,
};

// Details from SIG_SETUP for the INVITE.
struct sip_call_setup {
    sip_call_party diverting, first_called;
    unsigned diversion_reason = 0, first_diversion_reason = 0;
    text replaces, referred_by, refer_to, raw_headers;
    octets user_user;
    uint8_t hops = 0;
    std::optional<uint16_t> remote_control;

    // Swaps the two tags in the Replaces header, for peers that expect them in reverse order.
    // Returns false if the to-tag doesn't come first.
    bool swap_replaces_tags();
};

// A call is linked with a call object (sip_call_user), which the call layer holds, and bound to an
// endpoint (sip_client), which exchanges messages with the peer. The interface owns the call, and
// deletes it when both links have ended and it isn't offered to any listener.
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
    const bearer_element& bearer_capability() const;
    sip_client* client() const { return client_; }          // null while the call has no endpoint
    sip_call_user* call_user() const { return call_user_; } // null until a listener has accepted it
    sip_channel* channel() const;                           // null if the call has no channel
    // The subscription that reports to this call or receives its digits. Null if there is none.
    sip_subscription* subscription() const { return subscription_; }
    // Null if the call has no subscription, or an outbound one.
    sip_inbound_subscription* inbound_subscription() const;
    void try_delete(); // deletes the call unless another object still uses it

    void serial_timeout(context_t timer) override;
    // Defined in call/sip_call_setup.cpp.
    void dns_result(const dns_event_query_result& answer,
                    const sip_dns_query_context& query) override;

    void set_call_id(const text& id); // the endpoint finds the call by its Call-ID
    // Takes over the dialog that the peer's INVITE opens.
    void adopt_dialog(const SIPMessage& invite);

    // ---- State: call/sip_call_state.cpp

    sip_call_state state() const { return state_; }
    void change_state(sip_call_state next);
    bool was_connected() const { return was_connected_; }
    // True if the 180 must have an Alert-Info for call waiting.
    bool announces_call_waiting() const { return announces_call_waiting_; }
    // The call was redirected, so its release sends no BYE.
    void reroute() { rerouted_ = true; }
    bool is_rerouted() const { return rerouted_; }
    // Cause for the release, in place of the call layer's cause. 0 if not set.
    uint8_t disconnect_cause() const { return disconnect_cause_; }

    // ---- Events: call/sip_call_events.cpp

    void serial_event(serial* sender, event& e) override;
    void process_app_event(event e);      // handles an event from the call layer
    void process_net_event(event e);      // handles an event for the call layer
    void report_facility(event facility); // sends the facility to the call layer in a SIG_FACILITY
    // Queues the event for this call, as if it came from the call layer.
    void send_to_call_user(event e);
    void send_facility_to_call_user(event facility);
    bool awaits_ports() const; // true while events of the call layer wait for PRIVATE_MEDIA
    // The channel starts again, so events that wait for PRIVATE_MEDIA now wait for SIG_CHANNELS.
    void await_channels_instead();

    // ---- The session: call/sip_call_session.cpp

    sip_tac& send_update(const text& sdp = {}); // sends an UPDATE; the caller handles its response
    void verify_session();       // soon asks the peer whether it still has the session
    void lose_session();         // ends the call after a missing refresh
    void replace();              // opens a new dialog with the same peer
    void report_security_info(); // sends SIG_SECURITY_INFO to the call layer

    trace_switch note; // enabled by the provider's "/dbg-trace"
    // Traces what a function does for this call: "sip_call::init_to(0x1) ...".
    template <class... Values>
    void note_function(const char* function, format_for<Values...> what,
                       const Values&... values) const {
        if (note)
            note("sip_call::%s(0x%X) %s", function, call_number, lib_string(what, values...));
    }
    void note_function(const char* function) const { note_function(function, "..."); }

    // ---- Parts. Scripts see the order in which they request timers, so keep it.

private:
    sip_descriptions descriptions_; // shared by the classes in negotiation/
    sip_app_queue queue_{*this, guard_timer_id};

public:
    sip_offer_answer exchange{*this, descriptions_};
    sip_call_media media{*this, descriptions_};
    sip_call_sdp sdp{*this, descriptions_};
    sip_app_media app_media{*this, descriptions_};
    sip_media_agreement agreement{*this, descriptions_};
    sip_answer_deadline answer_deadline{*this, media_timer_id};
    sip_call_hold hold{*this};
    sip_postponed_channels postponed_channels{*this};
    sip_encryption_grant encryption_grant;

    sip_provider& provider;
    sip_signaling& sig_app;
    const uint32_t call_number; // identifies the call in traces, and is its SDP session id
    const bool outgoing;
    // Requests up to this number belonged to an earlier call with the same Call-ID, if any.
    const uint64_t newest_earlier_request = sip_transaction::newest();
    uint64_t newest_failed_refer = 0;           // REFERs up to this number have failed
    const call_identifier conf_guid, call_guid; // the "conf_id" and "call_id" of the call layer

    sip_call_dialog dialog;
    sip_call_parties parties{outgoing};
    sip_call_setup setup;
    sip_dialling dialling;
    sip_reliability reliability; // numbers provisional responses for PRACK

private:
    p_timer state_timer_{*this, state_timer_id};

public:
    sip_session_timer session_timer;
    sip_call_invites invites{*this, retry_timer_id};
    sip_open_requests requests; // unanswered requests other than INVITE
    sip_auth_data auth;         // credentials for the call's requests
    sip_call_route route{*this};
    sip_call_transfer transfer{*this, transfer_timer_id};
    sip_call_protection protection{*this};
    sip_postponed_facilities postponed_facilities;
    sip_allowed_events peer_allows;
    bool talk_awaits_ringing = false; // a program has answered before the phone's first response
    sip_call_service service;         // the service that a control call represents

private:
    friend class sip_client_calls; // binds calls to endpoints
    friend class sip_call_user;    // links calls with call objects
    friend class sip_subscription; // links itself with the call

    enum timer_id : context_t {
        state_timer_id = 1,
        guard_timer_id,
        media_timer_id,
        session_timer_id,
        retry_timer_id,
        transfer_timer_id,
    };

    // The call layer's SIG_SETUP and all later events wait here while DNS looks up the peer's host.
    struct pending_setup {
        event setup;
        std::vector<event> later;
    };

    sip_call(sip_signaling& sig_app, sip_call_user* user);
    static sip_call& create(sip_signaling& sig_app, sip_call_user* user);
    static void describe(const void* call, packet& into);

    // Defined in call/sip_call.cpp.
    void lose_call_user(event postponed_release);
    void file_by_id();

    // Defined in call/sip_call_state.cpp, except recv_facility(), which is in
    // call/sip_call_facilities.cpp.
    void process_event(sip_side from, event& e);
    void handle_stateless_event(const event& e);
    void step_from_app(event& e);
    void step_towards_app(event& e);
    void recv_facility(const std::vector<event>& facilities);
    void on_state_timer();

    // Defined in call/sip_call_events.cpp.
    void handle_while_waiting(event e);
    void postpone(event e);
    void on_guard_timer();
    void report_release(event release);
    void notify_sig_app(event e);
    void offer_to_listeners(event setup);
    bool take_answer(const sip_call_user& listener, sip_call_user* taker,
                     const sig_event_accept& answer);
    void accepted_by(sip_call_user& taker);
    void refused(const sig_event_accept& refusal);

    // Defined in call/sip_call_setup.cpp.
    void sig_setup(event& e);
    void resume_setup(const sip_socket_addr& found, const text& host);
    void begin_dialog(sip_client& client, const event& e);

    // Defined in call/sip_call_session.cpp.
    void refresh_session(); // sends an UPDATE or a re-INVITE
    void on_session_timer();
    void on_security_info(const sig_event_security_info& info);

    sip_call_state state_ = sip_call_state::idle;
    bool was_connected_ = false;
    bool is_control_ = false;
    bool released_ = false; // the call layer has received SIG_REL
    bool rerouted_ = false;
    bool announces_call_waiting_ = false;
    uint8_t disconnect_cause_ = 0;
    bool deleting_ = false;
    cause_ie announced_cause_; // the cause in the call layer's SIG_DISC
    sip_client* client_ = nullptr;
    sip_call_user* call_user_ = nullptr;
    sip_subscription* subscription_ = nullptr;
    // Index entry by Call-ID, at the port of the call's endpoint.
    text_index<sip_call>::entry by_id_;

    sip_call_distribution distribution_;
    std::unique_ptr<pending_setup> pending_setup_;
};

} // namespace tarv_os
