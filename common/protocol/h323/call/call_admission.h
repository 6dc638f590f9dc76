// What a call asks of the gatekeeper at which its signaling is registered.
#pragma once

#include "common/protocol/h323/h323_forward.h"

#include <cstdint>
#include <optional>

namespace tarv_os {

// A part of its call, which repeats a request until the answer comes as an event. One request is
// open at a time.
class call_admission {
public:
    explicit call_admission(h323_call& call) : call_(call) {}
    ~call_admission() { drop_ras_request(); }

    void send_arq();           // SIG_ACF follows, or a kind of SIG_ARJ
    void confirmed();          // by SIG_ACF
    void send_drq();           // SIG_DCF follows, at once when there was no admission
    void give_back();          // by a call that ends without waiting for SIG_DCF
    bool repeat_ras_request(); // false when it has been repeated often enough
    void drop_ras_request();

private:
    h323_call& call_;
    bool asked_ = false;
    bool held_ = false;               // the gatekeeper counts the call until it has a DRQ
    std::optional<uint16_t> request_; // the number of the one that is open
    int repetitions_ = 0;
};

} // namespace tarv_os
