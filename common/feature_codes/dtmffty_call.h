// A call of a user who may dial feature codes. All signalling between the user and the network
// passes through it. The engine also opens such calls of its own, each to carry one request to the
// network.
#pragma once

#include "common/feature_codes/feature_call_sides.h"
#include "common/lib/list.h"
#include "common/os/serial_ptr.h"
#include "common/os/timer.h"

#include <functional>

namespace tarv_os {

class dtmffty_ep;
struct feature_request;

// Created with `new`, and owns itself until end(). That may be called at any time, also from within
// the operations below. The call then sends nothing more, and is deleted when the handler has
// returned.
class dtmffty_call : public list_element, public serial, public feature_call_sides {
public:
    enum class purpose : uint8_t {
        ordinary,
        holding_digits, // digits that may become a code
        being_parked,
        recall,
        service_uri,
        // Requests of the engine.
        query,
        forwarding_change,
        pickup,
        completion,
        interception,
    };

    dtmffty_call(dtmffty_ep& endpoint, uint16_t level);
    void end();

    purpose state() const { return state_; }
    dtmffty_ep* endpoint() const { return endpoint_; } // null when that is gone, and after end()
    void endpoint_gone() { endpoint_ = nullptr; }

    void user_event(event e); // from the user
    void peer_event(event e); // from the network; after SIG_REL the derived class ends the call
    void incoming_call(sig_event_setup setup);

    // ---- A user's call, for the user's features
    const party_number& dialled() const { return dialled_; }
    bool is_call_of_user() const { return channel_ && progress_ != progress::released; }
    void park(dtmffty_call& asking, event request);
    // Calls the service in `made`, whose network side this call then gets.
    void call_service(dtmffty_call& made, const std::string& uri);

    // ---- Calls that the engine makes
    void send_request(feature_request request);
    void intercept(dtmffty_call& asking, const party_number& own,
                   const std::optional<std::string>& argument);
    // Calls the user, and then the target. `network_info` is set if the network has asked for it.
    void recall(const party_number& target, const std::optional<text>& network_info = {});

    // Links a user's call with the request that it has started, in both directions.
    dtmffty_call* partner() const { return partner_; }
    void confirm_to_partner();
    void release_after(uint32_t ticks); // both sides, unless it is called again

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
    void waiting_tone(bool on); // on the user's other calls
    void on_connected();
    void stop_no_reply();
    bool complete_pickup(const sig_event_setup& setup, const std::vector<event>& facilities);
    bool forward_or_refuse(const sig_event_setup& setup, bool remote_controlled);

    // ---- dtmffty_call_user.cpp; true means that the event has been handled
    bool user_event_in_call(event& e);
    bool user_dials(sig_event_setup& setup);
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
    std::function<void(dtmffty_call&, const event&)> on_answer_; // answers to a request
    party_number dialled_;                                       // in a recall: its target
    octets display_; // the network's last text, for the end of a parked call
    text completion_info_;
    call_media offer_; // the user's, for a recall or a code that makes a call
    int16_t channel_ = 0;
    bool awaits_reply_ = false; // if the user doesn't answer in time, the call is forwarded
    bool connected_ = false;
    bool waiting_ = false;     // the user's other calls play its call-waiting tone
    bool result_sent_ = false; // the user has received SIG_DISC for the request
    p_timer hotline_{*this, hotline_timer};
    p_timer no_reply_{*this, no_reply_timer};
    p_timer guard_{*this, guard_timer};
};

// A request to the network, sent in a call of the engine.
struct feature_request {
    using answer_handler = std::function<void(dtmffty_call& request, const event& answer)>;

    const char* label = ""; // names it in traces
    dtmffty_call::purpose why = dtmffty_call::purpose::query;
    dtmffty_call* asking = nullptr; // the call on which the user has dialled the code for it
    sig_event_setup setup;
    std::vector<event> facilities;
    answer_handler on_answer{}; // for each event of the network

    // A handler for a request that ends with its results.
    static answer_handler on_results(
        std::function<void(dtmffty_call& request, const std::vector<event>& results)> handle);
};

} // namespace tarv_os
