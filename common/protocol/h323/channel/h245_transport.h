// How H.245 messages travel: over a TCP connection of their own, or tunnelled in those of the call.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/channel/channel_call.h"
#include "common/protocol/h323/h245/h245_message.h"
#include "common/protocol/inet/unread_messages.h"

namespace tarv_os {

class socket;

// What queues and the other leg of a call know of an encoded message. It is the packet's sort key.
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
    uint16_t number = 0; // of the channel, or the set's sequence number

    static h245_tag of(const h245_message& message);
    static h245_tag on(const packet& encoded);
    void put_on(packet& encoded) const { encoded.set_sort_key(number << 16 | kind); }
};

// Owns a channel's sockets, whose events the channel passes on. Messages wait in it until the
// session is up.
class h245_transport {
public:
    h245_transport(serial& owner, channel_call& call, bool pcap, bool trace)
        : owner_(owner), call_(call), pcap_(pcap), trace_(trace) {}
    h245_transport(const h245_transport&) = delete;
    ~h245_transport();

    // ---- Finding each other

    void listen();
    uint16_t announce_port();                    // 0 when it doesn't listen any more
    bool connect(const transport_address& peer); // false: there is a connection already
    void use_tunnel();                           // from then on it has no connection
    bool can_go_up() const { return !up_ && !closing_ && (tunneled_ || connected_); }
    // Sends what has waited, from the last capability set on. Counts the sets that it has dropped.
    int go_up();

    bool is_up() const { return up_; }
    bool is_tunneled() const { return tunneled_; }

    // ---- Messages

    bool send(const h245_message& message); // false: it has no encoding
    void send(packet encoded);
    void send_first(const h245_message& message); // when it goes up, before those that wait
    std::optional<h245_message> decode(const packet& encoded) const;

    struct news {
        enum { nothing, connected, received, socket_gone } what = nothing;
        packet message;
    };
    news socket_event(serial* sender, event& e);

    // ---- The end

    bool send_end_session(); // false: it is not up, or has done that
    void recv_end_session();
    void close();
    bool has_sockets() const { return listener_.get() || connection_.get(); }

    const socket* listener() const;
    const socket* connection() const;

private:
    socket* create_socket(uint32_t options, const char* name);
    void cancel_listening();
    void accept();
    news on_connected();
    news on_data(packet data);
    void ask_for_header();
    bool may_be_strangers() const { return accepted_ && !up_; } // the connection
    void drop_connection();
    void shut_down();
    void give_back(serial_ref& socket);
    packet encode(const h245_message& message) const;
    void transmit(packet_list messages);

    serial& owner_;
    channel_call& call_;
    const bool pcap_, trace_;

    serial_ptr<socket_provider> provider_; // the call may be gone before the sockets
    serial_ref listener_, connection_;
    bool announced_ = false; // until then only a port scan finds the listener
    bool listen_cancelled_ = false;
    bool accepted_ = false; // it wasn't this side that connected
    bool connected_ = false;
    bool expects_header_ = false;
    bool tunneled_ = false;
    bool up_ = false;
    bool closing_ = false;
    bool end_sent_ = false;
    packet_list first_;
    unread_messages unread_;
    h245_backlog waiting_; // from the last capability set on
    int waiting_sets_ = 0; // that were sent, the last one included
};

} // namespace tarv_os
