// Finds the public address of a UDP port behind NAT.
#pragma once

#include "common/lib/packet.h"
#include "common/os/timer.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <optional>

namespace tarv_os {

class sip_transport;

// Asks a STUN server for the public address, or a second server if the first doesn't answer.
// Repeats this every two minutes, which also keeps the mapping open. The transport that owns the
// port also owns this object.
class sip_nat_mapping {
public:
    // The transport must forward timer events with `timer_context` to on_timeout().
    sip_nat_mapping(sip_transport& transport, context_t timer_context);

    // Also starts the requests. Does nothing if the first address is unspecified. Port 0 stands for
    // the default STUN port.
    void set_stun_servers(const sip_socket_addr& first, const sip_socket_addr& second);
    std::optional<sip_socket_addr> server() const; // the STUN server in use

    // Does nothing over TCP, or if requests are already sent, or if there is no server or port.
    void start();
    void stop() { timer_.stop(); }
    void on_timeout();
    // Returns false if the datagram isn't from the server in use.
    bool on_datagram(const sip_socket_addr& source, const packet& data);

    // The public address; port 0 if unknown.
    const sip_socket_addr& mapped() const { return mapped_; }
    bool failed() const { return failed_; } // true if no server answered last time

private:
    void ask();

    sip_transport& transport_;
    std::array<sip_socket_addr, 2> servers_;
    size_t in_use_ = 0;
    sip_socket_addr mapped_;
    p_timer timer_;
    packet request_;
    // Number of unanswered requests to the server in use; 0 if no answer is expected.
    unsigned unanswered_ = 0;
    bool failed_ = false;
};

} // namespace tarv_os
