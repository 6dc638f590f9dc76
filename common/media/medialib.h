// The media side of a signalling channel or media endpoint.
#pragma once

#include "common/media/peer_bearer.h"

namespace tarv_os {

// Which media an error is about, as the XML details of its log entry.
packet media_error_details(uint16_t coder, const ip_addr& remote_addr, uint16_t remote_port,
                           const ip_addr& local_addr, uint16_t local_port);

// Makes, lends and closes the media channel of its owner.
//
// To lend its channel it sends CHANNEL_MEDIA_INITIALIZED to the owner's user, who passes it on to
// whoever shall take the media. That one answers with CHANNEL_MEDIA_BIND or CHANNEL_MEDIA_REJECT.
// Either side ends the loan by CHANNEL_MEDIA_UNBIND.
class medialib : public media_user {
public:
    explicit medialib(serial& owner) : media_user(owner), peer_(owner) {}
    medialib(const medialib&) = delete;
    virtual ~medialib(); // media_close() must have come to its end

    std::string media_state() const; // the end of its owner's line in dumps
    serial* media_peer() const { return peer_.get(); }

    // Makes a channel, unless there is one that nobody has closed.
    void media_initialize(const rtp_channel_config& config);
    void media_initialized(); // offers it
    // Draws the key and the credentials that the descriptor lacks, so that it can go to the peer.
    void media_local_config(channels& own, uint16_t tag, uint16_t suite);
    void media_recording(bool on); // of all channels from now on

    // The own or borrowed channel, or the peer.
    media_bearer& bearer();
    void media_sendrecv() { bearer().sendrecv(); }
    void media_recvonly() { bearer().recvonly(); }
    void media_sendonly() { bearer().sendonly(); }
    void media_inactive() { bearer().inactive(); }

    // False: media_closed() follows, unless a new channel is made before.
    bool media_close();
    void media_bind_cancel(); // the offer is refused, or nobody can answer it any more

    // False: it is another event.
    bool lending_event(serial& sender, event& e);
    bool control_event(event& e); // recording and direction

protected:
    virtual void bind_request(serial& from); // CHANNEL_MEDIA_INITIALIZED; this one refuses
    void accept(serial& from);               // the other answer
    virtual void media_closed() {}           // may delete this object
    virtual std::optional<bool> get_record() { return {}; } // T.38 passes through what it borrows

    media_channel* current_channel() const { return current_; }
    bool owns_channel() const { return owned_; }
    bool has_loan() const { return current_ != owned_; } // it has borrowed or lent a channel
    void set_peer(serial* peer) { peer_.set(peer); }     // gets the media while it has no channel
    // Takes a channel without transport. It is offered even to a peer, who offers his own in turn.
    void offer_local(media_channel& made);

private:
    void add(media_channel& made);
    void media_bind(serial& binder);
    void media_bind_complete(media_channel* borrowed); // null: the peer keeps its channel
    void media_unbind(serial& from);
    void media_unbind_complete();
    void end_close();

    peer_bearer peer_;                 // who has borrowed the own channel or lent the current one
    media_channel* current_ = nullptr; // null while the own one is lent
    media_channel* owned_ = nullptr;
    media_channel* waiting_ = nullptr; // takes the place of the one that is being closed
    bool offered_ = false;             // no answer to CHANNEL_MEDIA_INITIALIZED yet
    bool close_pending_ = false;
    bool recording_ = true;
};

} // namespace tarv_os
