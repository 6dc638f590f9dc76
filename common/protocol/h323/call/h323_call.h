// A Q.931 call on an H.323 signaling, or a transaction outside calls. Its class defines the
// behaviour in each state:
//
//     h323_call ─┬─ h323_basic_call ─┬─ h323_outgoing_call
//                │                   └─ h323_incoming_call
//                └─ independent_transaction
#pragma once

#include "common/lib/list.h"
#include "common/os/timer.h"
#include "common/protocol/h323/call/call_admission.h"
#include "common/protocol/h323/call/call_channel.h"
#include "common/protocol/h323/call/call_connection.h"
#include "common/protocol/h323/call/call_recipient.h"
#include "common/protocol/h323/call/h323_events.h"
#include "common/protocol/h323/call/messages_in.h"
#include "common/protocol/h323/call/messages_out.h"

namespace tarv_os {

struct h323_settings;

// Traces, error reports and STATUS show these numbers.
enum class h323_call_state : uint8_t {
    null = 0, // the call is new or has ended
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
    release_wait = 33, // waits until the media session has ended
    incoming_admission = 34,
    independent_connecting = 36,
    independent_connected = 37,
    independent_waiting = 38, // waits for RELEASE COMPLETE
};

// The input of a state handler.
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
    // True if the call layer releases the call.
    bool is_release() const { return is<sig_event_disc, sig_event_rel>(); }

    event e;
    std::optional<received_message> message; // set if the event is a received message
};

// Owned by its signaling. When the call has ended and the call layer has closed its call object,
// the call asks the module to delete it.
class h323_call : public serial, public list_element {
public:
    // The call is incoming if the flag of its reference is set.
    h323_call(h323_signaling& signaling, q931_reference reference);

    void handle(event e); // runs synchronously; never deletes this object

    h323_signaling& signaling() const { return signaling_; }
    const h323_settings& settings() const;
    q931_reference reference() const { return reference_; }
    bool is_incoming() const { return reference_.flag; }
    bool has_ended() const { return ended_; }
    bool has_option(uint32_t option) const; // tells whether the call user has the option
    void delete_if_unused();
    // To be called when the call user has been closed. Releases the call if it is still up.
    void release_without_user();

    call_data& data() { return data_; }
    message_sender& messages() { return messages_; }
    call_connection& connection() { return connection_; }
    call_admission& admission() { return admission_; }
    call_channel& channel() { return channel_; }
    call_recipient& recipient() { return recipient_; }

protected:
    // The next state, or none if the input isn't handled.
    using verdict = std::optional<h323_call_state>;

    // The handler of one state. A call class lists only the states that it handles.
    template <class Call>
    struct state_row {
        h323_call_state state;
        verdict (Call::*handler)(call_input&);
    };
    template <class Call, size_t n>
    verdict look_up(const state_row<Call> (&rows)[n], call_input& in) {
        const auto own = std::ranges::find(rows, state_, &state_row<Call>::state);
        return own == std::end(rows) ? verdict() : (static_cast<Call&>(*this).*own->handler)(in);
    }
    virtual verdict step(call_input& in) = 0;

    static void describe(const void* object, packet& into);
    h323_call_state state() const { return state_; }
    h323_call_state defer(call_input& in, h323_call_state next);
    h323_call_state defer(call_input& in) { return defer(in, state_); }
    void defer(event e) { deferred_.push_back(std::move(e)); }
    h323_call_state fail(uint8_t cause);
    h323_call_state end_at_once();

    void start_timer();   // uses the time limit of the current state
    void prolong_timer(); // restarts a running timer
    void stop_timer() { timer_.stop(); }

private:
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    h323_call_state by_default(call_input& in);
    void report_error(uint32_t code, std::string_view message);
    void enter(h323_call_state next);
    void replay();
    void finish();

    h323_signaling& signaling_;
    const q931_reference reference_;
    call_data data_;
    message_sender messages_{*this};
    call_connection connection_{*this};
    call_admission admission_{*this};
    call_channel channel_{*this};
    call_recipient recipient_{*this};

    h323_call_state state_ = h323_call_state::null;
    bool ended_ = false;
    p_timer timer_{*this};
    std::vector<event> deferred_; // wait for a new state or an initialised channel
    bool replaying_ = false;
    bool changed_in_replay_ = false;
};

} // namespace tarv_os
