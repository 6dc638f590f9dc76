// One Q.931 call on an H.323 signaling, or one transaction outside calls.
#pragma once

#include "common/lib/list.h"
#include "common/os/timer.h"
#include "common/protocol/h323/call/call_offers.h"
#include "common/protocol/h323/call/call_route.h"
#include "common/protocol/h323/call/h323_events.h"
#include "common/protocol/h323/call/messages_in.h"
#include "common/protocol/h323/call/messages_out.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

struct h323_settings;

// Traces, error reports and STATUS show these numbers.
enum class h323_call_state : uint8_t {
    null = 0, // new, or ended
    call_initiated = 1,
    overlap_sending = 2,
    outgoing_proceeding = 3,
    call_delivered = 4,
    call_present = 6,
    call_received = 7,
    incoming_proceeding = 9,
    active = 10,
    disconnect_request = 11,
    disconnect_indication = 12,
    overlap_receiving = 25,
    outgoing_admission = 26,
    admission_incomplete = 27, // the gatekeeper wants more digits
    disengage = 29,
    connecting = 30,
    release_wait = 33, // for the end of the media session
    incoming_admission = 34,
    independent_connecting = 36,
    independent_connected = 37,
    independent_waiting = 38, // for RELEASE COMPLETE
};

// What a state is given to handle.
struct call_input {
    explicit call_input(event from);
    call_input(const call_input&) = delete;

    template <class... E>
    bool is() const {
        return e.is<E...>();
    }
    bool is(std::same_as<q931_type> auto... types) const {
        return message && ((message->type() == types) || ...);
    }
    bool is_release() const { return is<sig_event_disc, sig_event_rel>(); } // by the call logic

    event e;
    std::optional<received_message> message; // if that is what it is
};

// Its signaling owns it. When it has ended, and neither a call user nor an offer holds it, it asks
// the module to delete it.
class h323_call final : public serial, public list_element {
public:
    MEM_CLASS_DESCRIBED(h323_call, "h323_call", describe)

    h323_call(h323_signaling& signaling, q931_reference reference); // with the flag: incoming
    ~h323_call() override;

    void handle(event e); // at once; never deletes this

    h323_signaling& signaling() const { return signaling_; }
    const h323_settings& settings() const;
    q931_reference reference() const { return reference_; }
    bool is_incoming() const { return reference_.flag; }
    h323_call_state state() const { return state_; }
    bool has_ended() const { return ended_; }
    call_data& data() { return data_; }
    call_offers& offers() { return offers_; }
    message_sender& messages() { return send_; }

    // ---- Its connection

    h323_socket* connection() const { return connection_; }
    socket_provider* sockets() const { return sockets_; } // also when the connection is gone
    void use_connection(h323_socket& connection);
    void lose_connection();
    void leave_connection(); // without a word

    // ---- Its user and that one's channel

    void set_user(h323_call_user& user);
    void lose_user();
    void lose_channel();
    void delete_if_forsaken();
    bool has_option(uint32_t option) const; // false without a user
    h323_channel* channel() const;
    h323_peer_media& peer_media() { return peer_media_; }
    int take_srtp_budget() { return std::exchange(srtp_budget_, 0); }
    void await_channel() { awaits_channel_ = true; } // all other events wait

private:
    // A handler's verdict: the next state, or none when it has nothing to say to the input.
    using row = std::optional<h323_call_state>;

    // h323_call.cpp: the engine
    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    void handle_while_waiting(event e);
    row run(call_input& in);
    void enter(h323_call_state next);
    void replay();
    void finish();
    void start_timer();
    h323_call_state defer(call_input& in, h323_call_state next);
    h323_call_state defer(call_input& in) { return defer(in, state_); }

    // call_actions.cpp: what several states do
    bool decode(call_input& in);
    void deliver(event e);
    h323_call_state deliver(event e, h323_call_state next);
    bool reserve_srtp(const call_media& offer);
    bool start_channel(const call_media& media);
    bool start_channel_for(const call_input& in);
    void close_channel();
    void report_error(uint32_t code, std::string_view message);
    bool needs_admission() const;
    void send_arq();
    void send_drq();
    void drop_ras_request();
    bool repeat_ras_request(); // false when it has been repeated often enough
    void refresh_registration();

    // states_outgoing.cpp
    row in_null(call_input& in);
    row in_outgoing_admission(call_input& in);
    row in_admission_incomplete(call_input& in);
    row in_connecting(call_input& in);
    row in_call_initiated(call_input& in);
    row in_overlap_sending(call_input& in);
    row in_outgoing_proceeding(call_input& in);
    row in_call_delivered(call_input& in);
    h323_call_state place_call(call_input& in);
    h323_call_state on_answer(call_input& in);
    h323_call_state give_up_placing();
    bool take_route(const std::optional<call_route>& route);
    bool connect_out();

    // states_incoming.cpp
    row in_call_present(call_input& in);
    row in_overlap_receiving(call_input& in);
    row in_incoming_proceeding(call_input& in);
    row in_call_received(call_input& in);
    row in_incoming_admission(call_input& in);
    h323_call_state take_setup(call_input& in);
    void identify_caller();
    void offer_setup(received_message& setup);
    h323_call_state answer(call_input& in);
    h323_call_state send_media(call_input& in);

    // states_active.cpp
    row in_active(call_input& in);
    row in_independent_connecting(call_input& in);
    row in_independent_connected(call_input& in);
    row in_independent_waiting(call_input& in);
    h323_call_state begin_independent(call_input& in);
    h323_call_state end_independent();
    row facilities(call_input& in);
    row information(call_input& in);
    row user_information(call_input& in);
    row status(call_input& in);
    row during_call(call_input& in); // those four, and the release by either side
    h323_call_state on_facility(call_input& in);
    h323_call_state by_default(call_input& in);

    // states_clearing.cpp
    row in_disconnect_request(call_input& in);
    row in_disconnect_indication(call_input& in);
    row in_release_wait(call_input& in);
    row in_disengage(call_input& in);
    row peer_clears(call_input& in);
    h323_call_state on_peer_release(call_input& in);
    h323_call_state disconnect(call_input& in);
    h323_call_state release(call_input& in);
    h323_call_state release_by_itself();
    h323_call_state end_media();
    h323_call_state disengage();
    h323_call_state fail(uint8_t cause);
    h323_call_state end_at_once();
    void store_release(call_input& in);

    h323_signaling& signaling_;
    const q931_reference reference_;
    call_data data_;
    message_sender send_{*this};
    call_offers offers_{*this};
    serial_ptr<h323_call_user> user_;

    h323_call_state state_ = h323_call_state::null;
    bool ended_ = false;
    p_timer timer_{*this};
    std::vector<event> deferred_; // until the state changes, or the channel is there
    bool awaits_channel_ = false;
    bool replaying_ = false;
    bool changed_in_replay_ = false;

    h323_socket* connection_ = nullptr;
    serial_ptr<socket_provider> sockets_;
    transport_address peer_; // where the connection leads, or is to lead
    bool tls_ = false;

    bool channel_started_ = false;
    h323_peer_media peer_media_;
    int srtp_budget_ = 0;

    bool must_be_admitted_ = false; // before it is answered
    bool asked_admission_ = false;
    std::optional<uint16_t> ras_request_; // the number of the one that is open
    int retries_ = 0;
};

} // namespace tarv_os
