// The notifications on their way to a client, which keeps a request waiting for them.
#pragma once

#include "common/lib/packet.h"
#include "common/os/timer.h"

#include <optional>
#include <string>

namespace tarv_os {

struct client_signature;

class client_poll {
public:
    // Answers as that serial, and gives the session's id to its timer.
    client_poll(serial& answers_as, const client_signature& signature);

    void start(); // the client has so long to log in and ask
    void queue(packet element);
    // False when another request waits already, or when it hasn't the number that is due. The first
    // one sets the number.
    bool hold(serial& requester, uint32_t number);
    bool on_timeout();          // false when the client has gone
    void drop() { held_ = {}; } // without an answer

    std::string key() const; // by which the next update enciphers secrets

private:
    void send();

    serial& answers_as_;
    const client_signature& signature_;
    packet waiting_; // elements
    serial_ref held_;
    std::optional<uint32_t> number_;
    p_timer timer_;
};

} // namespace tarv_os
