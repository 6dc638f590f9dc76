// Sends the messages of a gatekeeper, through its own datagram sockets or a signalling connection.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/gatekeeper/ras_path.h"
#include "common/protocol/h323/h225/ras_message.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

// Socket events go to the owner.
class ras_sockets {
public:
    ras_sockets(serial& owner, h323& provider) : owner_(owner), provider_(provider) {}
    ~ras_sockets();

    void open();
    void receive_next(const serial* from); // does nothing if `from` isn't one of these sockets

    uint16_t next_number() { // number for our next request
        return last_number_ = next_ras_number(last_number_);
    }
    packet encode(uint16_t number, const ras_body& body, const h235_credentials& credentials) const;
    void send(const ras_path& path, packet message);

    ip_addr own_address(const ip_addr& peer) const; // our address for reaching this peer
    uint16_t ras_port() const { return ras_ ? ras_->local_port : 0; }

private:
    socket* open(socket_provider* ip, const char* name, const transport_address& at);

    struct opened {
        serial_ptr<socket> datagrams;
        serial_ptr<socket_provider> ip;
    };
    void send_datagram(const ras_path& path, packet message);

    serial& owner_;
    h323& provider_;
    std::vector<opened> all_;
    serial_ptr<socket> ras_; // used for sending
    serial_ptr<socket> ras6_;
    uint16_t last_number_ = 0;
};

} // namespace tarv_os
