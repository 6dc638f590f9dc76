// Transport of H.245 messages: over a TCP connection of their own, or tunnelled in call signalling.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/channel/channel_owner.h"
#include "common/protocol/h323/h245/h245_message.h"
#include "common/protocol/inet/unread_answers.h"

namespace tarv_os {

class socket;

// Describes an encoded message to queues and to the other leg. Stored as the packet's sort key.
struct h245_tag {
    enum kind_id : uint16_t {
        other,
        capability_set,
        open = 3,
        open_ack,
        close,
        close_ack,
        open_reject,
    };
    kind_id kind = other;
    uint16_t number = 0; // number of the channel or of the capability set

    static h245_tag of(const h245_message& message);
    static h245_tag on(const packet& encoded);
    void put_on(packet& encoded) const { encoded.set_sort_key(number << 16 | kind); }
};

// Owns the H.245 sockets of a channel, which forwards their events here. Messages wait here until
// the session is up.
class h245_transport {
public:
    h245_transport(serial& owner, channel_owner& call, bool pcap, bool trace)
        : owner_(owner), call_(call), pcap_(pcap), trace_(trace) {}
    h245_transport(const h245_transport&) = delete;
    ~h245_transport();

    // ---- Connecting

    void listen();
    uint16_t announce_port();                    // returns the port for the peer; 0 if it is closed
    bool connect(const transport_address& peer); // false: there is a connection already
    void use_tunnel();                           // closes any connection; no other can follow
    bool can_go_up() const { return !up_ && !closing_ && (tunneled_ || connected_); }
    // Sends the waiting messages, starting with the last capability set. Returns the number of
    // older sets, which are dropped.
    int go_up();

    bool is_up() const { return up_; }
    bool is_tunneled() const { return tunneled_; }

    // ---- Messages

    bool send(const h245_message& message); // false: the message can't be encoded
    void send(packet encoded);
    // When the session goes up, this message is sent before the waiting ones.
    void send_ahead_of_queue(const h245_message& message);
    std::optional<h245_message> decode(const packet& encoded) const;

    struct outcome {
        enum { nothing, connected, received, socket_gone } what = nothing;
        packet message;
    };
    outcome socket_event(serial* sender, event& e);

    // ---- Closing

    bool send_end_session(); // false: the session isn't up, or has already been ended
    void recv_end_session();
    void close();
    bool has_sockets() const { return listener_.get() || connection_.get(); }

    const socket* listener() const;
    const socket* connection() const;

private:
    socket* create_socket(uint32_t options, const char* name);
    void cancel_listening();
    void accept();
    outcome on_connected();
    outcome on_data(packet data);
    void ask_for_header();
    // True until an accepted connection is known to come from the peer.
    bool is_unverified() const { return accepted_ && !up_; }
    void drop_connection();
    void shut_down();
    void return_to_provider(serial_ref& socket);
    packet encode(const h245_message& message) const;
    void transmit(packet_list messages);

    serial& owner_;
    channel_owner& call_;
    const bool pcap_, trace_;

    serial_ptr<socket_provider> provider_; // the sockets may outlive the call
    serial_ref listener_, connection_;
    // True once the peer has received our port. A connection before that comes from a port scan.
    bool announced_ = false;
    bool listen_cancelled_ = false;
    bool accepted_ = false; // the peer opened the connection
    bool connected_ = false;
    bool expects_header_ = false;
    bool tunneled_ = false;
    bool up_ = false;
    bool closing_ = false;
    bool end_sent_ = false;
    packet_list ahead_of_queue_;
    unread_answers unread_;
    h245_backlog waiting_; // starts with the last capability set
    int waiting_sets_ = 0; // capability sets given to send() before the session is up
};

} // namespace tarv_os
