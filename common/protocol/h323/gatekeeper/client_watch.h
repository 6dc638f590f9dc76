// Whether an endpoint is still there: the gatekeeper's own requests to it, one a second until it
// answers.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/h323/h225/ras_message.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

// A part of its client, which is released when the patience is at its end.
class client_watch {
public:
    client_watch(h323_ras& gatekeeper, h323_ras_client& client);

    void await_registration(); // for a while after the discovery
    void rest();               // for the time that the registration lives
    void poll();               // unless that is under way
    void poll_now();           // and lose patience sooner
    void ask(octets command);
    void unregister();

    bool is_last_request(uint16_t number) const { return number == request_number_; }
    void on_info(uint16_t number, const ras::info_response& response);
    bool has(const p_timer& timer) const { return &timer == &timer_; }
    void on_timeout(); // may delete the client

private:
    void send_irq();
    void send_urq();

    h323_ras& gatekeeper_;
    h323_ras_client& client_;
    p_timer timer_;
    int retries_ = 0;
    std::optional<uint16_t> request_number_; // of our last IRQ or URQ
    octets command_;                         // that each IRQ carries until it is answered
};

} // namespace tarv_os
