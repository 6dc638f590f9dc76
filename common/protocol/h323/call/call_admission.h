// A call's admission and disengage requests to the gatekeeper of its signaling.
#pragma once

#include "common/protocol/h323/h323_forward.h"

#include <cstdint>
#include <optional>

namespace tarv_os {

// Part of its call, which receives each answer as an event, and repeats an unanswered request at
// each timeout. Only one request is open at a time.
class call_admission {
public:
    explicit call_admission(h323_call& call) : call_(call) {}
    ~call_admission() { drop_ras_request(); }

    void send_arq();              // answered by SIG_ACF or one of the SIG_ARJ events
    void confirmed();             // on SIG_ACF
    void send_drq();              // answered by SIG_DCF, at once if there was no admission
    void disengage_if_admitted(); // for a call that ends without waiting for SIG_DCF
    bool repeat_ras_request();    // false when the limit is reached
    void drop_ras_request();

private:
    h323_call& call_;
    bool asked_ = false;
    bool admitted_ = false;           // from the ACF until our DRQ
    std::optional<uint16_t> request_; // number of the open request
    int repetitions_ = 0;
};

} // namespace tarv_os
