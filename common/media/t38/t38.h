// The transport of fax messages in UDPTL datagrams (T.38).
#pragma once

#include "common/media/t38/udptl.h"
#include "common/os/callback_timer.h"

#include <map>

namespace tarv_os {

class t38_user {
public:
    // Called in the order in which the messages were sent.
    virtual void t38_deliver(fax_message message) = 0;
    virtual void t38_send(packet datagram) = 0;
    virtual void t38_lost() = 0; // called once for each gap in the datagrams

protected:
    ~t38_user() = default;
};

// Protects short messages against loss: repeats each until the next message, whose datagram
// contains it again. Restores the order of received datagrams.
class t38 {
public:
    t38(serial& owner, t38_user& user, bool trace, bool pass_through);

    // Messages and datagrams are queued until activate(true) is called for the first time.
    void activate(bool on);
    void stop_timers();
    // While this is on, the user gets whole datagrams, which aren't decoded.
    void set_pass_through(bool on) { pass_through_ = on; }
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
    void deliver_in_order(udptl_datagram datagram);
    void deliver(fax_messages messages); // passes on the messages of the expected datagram
    void deliver_held();
    void skip_missing();

    t38_user& user_;
    const bool trace_;
    bool pass_through_;
    bool active_ = false;
    fax_messages send_backlog_;
    std::vector<packet> receive_backlog_;

    uint16_t next_number_ = 0;
    std::optional<fax_message> repeated_; // the last message sent, if it was short
    callback_timer repeat_timer_;

    // Datagram numbers, extended to 64 bits so that they don't wrap around.
    int64_t expected_ = 0;
    std::map<int64_t, std::unique_ptr<held_datagram>> held_;
    bool after_loss_ = false; // the frame being received is incomplete
    callback_timer reorder_timer_;
};

} // namespace tarv_os
