// Common base of the sockets of TCP and UDP.
#pragma once

#include "common/protocol/inet/core/socket_table.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

class socket_layer;

class ip_socket : public socket {
public:
    ip_socket(socket_layer& layer, uint32_t options, const char* name, bool traces_packets);
    ~ip_socket() override;

    // Called when the user closes the socket. A socket that returns false stays for now, and is
    // deleted later.
    virtual bool may_delete() { return true; }

    socket_key key() const { return {local_port, local_addr, if_num, remote_port, remote_addr}; }
    void set_ends(const socket_key& ends); // addresses and ports, but not the interface
    uint8_t priority() const { return options & socket_option::priority2; }
    bool has_option(uint32_t option) const { return options & option; }

    int if_num = 0; // 0: any interface
    const bool traces_packets;
    socket_table::membership in_table;

protected:
    // True if a bind asks for the source address of the route to its peer.
    bool binds_by_route(const socket_event_bind& e) const;
    // Sets the source address of the route to the peer.
    void use_source_towards(const ip_addr& peer);
    socket_event_bind_if_result bind_to_interface(const socket_event_bind_if& e);

private:
    socket_layer& layer_;
};

} // namespace tarv_os
