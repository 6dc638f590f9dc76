// Services that a channel provides to the parts of its ICE agent.
#pragma once

#include "common/media/media_channel.h"
#include "common/media/media_flow.h"
#include "common/os/trace_switch.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

// The addresses that carry the media; all zero if there is no path.
struct ice_path {
    media_ports local;
    media_ports remote;
};

class ice_sockets {
public:
    // Returns the address of network interface n, counted from 1. Returns none after the last.
    virtual std::optional<ip_addr> local_address(ip_family family, socket_addr_type scope,
                                                 int n) const = 0;
    // Returns null if there is no socket for this flow and address family.
    virtual socket* of(ip_family family, media_flow flow) const = 0;
    virtual void send(socket& via, event datagram) = 0;

protected:
    ~ice_sockets() = default;
};

// Receives the results of the ICE agent. These functions may call the agent.
class ice_user {
public:
    virtual void ice_initialized(media_transport own) = 0;
    virtual void ice_connected(const ice_path& path, byte_view peer_fingerprint,
                               bool controlling) = 0;

protected:
    ~ice_user() = default;
};

struct ice_settings {
    bool disabled = false;
    ip_addr addr;                      // the channel's own address, if configured
    ip_family primary = ip_family::v4; // candidates of this family get a higher priority
    std::array<media_port, 2> servers; // STUN servers; a server without a port isn't used
};

void trace_stun(const labelled_trace& trace, const media_port& own, const char* arrow,
                const media_port& other, const packet& message);

} // namespace tarv_os
