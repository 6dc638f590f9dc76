// The addresses used between an interface and its server.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <string>

namespace tarv_os {

class sip_interface_addresses {
public:
    explicit sip_interface_addresses(sip_signaling& sig_app) : sig_app_(sig_app) {}

    // Destination of requests. A gateway also accepts requests from there, within the configured
    // mask.
    const sip_socket_addr& server() const { return server_; }
    void use_server(const sip_socket_addr& server) { server_ = server; }

    const ip_addr& local() { return find_local(server_.addr); }
    const ip_addr& find_local(const ip_addr& towards); // queries the IP stack until it is known
    const ip_addr& known_local() const { return local_; }
    void use_local(const ip_addr& addr) { local_ = addr; }
    uint16_t local_port() const;
    std::string contact(); // its URI; empty if it must register and hasn't yet

private:
    sip_signaling& sig_app_;
    sip_socket_addr server_;
    ip_addr local_; // unspecified until it is known
};

} // namespace tarv_os
