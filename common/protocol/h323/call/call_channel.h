// A call's dealings with its media channel.
#pragma once

#include "common/protocol/h323/channel/channel_call.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

// A part of its call. The channel itself is the call user's, so it may come late or not at all;
// what it is to have is kept here. From its start on the call awaits SIG_CHANNEL_INITIALIZED.
class call_channel {
public:
    explicit call_channel(h323_call& call) : call_(call) {}
    ~call_channel();

    h323_channel* get() const; // null without one
    h323_peer_media& peer_media() { return peer_media_; }
    bool reserve_srtp(const call_media& offer); // false: the device has no more of it
    int take_srtp_budget() { return std::exchange(srtp_budget_, 0); }

    bool start(const call_media& media); // false when it has been started
    bool is_started() const { return started_; }
    void await() { awaited_ = true; }
    bool is_awaited() const { return awaited_; }
    bool take_while_awaited(const event& e); // false: that is for later
    void initialized() { awaited_ = false; }
    void lose(); // its user has closed it

    call_media message_received(const h323_media_message& media);
    void end_session(); // SIG_END_SESSION follows
    void close();

private:
    h323_call& call_;
    bool started_ = false;
    bool awaited_ = false;
    h323_peer_media peer_media_;
    int srtp_budget_ = 0;
};

} // namespace tarv_os
