// The datagram sockets of a gatekeeper.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/gatekeeper/ras_path.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

// Their events go to the owner.
class ras_sockets {
public:
    ras_sockets(serial& owner, h323& provider) : owner_(owner), provider_(provider) {}
    ~ras_sockets();

    void open();
    void receive_next(const serial* from); // nothing for another serial
    void send(const ras_path& path, packet message);
    uint16_t ras_port() const { return ras_ ? ras_->local_port : 0; }

private:
    socket* open(socket_provider* ip, const char* name, const transport_address& at);

    struct opened {
        serial_ptr<socket> datagrams;
        serial_ptr<socket_provider> ip;
    };
    serial& owner_;
    h323& provider_;
    std::vector<opened> all_;
    serial_ptr<socket> ras_; // those that send
    serial_ptr<socket> ras6_;
};

} // namespace tarv_os
