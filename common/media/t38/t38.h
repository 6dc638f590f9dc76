// The transport of fax messages in UDPTL datagrams (T.38).
#pragma once

#include "common/media/t38/udptl.h"
#include "common/os/callback_timer.h"

#include <map>

namespace tarv_os {

class t38_user {
public:
    virtual void t38_deliver(fax_message message) = 0; // in the order in which they were sent
    virtual void t38_send(packet datagram) = 0;
    virtual void t38_lost() = 0; // one datagram or several in a row

protected:
    ~t38_user() = default;
};

// Repeats a short message until the next one, which includes it, and restores the order of received
// datagrams.
class t38 {
public:
    t38(serial& owner, t38_user& user, bool trace, bool pass_through);

    // Until it is first switched on, messages and datagrams are queued.
    void activate(bool on);
    void stop_timers();
    void set_pass_through(bool on) { pass_through_ = on; } // the user gets the datagrams undecoded
    bool traced() const { return trace_; }

    void send(fax_message message);
    void receive(packet datagram);

private:
    // A datagram that arrived too early.
    struct held_datagram {
        MEM_CLASS(held_datagram, "t38_oos_packet")
        fax_messages messages;
    };

    void send_piece(fax_message piece);
    void repeat();
    void process(udptl_datagram datagram);
    void deliver(fax_messages messages); // from the expected datagram
    void deliver_held();
    void skip_missing();

    t38_user& user_;
    const bool trace_;
    bool pass_through_;
    bool active_ = false;
    fax_messages send_backlog_;
    std::vector<packet> receive_backlog_;

    uint16_t next_number_ = 0;
    std::optional<fax_message> repeated_; // the last one sent, if it was short
    callback_timer repeat_timer_;

    // Extended datagram numbers, which don't wrap around.
    int64_t expected_ = 0;
    std::map<int64_t, std::unique_ptr<held_datagram>> held_;
    bool after_loss_ = false; // the next frame to end is incomplete
    callback_timer reorder_timer_;
};

} // namespace tarv_os
