// The media side of a signalling channel or media endpoint.
#pragma once

#include "common/media/media_channel.h"

namespace tarv_os {

// Where a media channel takes media.
struct media_transport {
    ip_addr addr;
    uint16_t rtp_port = 0;
    uint16_t rtcp_port = 0;
    uint16_t t38_port = 0;
    uint8_t failure = 0; // the code of CHANNEL_MEDIA_CONFIG_FAILED
    candidate_section audio;
    candidate_section t38;
};

// Which media an error is about, as the XML details of its log entry.
packet media_error_details(uint16_t coder, const ip_addr& remote_addr, uint16_t remote_port,
                           const ip_addr& local_addr, uint16_t local_port);

// Drives a media channel. That is its own one, or the one that it has borrowed from its peer; while
// its own one is lent, the peer gets each operation as an event.
//
// To lend its channel it sends CHANNEL_MEDIA_INITIALIZED to the owner's user, who passes it on to
// whoever shall take the media. That one answers with CHANNEL_MEDIA_BIND or CHANNEL_MEDIA_REJECT.
// Either side ends the loan by CHANNEL_MEDIA_UNBIND.
class medialib {
public:
    explicit medialib(serial& owner) : owner_(owner) {} // from which all its events come
    medialib(const medialib&) = delete;
    virtual ~medialib(); // media_close() must have come to its end

    serial& media_owner() const { return owner_; }
    std::string media_owner_name() const; // with its level and module, for dumps
    std::string media_state() const;      // the end of its line there
    serial* media_peer() const { return peer_.get(); }

    // ---- What its owner does

    // Makes a channel, unless there is one that nobody has closed.
    void media_initialize(const rtp_channel_config& config);
    void media_initialized(); // offers it

    // Draws the key and the credentials that the descriptor lacks, so that it can go to the peer.
    void media_local_config(channels& own, uint16_t tag, uint16_t suite);
    void media_local_config(const srtp_key& key, const candidate_section& audio,
                            const candidate_section& t38);
    void media_config(const struct media_config& remote);
    void media_connected();
    void media_disconnected();
    void media_sendrecv();
    void media_recvonly();
    void media_sendonly();
    void media_inactive();
    void media_recording(bool on);

    // Without media the owner's user hears at once that the data is gone.
    void ph_send(packet data, uint32_t timestamp, uint32_t payload_type);
    void ph_fax_send(uint16_t control, packet data);
    void rtp_dtmf(char digit);

    // False: media_closed() follows, unless a new channel is made before.
    bool media_close();

    // ---- Lending

    bool lending_event(serial& sender, event& e); // false: it is another event
    void media_bind(serial& binder);
    void media_bind_cancel();                          // CHANNEL_MEDIA_REJECT
    void media_bind_complete(media_channel* borrowed); // null: the peer keeps its channel
    void media_unbind(serial& from);
    void media_unbind_complete();

    // ---- What it is told and asked

    virtual void bind_request(serial& from); // CHANNEL_MEDIA_INITIALIZED; this one refuses
    virtual void initialized(const media_transport&) {}
    virtual void ph_recv(packet, uint32_t /*timestamp*/, uint32_t /*payload_type*/) {}
    virtual void ph_fax_recv(uint16_t /*control*/, packet) {}
    virtual void ph_fax_recv_result() {}
    virtual void source_changed() {}
    virtual void media_closed() {} // may delete this object
    virtual void media_error(uint32_t /*code*/, const char* /*text*/, const char* /*source*/) {}

    virtual uint32_t get_id() { return 0; }
    virtual text get_stun_server() { return {}; } // none: that of the media module
    virtual packet get_channels() { return {}; }
    virtual std::optional<bool> get_record() { return {}; } // T.38 passes through what it borrows

protected:
    void accept(serial& from); // the other answer to a bind request

    media_channel* current_channel() const { return current_; }
    bool owns_channel() const { return owned_; }
    bool has_loan() const { return current_ != owned_; } // it has borrowed or lent a channel
    void set_peer(serial* peer) { peer_ = peer; }        // gets the media while it has no channel
    // Takes a channel without transport. It is offered even to a peer, who offers his own in turn.
    void offer_local(media_channel& made);

private:
    void add(media_channel& made);
    void tell_borrower(event e);
    void end_close();

    serial& owner_;
    serial_ref peer_;                  // who has borrowed the own channel or lent the current one
    media_channel* current_ = nullptr; // null while the own one is lent
    media_channel* owned_ = nullptr;
    media_channel* waiting_ = nullptr; // takes the place of the one that is being closed
    bool offered_ = false;             // no answer to CHANNEL_MEDIA_INITIALIZED yet
    bool close_pending_ = false;
    bool recording_ = true;
};

} // namespace tarv_os
