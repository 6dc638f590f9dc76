// What the sockets of TCP and UDP have in common.
#pragma once

#include "common/protocol/inet/core/socket_table.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

class socket_layer;

class ip_socket : public socket {
public:
    ip_socket(socket_layer& layer, uint32_t options, const char* name, bool traces_packets);
    ~ip_socket() override;

    // Its user has let go of it. One that says no asks to be closed again later.
    virtual bool may_delete() { return true; }

    socket_key key() const { return {local_port, local_addr, if_num, remote_port, remote_addr}; }
    void take_ends(const socket_key& ends); // and keeps its interface
    uint8_t priority() const { return options & socket_option::priority2; }
    bool has_option(uint32_t option) const { return options & option; }

    int if_num = 0; // 0: any
    const bool traces_packets;
    socket_table::membership in_table;

protected:
    // Whether a bind asks for the address that the route to its peer uses.
    bool binds_by_route(const socket_event_bind& e) const;
    void take_source_towards(const ip_addr& peer); // keeps its address where there is no route
    socket_event_bind_if_result take_interface(const socket_event_bind_if& e);

private:
    socket_layer& layer_;
};

} // namespace tarv_os
