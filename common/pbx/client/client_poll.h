// Queues notifications for a client, which leaves a request open to receive them.
#pragma once

#include "common/lib/packet.h"
#include "common/os/timer.h"

#include <optional>
#include <string>

namespace tarv_os {

struct client_signature;

class client_poll {
public:
    // `answers_as` is the sender of the updates. It also owns the timer, whose context is the
    // session's id.
    client_poll(serial& answers_as, const client_signature& signature);

    void start(); // limits the time until login and first request
    void queue(packet element);
    // Leaves the client's request open for notifications. False if another request is open already,
    // or if `number` isn't the expected one. The first request sets the number.
    bool keep_open(serial& requester, uint32_t number);
    bool on_timeout();                  // false: the client has gone
    void drop() { open_request_ = {}; } // the open request gets no answer

    std::string key() const; // key that encrypts secrets in the next update

private:
    void send();

    serial& answers_as_;
    const client_signature& signature_;
    packet waiting_; // notifications not yet sent
    serial_ref open_request_;
    std::optional<uint32_t> number_;
    p_timer timer_;
};

} // namespace tarv_os
