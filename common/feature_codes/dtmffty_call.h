// A call of a user who may dial feature codes. It stands between two sides that a derived class
// supplies, the user's and the network's, and all signalling passes through it. The engine also
// opens such calls of its own, each to carry one request to the network.
#pragma once

#include "common/lib/list.h"
#include "common/os/retire.h"
#include "common/os/serial_ptr.h"
#include "common/os/timer.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class dtmffty_ep;

// The values of Q.931's signal element, and the system's own from 11 to 13.
enum class feature_signal : uint8_t {
    dial = 0,
    ringback = 1,
    congestion = 3,
    busy = 4,
    confirm = 5,
    call_waiting = 7,
    zip = 11,
    reorder = 12,
    special_dial = 13,
    off = 63,
    recall = 66,
};

// Is made by `new`, and owns itself until end(). That may be called at any time, also from within
// the operations below; it then sends nothing more, and is deleted when the handler has returned.
class dtmffty_call : public list_element, public serial, public retirable {
public:
    enum class purpose : uint8_t {
        ordinary,
        forwarding_change,
        forwarding_query,
        mwi_query,
        holding_digits, // that may become a code
        pickup,
        being_parked,
        completion_request,
        recall,
        service_uri,
        interception,
        softkey,
    };

    dtmffty_call(dtmffty_ep& endpoint, uint16_t level);
    void end();

    purpose state() const { return state_; }
    dtmffty_ep* endpoint() const { return endpoint_; } // null when that is gone, and after end()

    void user_event(event e); // from the user's side
    void peer_event(event e); // from the network's; after SIG_REL the derived class ends the call
    void incoming_call(sig_event_setup setup, const char* label);

protected:
    const call_media& offer() const { return offer_; }

    // Makes the network's side ready for the setup, which is sent next, and puts the request into
    // it unless it has facilities. The label names the request.
    virtual void network_setup(sig_event_setup& setup, const std::vector<event>& request,
                               const char* label) = 0;
    virtual void user_setup(sig_event_setup setup, const std::vector<event>& facilities,
                            const char* label) = 0;
    virtual void send_network(event e) = 0; // a side that isn't there drops them
    virtual void send_user(event e) = 0;

    virtual std::vector<event> decode_network_facility(const packet_list& packets) = 0;
    virtual packet_list encode_network_facility(const std::vector<event>& facilities) = 0;
    virtual std::vector<event> decode_user_facility(const packet_list& packets) = 0;
    virtual packet_list encode_user_facility(const std::vector<event>& facilities) = 0;

    virtual void join(dtmffty_call& other) = 0; // the two exchange their network sides
    virtual void swap_sides() {}                // the user has answered a recall, and now calls
    virtual void ended() {}                     // to let go of what the derived class holds

    // Switches interception on, with that argument, or off. Returns why it can't, or no cause when
    // the result will come as an event to this serial.
    virtual cause_ie interception(const party_number& /*own*/,
                                  const std::optional<std::string>& /*argument*/) {
        return {};
    }

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override;

private:
    friend class dtmffty_ep; // runs the features on its calls

    // What the network's side has last said.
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
    void to_network(event e);
    void to_user(event e);
    void play(feature_signal signal);
    void disconnect_user(cause_ie cause, feature_signal signal, octets display = {});
    void link(dtmffty_call& other);
    void unlink();
    bool is_call_of_user() const { return channel_ && progress_ != progress::released; }
    void waiting_tone(bool on);
    void stop_waiting();
    void on_connected();
    void reroute(const std::string& number);
    void convert_for_network(event& e);
    void convert_for_user(event& e);
    bool take_pickup(const sig_event_setup& setup, const std::vector<event>& facilities);
    bool turn_away(const sig_event_setup& setup, bool remote_controlled);

    // ---- dtmffty_call_user.cpp; those that answer true have taken the event
    bool user_event_in_call(event& e);
    bool user_dials(sig_event_setup& setup);
    void start_hotline_timer();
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
    void peer_event_for_completion(event& e);
    bool seen_free(const std::vector<event>& told);
    void mark_dial_tone(sig_event_setup_ack& ack);
    void network_clears(const event& e);
    bool remote_control_facility(sig_event_facility& facility);

    dtmffty_ep* endpoint_;
    purpose state_ = purpose::ordinary;
    progress progress_ = progress::none;
    serial_ptr<dtmffty_call> partner_; // a user's call and the request that it started, both ways
    party_number dialled_;             // of a completion request or a recall: its target
    party_number target_;              // of a forwarding request
    octets display_;                   // the network's last text, for the end of a parked call
    text completion_info_;
    call_media offer_; // of the user, for a code that calls somebody, or for a recall
    int16_t channel_ = 0;
    bool connected_ = false;
    bool waiting_ = false;         // the user's other calls hear the tone for it
    bool result_told_ = false;     // the user has had the DISC of his request
    bool awaits_activity_ = false; // completion on no reply: the target must phone first
    p_timer hotline_{*this, hotline_timer};
    p_timer no_reply_{*this, no_reply_timer};
    p_timer guard_{*this, guard_timer};
};

} // namespace tarv_os
