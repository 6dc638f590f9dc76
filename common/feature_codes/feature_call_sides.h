// The two sides of a call with feature codes, the user's and the network's, as a module supplies
// them.
#pragma once

#include "common/os/retire.h"
#include "common/voip/sig_event.h"

#include <optional>

namespace tarv_os {

class dtmffty_call;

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

class feature_call_sides : public retirable {
public:
    // convert: facilities are converted between the sides' encodings
    enum class facility_encoding : uint8_t { pass, convert };

    // A call that has ended sends nothing more.
    void to_network(event e);
    void to_user(event e);
    void play(feature_signal signal);
    void disconnect_user(cause_ie cause, feature_signal signal, octets display = {});
    void send_result(bool done);             // of the user's request; also ends the user's side
    void reroute(const std::string& number); // the network calls this number instead; ignores ""

    virtual std::vector<event> decode_network_facility(const packet_list& packets) = 0;
    virtual packet_list encode_network_facility(const std::vector<event>& facilities) = 0;

protected:
    explicit feature_call_sides(facility_encoding how)
        : converts_(how == facility_encoding::convert) {}

    // Prepares the network's side for the setup, which is sent next. Adds `request` unless the
    // setup has facilities.
    virtual void network_setup(sig_event_setup& setup, const std::vector<event>& request) = 0;
    virtual void user_setup(sig_event_setup setup, const std::vector<event>& facilities) = 0;
    virtual void send_network(event e) = 0; // dropped if there is no such side
    virtual void send_user(event e) = 0;

    virtual std::vector<event> decode_user_facility(const packet_list& packets) = 0;
    virtual packet_list encode_user_facility(const std::vector<event>& facilities) = 0;
    void convert_for_network(event& e); // its facilities
    void convert_for_user(event& e);

    virtual void join(dtmffty_call& other) = 0; // the two exchange their network sides
    virtual void swap_sides() {}                // the user has answered a recall, and now calls
    virtual void ended() {}                     // releases what the derived class holds

    // Switches interception on with `argument`, or off without one. Returns the cause of a failure,
    // or none if the result will come as an event to this call.
    virtual cause_ie interception(const party_number& /*own*/,
                                  const std::optional<std::string>& /*argument*/) {
        return {};
    }

private:
    const bool converts_;
};

} // namespace tarv_os
