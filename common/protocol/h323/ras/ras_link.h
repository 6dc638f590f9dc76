// An endpoint's link to its gatekeeper: a datagram socket, or the signalling connection (H.460.17).
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h225/ras_message.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

// The link is ready for the first request. Sent to the signaling, like the events of the socket.
struct ras_event_link_ready {
    static constexpr event_type type{0x210e};
};

class ras_link {
public:
    explicit ras_link(h323_signaling& owner) : owner_(owner) {}
    ~ras_link() { release_socket(); }

    void open();
    // The unspecified address stands for any gatekeeper that answers a multicast.
    void set_gatekeeper(const ip_addr& configured);
    void redirect(const transport_address& to);
    // To be called after a registration. set_gatekeeper() resets it.
    void registered() { has_registered_ = true; }
    void ask_local_address();
    void bind(); // SOCKET_CONNECT_COMPLETE or ras_event_link_ready follows

    // Messages are signed with this endpoint's credentials. Sequence numbers start at 1.
    uint16_t next_number() { return last_number_ = next_ras_number(last_number_); }
    packet encode(uint16_t number, const ras_body& body) const;
    void send(packet message);

    void receive_next();
    bool shut_down(); // false if there is no socket; else its SOCKET_SHUTDOWN follows
    void release_socket();

    bool is_socket(const serial* sender) const { return socket_ && socket_ == sender; }
    bool has_socket() const { return socket_; }
    bool over_connection() const;
    bool is_usable() const { return !shut_ && (socket_ || over_connection()); }
    bool is_searching() const { return searching_; }
    const transport_address& gatekeeper() const { return gatekeeper_; }
    void set_trace(bool on);

    // Our addresses, as given to the gatekeeper.
    ip_addr own_address() const;
    transport_address ras_address() const;
    transport_address call_address() const;

    // Identifiers received from the gatekeeper. Until it has sent its own, gatekeeper_id() returns
    // the configured one.
    ucs2_text gatekeeper_id() const;
    ucs2_text learned_gatekeeper_id;
    ucs2_text endpoint_id;

private:
    socket_provider* sockets() const;
    h323_socket* connection();
    ucs2_text own_name() const;
    ucs2_text sender_id() const;

    h323_signaling& owner_;
    serial_ptr<socket> socket_;
    serial_ptr<socket_provider> socket_provider_;
    bool shut_ = false;
    transport_address gatekeeper_;
    bool searching_ = false;
    bool has_registered_ = false;
    ip_addr local_address_;
    uint16_t last_number_ = 0;
};

} // namespace tarv_os
