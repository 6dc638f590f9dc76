// The interface to the two sides of a call with feature codes: the user's and the network's. The
// module that supports the codes implements it.
#pragma once

#include "common/os/retire.h"
#include "common/voip/sig_event.h"

#include <optional>

namespace tarv_os {

class dtmffty_call;

class feature_call_sides : public retirable {
public:
    // Whether both sides encode facilities in the same way, or the call must convert them.
    enum class facility_encoding : uint8_t { pass, convert };

    // A call that has ended sends nothing more.
    void to_network(event e);
    void to_user(event e);
    void play(uint8_t signal);
    void disconnect_user(cause_ie cause, uint8_t signal, octets display = {});
    void send_result(bool done); // result of the user's request; also disconnects the user
    // Asks the network to call this number instead; ignores "".
    void reroute(const std::string& number);

    virtual std::vector<event> decode_network_facility(const packet_list& packets) = 0;
    virtual packet_list encode_network_facility(const std::vector<event>& facilities) = 0;

protected:
    explicit feature_call_sides(facility_encoding how)
        : converts_(how == facility_encoding::convert) {}

    // Opens the network's side. The setup is sent afterwards; `request` is added to it if it has no
    // facilities.
    virtual void network_setup(sig_event_setup& setup, const std::vector<event>& request) = 0;
    virtual void user_setup(sig_event_setup setup, const std::vector<event>& facilities) = 0;
    virtual void send_network(event e) = 0; // drops the event if the network side doesn't exist
    virtual void send_user(event e) = 0;

    virtual std::vector<event> decode_user_facility(const packet_list& packets) = 0;
    virtual packet_list encode_user_facility(const std::vector<event>& facilities) = 0;
    void convert_for_network(event& e); // converts the event's facilities
    void convert_for_user(event& e);

    virtual void join(dtmffty_call& other) = 0; // exchanges the network sides of both calls
    // Called when the user has answered a recall, and becomes the caller.
    virtual void swap_sides() {}
    virtual void ended() {} // called at the end, to release resources

    // Switches interception on if there is an `argument`, otherwise off. Returns the cause of a
    // failure. If it returns none, the result follows as an event to this call.
    virtual cause_ie interception(const party_number& /*own*/,
                                  const std::optional<std::string>& /*argument*/) {
        return {};
    }

private:
    const bool converts_;
};

} // namespace tarv_os
