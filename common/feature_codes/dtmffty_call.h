// A call of a user who may dial feature codes. All signalling between the user and the network
// passes through it. For a request to the network, such as a call forwarding, a call of the same
// class is opened without the user.
#pragma once

#include "common/feature_codes/feature_call_sides.h"
#include "common/lib/list.h"
#include "common/os/serial_ptr.h"
#include "common/os/timer.h"

#include <functional>

namespace tarv_os {

class dtmffty_ep;
struct feature_request;

// Create each call with `new`: it owns itself until end() is called, which may happen at any time.
// After end() the call sends nothing more, and it is deleted when the current event has been
// handled.
class dtmffty_call : public list_element, public serial, public feature_call_sides {
public:
    enum class purpose : uint8_t {
        ordinary,
        holding_digits, // the digits dialled may become a code, so the network doesn't get them yet
        being_parked,
        recall,
        service_uri,
        // Purposes of calls that are opened without the user, for a request to the network.
        query,
        forwarding_change,
        pickup,
        completion,
        interception,
    };

    dtmffty_call(dtmffty_ep& endpoint, uint16_t level);
    void end();

    purpose state() const { return state_; }
    // Returns null after end(), or if the endpoint was deleted.
    dtmffty_ep* endpoint() const { return endpoint_; }
    void endpoint_gone() { endpoint_ = nullptr; }

    void user_event(event e); // handles an event from the user
    // Handles an event from the network; after SIG_REL the derived class ends the call.
    void peer_event(event e);
    void incoming_call(sig_event_setup setup);

    // ---- A user's call, for the user's features
    const party_number& dialled() const { return dialled_; }
    bool is_call_of_user() const { return channel_ && progress_ != progress::released; }
    bool is_barred() const { return is_barred_; } // the lock of the phone has barred the number
    void park(dtmffty_call& asking, event request);
    // Calls a service URI in the new call `made`, and connects this call's user to it.
    void call_service(dtmffty_call& made, const std::string& uri);

    // ---- Calls that the engine makes
    void send_request(feature_request request);
    void intercept(dtmffty_call& asking, const party_number& own,
                   const std::optional<std::string>& argument);
    // Calls the user back, and then the target. `network_info` is set if the network has requested
    // the recall.
    void recall(const party_number& target, const std::optional<text>& network_info = {});

    // A user's call and the request that it has started are partners of each other.
    dtmffty_call* partner() const { return partner_; }
    bool is_dialling_code() const {
        return state_ == purpose::holding_digits && dialled_.digit_count();
    }
    bool awaits_result() const { return state_ == purpose::holding_digits && partner_; }
    void confirm_to_partner();
    // Releases both sides after a delay; calling it again restarts the delay.
    void release_after(uint32_t ticks);

protected:
    const call_media& offer() const { return offer_; }

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override;

private:
    // The last event from the network.
    enum class progress : uint8_t {
        none,
        dialling,
        proceeding,
        alerting,
        connected,
        cleared,
        released
    };
    enum timer_id : context_t { hotline_timer, no_reply_timer, guard_timer };

    // ---- dtmffty_call.cpp
    void trace_request(const char* label) const;
    void link(dtmffty_call& other);
    void unlink();
    void waiting_tone(bool on); // switches the call-waiting tone on the user's other calls
    void on_connected();
    void stop_no_reply();
    bool complete_pickup(const sig_event_setup& setup, const std::vector<event>& facilities);
    bool forward_at_once(bool busy);
    bool forward_or_refuse(const sig_event_setup& setup, bool remote_controlled);

    // ---- dtmffty_call_user.cpp; true means that the event has been handled
    bool user_event_in_call(event& e);
    bool user_dials(sig_event_setup& setup);
    bool bar_locked_number(); // returns false if the phone may call the dialled number
    void user_info(const sig_event_info& info);
    void try_completion_key(const sig_event_info& info);
    void user_clears(const cause_ie& cause, event& e);
    void collect_digits(const sig_event_info& info);
    void pass_held_digits(size_t held_before);
    bool user_event_in_recall(event& e);

    // ---- dtmffty_call_network.cpp
    bool peer_event_in_call(event& e);
    bool peer_event_while_holding(event& e);
    bool peer_event_while_parked(event& e);
    void network_clears(const event& e);
    bool remote_control_facility(sig_event_facility& facility);

    dtmffty_ep* endpoint_;
    purpose state_ = purpose::ordinary;
    progress progress_ = progress::none;
    serial_ptr<dtmffty_call> partner_;
    std::function<void(dtmffty_call&, const event&)> on_answer_; // handles the answers to a request
    party_number dialled_; // in a recall, the party to be called
    octets display_;       // last text from the network; a parked call shows it again when it ends
    text completion_info_;
    call_media offer_; // the user's media, offered in a recall or in a call to a service
    int16_t channel_ = 0;
    // The call is forwarded if it isn't answered before no_reply_ expires.
    bool awaits_reply_ = false;
    bool connected_ = false;
    bool is_barred_ = false;
    // Because of this call, the user's other calls play the call-waiting tone.
    bool waiting_ = false;
    bool result_sent_ = false; // the user has received the result of the request
    p_timer hotline_{*this, hotline_timer};
    p_timer no_reply_{*this, no_reply_timer};
    p_timer guard_{*this, guard_timer};
};

// A request to the network for a supplementary service. It is sent in a separate call.
struct feature_request {
    using answer_handler = std::function<void(dtmffty_call& request, const event& answer)>;

    const char* label = ""; // name of the request in traces
    dtmffty_call::purpose why = dtmffty_call::purpose::query;
    dtmffty_call* asking = nullptr; // the call on which the user dialled the code
    sig_event_setup setup;
    std::vector<event> facilities;
    answer_handler on_answer{}; // called for each event from the network

    // Returns a handler that passes on the results in SIG_CONN and then ends the request.
    static answer_handler on_results(
        std::function<void(dtmffty_call& request, const std::vector<event>& results)> handle);
};

} // namespace tarv_os
