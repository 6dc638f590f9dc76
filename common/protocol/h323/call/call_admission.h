// A call's admission and disengage requests to the gatekeeper of its signaling.
#pragma once

#include "common/protocol/h323/h323_forward.h"

#include <cstdint>
#include <optional>

namespace tarv_os {

// The call owns this object, receives each answer of the gatekeeper as an event, and repeats an
// unanswered request at each timeout. Only one request is open at a time.
class call_admission {
public:
    explicit call_admission(h323_call& call) : call_(call) {}
    ~call_admission() { drop_ras_request(); }

    void send_arq();              // the answer arrives as SIG_ACF or a SIG_ARJ event
    void confirmed();             // call this on SIG_ACF
    void send_drq();              // the answer arrives as SIG_DCF; immediately if not admitted
    void disengage_if_admitted(); // for a call that ends without waiting for SIG_DCF
    bool repeat_ras_request();    // false: the limit of retransmissions is reached
    void drop_ras_request();

private:
    h323_call& call_;
    bool asked_ = false;
    bool admitted_ = false;           // true from the ACF until our DRQ
    std::optional<uint16_t> request_; // number of the open request
    int repetitions_ = 0;
};

} // namespace tarv_os
