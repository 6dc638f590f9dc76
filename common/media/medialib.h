// The media side of a signalling channel or media endpoint.
#pragma once

#include "common/media/forwarding_bearer.h"

namespace tarv_os {

// XML details for the log entry of a media error.
packet media_error_details(uint16_t coder, const ip_addr& remote_addr, uint16_t remote_port,
                           const ip_addr& local_addr, uint16_t local_port);

// Makes, lends and closes the media channel of its owner.
//
// To lend its channel, it sends CHANNEL_MEDIA_INITIALIZED to the owner's user, which passes it on
// to the object that will handle the media. That object answers with CHANNEL_MEDIA_BIND or
// CHANNEL_MEDIA_REJECT. Either side ends the loan with CHANNEL_MEDIA_UNBIND.
class medialib : public media_user {
public:
    explicit medialib(serial& owner) : media_user(owner), peer_(owner) {}
    medialib(const medialib&) = delete;
    virtual ~medialib(); // allowed only after media_close() has completed

    std::string media_state() const; // for dumps
    serial* media_peer() const { return peer_.get(); }

    // Creates a channel, unless there is one that isn't being closed.
    void media_initialize(const rtp_channel_config& config);
    void media_initialized(); // offers the channel
    // Completes our descriptor with an SRTP key and ICE credentials before it is sent to the peer.
    void media_local_config(channels& own, uint16_t tag, uint16_t suite);
    void media_recording(bool on); // applies to the current and all later channels

    // Returns the channel in use, our own or a borrowed one. If there is none, returns an object
    // that forwards all operations to the peer.
    media_bearer& bearer();
    void media_sendrecv() { bearer().sendrecv(); }
    void media_recvonly() { bearer().recvonly(); }
    void media_sendonly() { bearer().sendonly(); }
    void media_inactive() { bearer().inactive(); }

    // Returns false if the channel can't close yet. Then media_closed() is called later, unless a
    // new channel was created meanwhile.
    bool media_close();
    void media_bind_cancel(); // the offer was rejected, or can't be answered any more

    // Handles the events for lending channels. Returns false for any other event.
    bool lending_event(serial& sender, event& e);
    bool control_event(event& e); // handles changes of recording and direction

protected:
    virtual void bind_request(serial& from); // `from` offers its channel; rejects it by default
    void accept(serial& from);               // borrows the channel offered by `from`
    virtual void media_closed() {}           // an override may delete this object
    // Returns whether a borrowed channel must pass T.38 through without decoding it. None leaves
    // the channel's setting unchanged.
    virtual std::optional<bool> get_record() { return {}; }

    media_channel* current_channel() const { return current_; }
    bool owns_channel() const { return owned_; }
    bool has_loan() const { return current_ != owned_; } // a channel is borrowed or lent
    void set_peer(serial* peer) { peer_.set(peer); } // receives the media while there is no channel
    // Uses a channel between two objects of this device, and offers it to the other side.
    void offer_local(media_channel& made);

private:
    void add(media_channel& made);
    void media_bind(serial& binder);
    void media_bind_complete(media_channel* borrowed); // null if the peer keeps its channel
    void media_unbind(serial& from);
    void media_unbind_complete();
    void end_close();

    forwarding_bearer peer_; // the object that has borrowed our channel, or lent us its own
    media_channel* current_ = nullptr; // null while another object uses our channel
    media_channel* owned_ = nullptr;
    media_channel* waiting_ = nullptr; // new channel, used when the old one has closed
    bool offered_ = false;             // CHANNEL_MEDIA_INITIALIZED was sent and not yet answered
    bool close_pending_ = false;
    bool recording_ = true;
};

} // namespace tarv_os
