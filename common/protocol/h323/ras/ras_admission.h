// Requests to the gatekeeper for an endpoint's calls: admission and disengage.
#pragma once

#include "common/protocol/h323/ras/ras_link.h"

#include <map>

namespace tarv_os {

// Each call repeats its request by its own timer, and drops it at the latest when the call ends.
class ras_admission {
public:
    explicit ras_admission(ras_link& link) : link_(link) {}

    uint16_t request(h323_call& call, const ras_body& body); // returns the number of the request
    void repeat(uint16_t number);
    void drop(uint16_t number, const h323_call& call);

    void on_answer(const ras_message& answer); // ACF, ARJ, DCF or DRJ

private:
    struct pending {
        serial_ptr<h323_call> call;
        packet message;
    };

    ras_link& link_;
    std::map<uint16_t, pending> pending_;
};

} // namespace tarv_os
