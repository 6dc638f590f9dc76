// Checks whether an endpoint is still there: sends it a request every second until it answers.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/h323/h225/ras_message.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

// When an endpoint has answered none of the retries, its client is released.
class client_poller {
public:
    client_poller(h323_ras& gatekeeper, h323_ras_client& client);

    void await_registration(); // waits a limited time after the discovery
    void await_refresh();      // waits until the registration's time to live is over
    void poll();               // does nothing if already polling
    void poll_now();           // polls immediately, with fewer retries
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
    std::optional<uint16_t> request_number_; // number of our last IRQ or URQ
    octets command_;                         // sent in each IRQ until one is answered
};

} // namespace tarv_os
