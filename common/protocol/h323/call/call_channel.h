// The link between a call and its media channel.
#pragma once

#include "common/protocol/h323/channel/channel_owner.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

// Connects a call to its media channel. The call user owns the channel, and may create it late or
// never; until then the peer's media information is kept here. After start() the call waits for
// SIG_CHANNEL_INITIALIZED.
class call_channel {
public:
    explicit call_channel(h323_call& call) : call_(call) {}
    ~call_channel();

    h323_channel* get() const; // null if the call has no channel
    h323_peer_media& peer_media() { return peer_media_; }
    bool reserve_srtp(const call_media& offer); // false: no SRTP capacity left
    int take_srtp_budget() { return std::exchange(srtp_budget_, 0); }

    bool start(const call_media& media); // false if already started
    bool is_started() const { return started_; }
    void await() { awaited_ = true; }
    bool is_awaited() const { return awaited_; }
    bool handle_while_awaited(const event& e); // false: the call must defer the event
    void initialized() { awaited_ = false; }
    void stop_waiting(); // call this if the channel is gone or never existed

    call_media message_received(const h323_media_message& media);
    bool has_h245_connection() const; // false if H.245 is tunnelled or unused
    void end_session();               // SIG_END_SESSION follows when the H.245 session has ended
    void close();

private:
    h323_call& call_;
    bool started_ = false;
    bool awaited_ = false;
    h323_peer_media peer_media_;
    int srtp_budget_ = 0;
};

} // namespace tarv_os
