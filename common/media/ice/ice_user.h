// What the parts of an ICE agent need from their channel.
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
    // The address of interface n, counted from 1; none after the last.
    virtual std::optional<ip_addr> local_address(ip_family family, socket_addr_type scope,
                                                 int n) const = 0;
    virtual socket* of(ip_family family, media_flow flow) const = 0; // null without one
    virtual void send(socket& via, event datagram) = 0;

protected:
    ~ice_sockets() = default;
};

// Receives the results of the agent. May call the agent from within these functions.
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
    ip_addr addr;                      // of the channel, if it is configured
    ip_family primary = ip_family::v4; // its candidates are preferred
    std::array<media_port, 2> servers; // STUN servers; unused without a port
};

void trace_stun(const labelled_trace& trace, const media_port& own, const char* arrow,
                const media_port& other, const packet& message);

} // namespace tarv_os
