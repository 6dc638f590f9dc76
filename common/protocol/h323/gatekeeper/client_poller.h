// Checks whether an endpoint is still there: sends it a request every second until it answers.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/h323/h225/ras_message.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

// Part of its client, which is released when the retries are used up.
class client_poller {
public:
    client_poller(h323_ras& gatekeeper, h323_ras_client& client);

    void await_registration(); // for a limited time after the discovery
    void await_refresh();      // until the registration's time to live is over
    void poll();               // unless already polling
    void poll_now();           // at once, and with fewer retries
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
    octets command_;                         // sent in each IRQ until one is answered
};

} // namespace tarv_os
