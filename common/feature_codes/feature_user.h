// The data about a user that feature codes need.
#pragma once

#include "common/feature_codes/dtmffty_call.h"
#include "common/feature_codes/dtmffty_cfg.h"
#include "common/feature_codes/feature_phone.h"
#include "common/voip/fty/fty_party.h"

namespace tarv_os {

struct feature_settings {
    text group;
    text hotline;         // dialled if the user dials nothing
    text hotline_delay;   // in seconds
    text lock_exceptions; // numbers that a locked phone may dial: "110,112", or may not: "!0"
};

struct feature_user {
    dtmffty_cfg& cfg;
    feature_phone& phone;
    // The network doesn't forward calls: we ask it to reroute each call.
    const bool forwards_locally;
    const feature_call_sides::facility_encoding encoding;
    feature_settings settings{};
    sig_party own{};                                 // number and name, as registered
    list<dtmffty_call> calls = list<dtmffty_call>(); // the list doesn't own the calls

    // Returns a copy of the list, for loops in which calls may end.
    std::vector<serial_ptr<dtmffty_call>> present_calls() const;
    // The setup of a call that only carries a request. It calls the user's own number.
    sig_event_setup own_setup() const;
    // Whether the network sends tones and texts for the user.
    bool remote_controlled() const {
        return encoding == feature_call_sides::facility_encoding::convert && cfg.remotecc();
    }
    fty_party own_party() const { return {own.number, own.name}; }
};

} // namespace tarv_os
