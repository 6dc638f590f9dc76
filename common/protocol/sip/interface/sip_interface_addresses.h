// Our own address and the server's address, as an interface uses them.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <string>

namespace tarv_os {

class sip_interface_addresses {
public:
    explicit sip_interface_addresses(sip_signaling& sig_app) : sig_app_(sig_app) {}

    // Requests are sent to this address. A gateway also accepts requests from there, and from all
    // other addresses within the configured mask.
    const sip_socket_addr& server() const { return server_; }
    void use_server(const sip_socket_addr& server) { server_ = server; }

    const ip_addr& local() { return find_local(server_.addr); }
    // Returns our address. If it isn't known yet, asks the IP stack for the one towards this peer.
    const ip_addr& find_local(const ip_addr& towards);
    const ip_addr& known_local() const { return local_; }
    void use_local(const ip_addr& addr) { local_ = addr; }
    uint16_t local_port() const;
    std::string contact(); // our URI; empty if the interface isn't registered, but should be

private:
    sip_signaling& sig_app_;
    sip_socket_addr server_;
    ip_addr local_; // our address; unspecified until it is known
};

} // namespace tarv_os
