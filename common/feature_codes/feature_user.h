// Whom the feature codes serve, as each of his features sees him.
#pragma once

#include "common/feature_codes/dtmffty_call.h"
#include "common/feature_codes/dtmffty_cfg.h"
#include "common/feature_codes/feature_phone.h"
#include "common/voip/fty/fty_party.h"

namespace tarv_os {

struct feature_settings {
    text group;
    text hotline;         // is dialled when the user dials nothing
    text hotline_delay;   // in seconds
    text lock_exceptions; // what a locked phone may dial: "110,112", or what not: "!0"
};

struct feature_user {
    dtmffty_cfg& cfg;
    feature_phone& phone;
    const bool forwards_locally; // since the network can't
    const feature_call_sides::facilities facilities;
    feature_settings settings{};
    sig_party own{};                                 // as registered
    list<dtmffty_call> calls = list<dtmffty_call>(); // which own themselves

    std::vector<serial_ptr<dtmffty_call>> present_calls() const; // for walks during which some end
    sig_event_setup own_setup() const; // of a request that the network answers itself
    // The network tells which tones and texts he gets.
    bool remote_controlled() const {
        return facilities == feature_call_sides::facilities::convert && cfg.remotecc();
    }
    fty_party own_party() const { return {own.number, own.name}; }
};

} // namespace tarv_os
